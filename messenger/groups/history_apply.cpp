#include "messenger/groups/history_apply.h"

#include "core/base64url.h"
#include "core/envelope.h"
#include "core/ids.h"
#include "core/text.h"
#include "messenger/limits.h"
#include "messenger/polls/votes.h"
#include "messenger/records/conversations.h"
#include "messenger/records/file_rows.h"
#include "messenger/records/id_list.h"
#include "messenger/records/message_rows.h"
#include "messenger/records/names.h"
#include "messenger/records/sent_ids.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <charconv>
#include <ranges>

namespace velmo::groups {
namespace {

/// A page that is being written to the database.
struct Page {
    sqlite::Connection& db;
    const AccountId& own;
    ConversationRow& group;
    AppliedPage result;

    /// The author as stored in rows, where the user's own account is empty.
    std::string stored(const AccountId& author) const { return author == own ? std::string() : author; }
};

/// Stores the file of a message, which only members of the group still have.
sqlite::Result<void> take_file(sqlite::Connection& db, FileRef file, MessageRow& message) {
    const auto sent_id = std::exchange(file.id, TRY(sent_ids::place_for_file(db, file.id)));
    message.file_id = file.id;
    TRY(file_rows::store(db, file, message.id));
    return sent_ids::add_file(db, file.id, sent_id);
}

/// A vote that a member passes on doesn't say whose poll it is about. If two have the same id, it counts for
/// neither, or somebody could take another one's votes for a question of their own.
sqlite::Result<void> forget_unclear_votes(sqlite::Connection& db, const GroupRecord& poll) {
    TRY(db.run("DELETE FROM pollVote WHERE voter <> '' AND msg IN (SELECT id FROM message "
               "WHERE id = ? AND conv = ? AND type = 'poll' AND status = 'history')",
               poll.id, poll.conv));
    return {};
}

sqlite::Result<bool> message(Page& page, const HistoryRecord& item) {
    const auto& record = item.record;
    const auto author = page.stored(record.author);
    if (text::longer_than(record.id, longest_id) || TRY(sent_ids::find_message(page.db, record.id, author)) ||
        TRY(sent_ids::is_deleted(page.db, record.id, record.author)))
        return false;
    const auto ts = std::min(record.ts, now_ms());
    const auto expires_at = conversations::expiry(page.group, ts);
    if (expires_at && *expires_at <= now_ms())
        return false;
    const auto file = record.file ? std::optional(FileRef::from_core(*record.file)) : std::nullopt;

    const bool asks = record.type == tag_of(EnvelopeType::Text) && record.poll;
    const auto poll = asks ? record.poll->normalize() : std::nullopt;
    const auto envelope = envelope_of(record);
    auto message = TRY(messages::written(page.db, page.own, author, envelope, poll));
    if (message.file_id && !file_rows::is_acceptable(*file))
        return false;
    TRY(sent_ids::find_place(page.db, message));
    if (message.file_id)
        TRY(take_file(page.db, *file, message));
    message.ts = ts;
    // "history" is treated as Seen, except that the file isn't saved in the user's folder.
    message.status = message.author.empty() ? Word(MessageStatus::Sent) : Word<MessageStatus>("history");
    message.expires_at = expires_at;
    message.keep(item.bytes);
    TRY(edits::apply_waiting(page.db, message));
    TRY(message.insert(page.db));
    TRY(sent_ids::add(page.db, message, envelope, record.author));
    if (poll)
        TRY(messages::store_poll(page.db, message, *poll, record.author));
    if (poll && message.id != record.id)
        TRY(forget_unclear_votes(page.db, record));
    if (!message.author.empty() && record.name)
        TRY(names::store(page.db, record.author, *record.name, record.ts));
    page.group.last_ts = std::max(page.group.last_ts, ts);
    return true;
}

sqlite::Result<bool> edit(Page& page, const HistoryRecord& item) {
    const auto& record = item.record;
    if (!record.target || !record.text)
        return false;
    const auto author = page.stored(record.author);
    const auto message = TRY(sent_ids::find_message(page.db, *record.target, author));
    return edits::apply(page.db, {.id = record.id,
                                  .ts = record.ts,
                                  .message = message.value_or(*record.target),
                                  .conversation = record.conv,
                                  .author = author,
                                  .sender = record.author,
                                  .text = *record.text,
                                  .mentions = record.mentions.value_or(std::vector<AccountId>()),
                                  .everyone = record.everyone.value_or(false),
                                  .record = item.bytes});
}

/// Doesn't count as news, since the messages it removed may have been all that the page contained.
sqlite::Result<bool> deletion(Page& page, const HistoryRecord& item) {
    const auto& record = item.record;
    auto changed =
        TRY(messages::take_back(page.db, {.messages = record.ids.value_or(std::vector<std::string>()),
                                          .ts = record.ts,
                                          .account = record.author,
                                          .author = page.stored(record.author),
                                          .conversation = record.conv,
                                          .record = item.bytes}));
    page.result.deleted |= !changed.empty();
    page.result.changed.merge(std::move(changed));
    return false;
}

sqlite::Result<bool> vote(Page& page, const HistoryRecord& item) {
    const auto& record = item.record;
    const auto poll =
        record.target ? TRY(sent_ids::find_target(page.db, EnvelopeType::Vote, record.conv, *record.target))
                      : std::nullopt;
    return poll ? polls::vote(page.db, {.id = record.id,
                                        .ts = record.ts,
                                        .poll = *poll,
                                        .conversation = record.conv,
                                        .voter = page.stored(record.author),
                                        .choices = record.choices.value_or(std::vector<std::int64_t>()),
                                        .record = item.bytes})
                : sqlite::Result<bool>(false);
}

sqlite::Result<bool> poll_end(Page& page, const HistoryRecord& item) {
    const auto& record = item.record;
    if (!record.target)
        return false;
    const auto author = page.stored(record.author);
    return polls::end(
        page.db,
        {.id = record.id,
         .ts = record.ts,
         .poll = TRY(sent_ids::find_message(page.db, *record.target, author)).value_or(*record.target),
         .conversation = record.conv,
         .author = author,
         .record = item.bytes});
}

/// The member who sends a page could invent people and sign messages in their name. So records only count if
/// the user has met their author in this group.
sqlite::Result<bool> was_there(const Page& page, const GroupRecord& record) {
    constexpr std::int64_t clocks_differ = 5LL * 60 * 1000;
    return record.author == page.own ||
           TRY(page.db.one<bool>(
               "SELECT EXISTS (SELECT 1 FROM member WHERE conv = ?1 AND account = ?2) OR EXISTS "
               "(SELECT 1 FROM groupPerson WHERE conv = ?1 AND account = ?2 AND goneAt + ?4 >= ?3)",
               page.group.id, record.author, record.ts, clocks_differ));
}

/// Some people had left before the user joined. What they wrote is shown with a remark that they aren't in
/// the group, but it changes nothing else.
bool is_from_before(const Page& page, const GroupRecord& record) {
    return record.ts < page.group.joined_at.value_or(0) && record.type != tag_of(EnvelopeType::Vote);
}

/// Records of a new member may arrive before the list that names them.
sqlite::Result<void> keep_until_named(const Page& page, const HistoryRecord& item) {
    constexpr std::size_t largest = 16'384;
    constexpr int most_of_a_person = 50;
    constexpr int most_of_a_group = 500;
    const auto& [record, bytes] = item;
    if (bytes.rec.size() <= largest)
        TRY(page.db.run("INSERT OR IGNORE INTO earlyRecord(conv, author, ts, rec, sig, spk) "
                        "SELECT ?1, ?2, ?3, ?4, ?5, ?6 WHERE "
                        "(SELECT count(*) FROM earlyRecord WHERE conv = ?1) < ?7 AND "
                        "(SELECT count(*) FROM earlyRecord WHERE conv = ?1 AND author = ?2) < ?8",
                        record.conv, record.author, record.ts, bytes.rec, bytes.sig, bytes.spk,
                        most_of_a_group, most_of_a_person));
    return {};
}

/// Whether the user deleted the group at a later time, together with everything said before.
sqlite::Result<bool> was_deleted_with_group(const Page& page, const GroupRecord& record) {
    return TRY(page.db.first<std::int64_t>("SELECT ts FROM deletedGroup WHERE conv = ?", page.group.id)) >=
           record.ts;
}

using Handler = sqlite::Result<bool> (*)(Page&, const HistoryRecord&);

/// Null for types that aren't passed on, and for those of later versions.
Handler handler_of(std::string_view tag) {
    const auto type = envelope_type_of(tag);
    if (!type)
        return nullptr;
    if (traits_of(*type).message)
        return message;
    switch (*type) {
    case EnvelopeType::Edit:
        return edit;
    case EnvelopeType::Delete:
        return deletion;
    case EnvelopeType::Vote:
        return vote;
    case EnvelopeType::PollEnd:
        return poll_end;
    default:
        return nullptr;
    }
}

sqlite::Result<bool> apply(Page& page, const HistoryRecord& item) {
    const auto handler = handler_of(item.record.type);
    const auto author = TRY(ContactRow::get(page.db, item.record.author));
    if (!handler || (author && author->state == ContactState::Blocked) ||
        TRY(was_deleted_with_group(page, item.record)))
        return false;
    if (TRY(was_there(page, item.record)) || is_from_before(page, item.record))
        return handler(page, item);
    TRY(keep_until_named(page, item));
    return false;
}

} // namespace

std::vector<HistoryRecord> genuine_records(std::string_view group, const std::vector<SignedRecord>& records) {
    std::vector<HistoryRecord> genuine;
    for (const auto& record : records) {
        auto rec = b64url_decode(record.rec);
        auto sig = b64url_decode(record.sig);
        auto spk = b64url_decode(record.spk);
        if (!rec || !sig || !spk)
            continue;
        auto read = GroupRecord::verify(*rec, *sig, *spk);
        if (read && read->conv == group)
            genuine.push_back(
                {.record = std::move(*read),
                 .bytes = {.rec = std::move(*rec), .sig = std::move(*sig), .spk = std::move(*spk)}});
    }
    return genuine;
}

sqlite::Result<AppliedPage> apply_page(sqlite::Connection& db, const AccountId& own, const std::string& id,
                                       const std::vector<HistoryRecord>& records,
                                       const std::optional<std::string>& next, Teller teller) {
    auto group = TRY(ConversationRow::get(db, id));
    if (!group || group->left)
        return AppliedPage{.changed = {}};
    Page page{.db = db, .own = own, .group = *group, .result = {}};
    for (const auto& record : records)
        page.result.news += TRY(apply(page, record));
    if (teller != Teller::CatchesUp)
        page.result.next = TRY(mark_page(db, *group, next, page.result.news > 0, teller));
    else if (page.result.news > 0 || !group->hist_done ||
             TRY(is_missing_before(db, *group, HistoryPlace::from(next))))
        page.result.next = next;
    TRY(db.run("UPDATE conversation SET lastTs = ?, histDone = ?, arrivedAt = ? WHERE id = ?", group->last_ts,
               group->hist_done, group->arrived_at, id));
    if (page.result.news > 0) {
        TRY(conversations::update_preview(db, id));
        page.result.changed.insert(id);
    }
    return std::move(page.result);
}

sqlite::Result<bool> take_kept_records(sqlite::Connection& db, const AccountId& own, const std::string& id) {
    auto group = TRY(ConversationRow::get(db, id));
    if (!group || group->left)
        return false;
    constexpr std::string_view of_members =
        "FROM earlyRecord WHERE conv = ?1 AND author IN (SELECT account FROM member WHERE conv = ?1)";
    const auto kept = TRY((db.all<std::tuple<Bytes, Bytes, Bytes>>(
        fmt::format("SELECT rec, sig, spk {} ORDER BY ts", of_members), id)));
    TRY(db.run(fmt::format("DELETE {}", of_members), id));
    Page page{.db = db, .own = own, .group = *group, .result = {}};
    for (const auto& [rec, sig, spk] : kept)
        if (auto record = GroupRecord::verify(rec, sig, spk))
            page.result.news += TRY(
                apply(page, {.record = std::move(*record), .bytes = {.rec = rec, .sig = sig, .spk = spk}}));
    if (page.result.news == 0)
        return false;
    TRY(db.run("UPDATE conversation SET lastTs = max(lastTs, ?) WHERE id = ?", group->last_ts, id));
    TRY(conversations::update_preview(db, id));
    return true;
}

} // namespace velmo::groups
