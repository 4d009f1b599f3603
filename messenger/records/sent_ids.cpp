#include "messenger/records/sent_ids.h"

#include "core/ids.h"
#include "core/text.h"
#include "messenger/limits.h"
#include "messenger/records/message_rows.h"

#include <utility>

namespace velmo::sent_ids {
namespace {

/// The possible authors of the message that is being answered. A signed record doesn't name the author
/// directly, but mentions them, unless people answer themselves.
std::vector<AccountId> answered_people(const Envelope& sent, const AccountId& account) {
    if (sent.replies_to)
        return mentions::clean({*sent.replies_to});
    auto people = mentions::clean(sent.mentions.value_or(std::vector<AccountId>()));
    people.push_back(account);
    return people;
}

/// Updates what arrived before its message. It was stored under the id that the message was sent with, which
/// turned out to belong to another message.
sqlite::Result<void> take_along(sqlite::Connection& db, const MessageRow& message, std::string_view id) {
    TRY(db.run("UPDATE messageEdit SET msg = ? WHERE msg = ? AND author = ?", message.id, id,
               message.author));
    if (message.type != MessageKind::Poll || TRY(db.one<bool>("SELECT EXISTS (SELECT 1 FROM message "
                                                              "WHERE id = ? AND conv = ? AND type = 'poll')",
                                                              id, message.conv)))
        return {};
    for (const auto* table : {"poll", "pollVote"})
        TRY(db.run(fmt::format("UPDATE {} SET msg = ? WHERE msg = ? AND conv = ?", table), message.id, id,
                   message.conv));
    return {};
}

} // namespace

sqlite::Result<std::optional<std::string>> find_message(sqlite::Connection& db, std::string_view id,
                                                        std::string_view author) {
    return db.first<std::string>("SELECT id FROM message WHERE author = ?2 AND id = ?1 AND sentId IS NULL "
                                 "UNION ALL SELECT id FROM message WHERE author = ?2 AND sentId = ?1",
                                 id, author);
}

sqlite::Result<std::optional<std::string>> find_target(sqlite::Connection& db, EnvelopeType type,
                                                       std::string_view conversation, const std::string& id,
                                                       const std::optional<std::string>& author) {
    std::vector<std::string> found;
    bool is_taken = false;
    TRY((db.each<std::tuple<std::string, std::string, Word<MessageKind>>>(
        [&](auto&& message) {
            const auto& [here, written_by, kind] = message;
            if (type == EnvelopeType::Vote && kind != MessageKind::Poll)
                return;
            is_taken = true;
            if (!author || written_by == *author)
                found.push_back(here);
        },
        "SELECT id, author, type FROM message WHERE conv = ?2 AND id = ?1 AND sentId IS NULL "
        "UNION ALL SELECT id, author, type FROM message WHERE conv = ?2 AND sentId = ?1",
        id, conversation)));
    if (found.size() == 1)
        return found.front();
    return is_taken ? std::nullopt : std::optional(id);
}

sqlite::Result<std::string> of_message(sqlite::Connection& db, const std::string& message) {
    return TRY(db.first<std::string>("SELECT sentId FROM message WHERE id = ? AND sentId IS NOT NULL",
                                     message))
        .value_or(message);
}

sqlite::Result<void> find_place(sqlite::Connection& db, MessageRow& message) {
    if (!TRY(db.one<bool>("SELECT EXISTS (SELECT 1 FROM message WHERE id = ?)", message.id)))
        return {};
    const auto id = std::exchange(message.id, new_message_id());
    return take_along(db, message, id);
}

sqlite::Result<void> add(sqlite::Connection& db, const MessageRow& message, const Envelope& sent,
                         const AccountId& account) {
    if (message.id != sent.id)
        TRY(db.run("UPDATE message SET sentId = ? WHERE id = ?", sent.id, message.id));
    if (message.reply_to && conversation_kind(message.conv) == ChatKind::Group)
        TRY(db.run("UPDATE message SET answered = ? WHERE id = ?",
                   mentions::to_column(answered_people(sent, account)), message.id));
    return {};
}

sqlite::Result<std::string> place_for_file(sqlite::Connection& db, const std::string& id) {
    return TRY(FileRow::get(db, id)) ? new_message_id() : id;
}

sqlite::Result<void> add_file(sqlite::Connection& db, std::string_view file, std::string_view id) {
    if (file != id)
        TRY(db.run("UPDATE file SET sentId = ? WHERE id = ?", id, file));
    return {};
}

sqlite::Result<std::string> of_file(sqlite::Connection& db, const std::string& file) {
    return TRY(db.first<std::string>("SELECT sentId FROM file WHERE id = ? AND sentId IS NOT NULL", file))
        .value_or(file);
}

sqlite::Result<std::vector<std::string>> files(sqlite::Connection& db, std::string_view id) {
    return db.all<std::string>("SELECT id FROM file WHERE id = ?1 AND sentId IS NULL UNION ALL "
                               "SELECT id FROM file WHERE sentId = ?1",
                               id);
}

sqlite::Result<bool> is_deleted(sqlite::Connection& db, std::string_view id, std::string_view account) {
    return db.one<bool>(
        "SELECT EXISTS (SELECT 1 FROM tombstone WHERE id IN (?1, ?1 || ' ' || ?2) AND author = ?2)", id,
        account);
}

sqlite::Result<std::string> mark_for(sqlite::Connection& db, const std::string& id,
                                     std::string_view account) {
    const auto known = TRY(TombstoneRow::get(db, id));
    return known && known->author != account ? fmt::format("{} {}", id, account) : id;
}

} // namespace velmo::sent_ids
