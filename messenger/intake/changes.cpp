#include "core/ids.h"
#include "core/text.h"
#include "messenger/engine/sending.h"
#include "messenger/intake/access.h"
#include "messenger/intake/handlers.h"
#include "messenger/limits.h"
#include "messenger/records/conversations.h"
#include "messenger/records/sent_ids.h"
#include "messenger/transfers/content.h"

#include <algorithm>
#include <map>
#include <ranges>

/// Changes by others to messages that are stored here already, or will arrive later.
namespace velmo {
namespace {

/// The order of the states that an own message goes through.
int rank(MessageStatus status) {
    switch (status) {
    case MessageStatus::Sent:
        return 1;
    case MessageStatus::Delivered:
        return 2;
    case MessageStatus::Read:
        return 3;
    case MessageStatus::Queued:
    case MessageStatus::Failed:
    case MessageStatus::Received:
    case MessageStatus::Seen:
        break;
    }
    return 0;
}

/// Whether to keep a reaction until its message arrives. In a large group, a quick reaction can reach some
/// people before the message does. The message may never arrive, so each person's waiting reactions are
/// limited.
sqlite::Result<bool> may_wait(const Incoming& in, const std::string& target) {
    constexpr int most_waiting = 500;
    const auto& group = in.envelope.conv;
    if (!group || conversation_kind(*group) != ChatKind::Group || !is_usable_id(target) ||
        TRY(TombstoneRow::get(in.db, target)))
        return false;
    return in.db.one<bool>("SELECT count(*) < ? FROM reaction WHERE author = ? "
                           "AND NOT EXISTS (SELECT 1 FROM message WHERE id = msg)",
                           most_waiting, in.sender);
}

/// Notes that one of the user's messages has reached this state with this sender, and overall. The state only
/// moves forward, regardless of the order in which receipts arrive. Returns false if it was already known.
sqlite::Result<bool> raise_status(const Incoming& in, const std::string& message, MessageStatus status,
                                  MessageStatus reached) {
    const bool moves_on = rank(status) < rank(reached);
    if (moves_on)
        TRY(in.db.run("UPDATE message SET status = ?, error = NULL WHERE id = ?", word_of(reached), message));
    // The message got through before the server rejected a copy, so there is nothing to send again.
    if (moves_on && rank(status) == 0) {
        TRY(in.db.run("DELETE FROM outbox WHERE msgId = ? AND \"to\" = ? AND parked = 1", message,
                      in.sender));
        TRY(release_copies(in.db, message));
        in.after.wake_outbox();
    }

    const auto known = TRY(in.db.first<Word<MessageStatus>>(
        "SELECT state FROM receipt WHERE msg = ? AND account = ?", message, in.sender));
    if (known && rank(*known) >= rank(reached))
        return moves_on;
    const ReceiptRow row{.msg = message, .account = in.sender, .state = reached, .ts = now_ms()};
    TRY(row.upsert(in.db));
    return true;
}

} // namespace

sqlite::Result<bool> incoming::edit(const Incoming& in) {
    const auto& envelope = in.envelope;
    if (!envelope.conv || !envelope.target || !envelope.text)
        return false;
    if (!TRY(may_write(in.db, in.own(), *envelope.conv, in.sender)))
        return false;
    Edit edit{.id = envelope.id,
              .ts = envelope.ts,
              .message =
                  TRY(sent_ids::find_message(in.db, *envelope.target, in.sender)).value_or(*envelope.target),
              .conversation = *envelope.conv,
              .author = in.sender,
              .sender = in.sender,
              .text = *envelope.text,
              .mentions = {},
              .record = signed_record(envelope, in.sender)};
    if (envelope.conv->starts_with("g:")) {
        edit.mentions = envelope.mentions.value_or(std::vector<AccountId>());
        edit.everyone = envelope.everyone.value_or(false);
    }
    if (TRY(edits::apply(in.db, edit)))
        in.after.tell_chat_changed(edit.conversation);
    return false;
}

sqlite::Result<bool> incoming::deletion(const Incoming& in) {
    if (!in.envelope.ids)
        return false;
    const auto changed = TRY(messages::take_back(in.db, {.messages = *in.envelope.ids,
                                                         .ts = in.envelope.ts,
                                                         .account = in.sender,
                                                         .author = in.sender,
                                                         .conversation = in.envelope.conv,
                                                         .record = signed_record(in.envelope, in.sender)}));
    for (const auto& conversation : changed)
        in.after.tell_chat_changed(conversation);
    if (!changed.empty())
        in.after.then(content::tidy);
    return false;
}

sqlite::Result<bool> incoming::reaction(const Incoming& in) {
    const auto& target = in.envelope.target;
    const auto& emoji = in.envelope.emoji;
    if (!target || !emoji || text::longer_than(*emoji, longest_reaction) || !is_usable_id(in.envelope.id))
        return false;
    const auto found = in.envelope.conv
                           ? TRY(sent_ids::find_target(in.db, in.envelope.type, *in.envelope.conv, *target,
                                                       in.target_author()))
                           : target;
    const auto id = found.value_or(std::string());
    const auto message = TRY(MessageRow::get(in.db, id));
    if (!found || (!message && !TRY(may_wait(in, id))))
        return false;
    const auto& conversation = message ? message->conv : *in.envelope.conv;
    if (!TRY(may_write(in.db, in.own(), conversation, in.sender)) || TRY(effects::known(in)))
        return false;
    const auto changed =
        in.envelope.on.value_or(true)
            ? TRY(in.db.run("INSERT INTO reaction(msg, author, emoji) SELECT ?1, ?2, ?3 "
                            "WHERE (SELECT count(*) FROM reaction WHERE msg = ?1 AND author = ?2) < ?4 "
                            "ON CONFLICT DO NOTHING",
                            id, in.sender, *emoji, most_reactions))
            : TRY(in.db.run("DELETE FROM reaction WHERE msg = ? AND author = ? AND emoji = ?", id, in.sender,
                            *emoji));
    TRY(effects::store(in, conversation));
    in.after.tell(events::MessagesChanged{conversation});
    return message && changed > 0;
}

sqlite::Result<bool> incoming::receipt(const Incoming& in) {
    const auto reached = kind_of<MessageStatus>(in.envelope.state.value_or(std::string()));
    if (!in.envelope.ids || rank(reached) == 0)
        return false;
    std::map<std::string, bool> known;
    auto belongs_to = [&](const std::string& conversation) -> sqlite::Result<bool> {
        if (!known.contains(conversation))
            known[conversation] = TRY(may_write(in.db, in.own(), conversation, in.sender));
        return known[conversation];
    };
    std::set<std::string> changed;
    for (const auto& id : *in.envelope.ids | std::views::take(most_ids)) {
        const auto message = TRY((in.db.first<std::tuple<std::string, Word<MessageStatus>>>(
            "SELECT conv, status FROM message WHERE id = ? AND author = ''", id)));
        if (!message)
            continue;
        const auto& [conversation, status] = *message;
        if (TRY(belongs_to(conversation)) && TRY(raise_status(in, id, status, reached)))
            changed.insert(conversation);
    }
    for (const auto& conversation : changed)
        in.after.tell(events::MessagesChanged{conversation});
    return false;
}

} // namespace velmo
