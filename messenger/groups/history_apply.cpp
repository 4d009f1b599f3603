#include "messenger/groups/history_apply.h"

#include "core/base64url.h"
#include "core/envelope.h"
#include "core/ids.h"
#include "core/text.h"
#include "messenger/limits.h"
#include "messenger/polls/votes.h"
#include "messenger/records/conversations.h"
#include "messenger/records/files.h"
#include "messenger/records/messages.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <charconv>
#include <map>
#include <ranges>

namespace velmo::groups {
namespace {

/// One page on its way into the database.
struct Page {
    sqlite::Connection& db;
    const AccountId& own;
    ConversationRow& group;
    AppliedPage result;

    /// How rows name an author.
    std::string stored(const AccountId& author) const { return author == own ? std::string() : author; }
};

/// Stores the file of a message, which only members of the group still have. False when that can't be.
sqlite::Result<bool> take_file(sqlite::Connection& db, const FileCore& file, const MessageRow& message) {
    const auto reference = FileRef::from_core(file);
    if (!file_rows::is_acceptable(reference) || TRY(FileRow::get(db, reference.id)))
        return false;
    TRY(file_rows::store(db, reference, message.id));
    return true;
}

sqlite::Result<void> learn_name(sqlite::Connection& db, const GroupRecord& record) {
    if (!record.name || record.name->empty() || TRY(ContactRow::get(db, record.author)))
        return {};
    TRY(db.run("INSERT OR IGNORE INTO knownPeer(account, name, seenAt) VALUES (?, ?, ?)", record.author,
               text::clip(*record.name, longest_name), now_ms()));
    return {};
}

sqlite::Result<bool> message(Page& page, const HistoryRecord& item) {
    const auto& record = item.record;
    if (text::longer_than(record.id, longest_id) || TRY(MessageRow::get(page.db, record.id)))
        return false;
    const auto deleted = TRY(TombstoneRow::get(page.db, record.id));
    const auto ts = std::min(record.ts, now_ms());
    const auto expires_at = conversations::expiry(page.group, ts);
    if ((deleted && deleted->author == record.author) || (expires_at && *expires_at <= now_ms()))
        return false;

    const bool asks = record.type == tag_of(EnvelopeType::Text) && record.poll;
    const auto poll = asks ? record.poll->normalize() : std::nullopt;
    auto message =
        TRY(messages::written(page.db, page.own, page.stored(record.author), envelope_of(record), poll));
    if (message.file_id && !TRY(take_file(page.db, *record.file, message)))
        return false;
    message.ts = ts;
    // Seen, and from then on different in one thing: its file isn't saved into a folder.
    message.status = message.author.empty() ? Word(MessageStatus::Sent) : Word<MessageStatus>("history");
    message.expires_at = expires_at;
    message.keep(item.bytes);
    TRY(edits::apply_waiting(page.db, message));
    TRY(message.insert(page.db));
    if (poll)
        TRY(messages::store_poll(page.db, message, *poll, record.author));
    if (!message.author.empty())
        TRY(learn_name(page.db, record));
    page.group.last_ts = std::max(page.group.last_ts, ts);
    return true;
}

sqlite::Result<bool> edit(Page& page, const HistoryRecord& item) {
    const auto& record = item.record;
    if (!record.target || !record.text)
        return false;
    return edits::apply(page.db, {.id = record.id,
                                  .ts = record.ts,
                                  .message = *record.target,
                                  .conversation = record.conv,
                                  .author = page.stored(record.author),
                                  .sender = record.author,
                                  .text = *record.text,
                                  .mentions = record.mentions.value_or(std::vector<AccountId>()),
                                  .everyone = record.everyone.value_or(false),
                                  .record = item.bytes});
}

/// Doesn't count as news: what it removed may be all that a page had.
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
    return record.target
               ? polls::vote(page.db, {.id = record.id,
                                       .ts = record.ts,
                                       .poll = *record.target,
                                       .conversation = record.conv,
                                       .voter = page.stored(record.author),
                                       .choices = record.choices.value_or(std::vector<std::int64_t>()),
                                       .record = item.bytes})
               : sqlite::Result<bool>(false);
}

sqlite::Result<bool> poll_end(Page& page, const HistoryRecord& item) {
    const auto& record = item.record;
    return record.target ? polls::end(page.db, {.id = record.id,
                                                .ts = record.ts,
                                                .poll = *record.target,
                                                .conversation = record.conv,
                                                .author = page.stored(record.author),
                                                .record = item.bytes})
                         : sqlite::Result<bool>(false);
}

sqlite::Result<bool> apply(Page& page, const HistoryRecord& item) {
    static const std::map<std::string_view, sqlite::Result<bool> (*)(Page&, const HistoryRecord&)> handlers{
        {tag_of(EnvelopeType::Text), message}, {tag_of(EnvelopeType::File), message},
        {tag_of(EnvelopeType::Edit), edit},    {tag_of(EnvelopeType::Delete), deletion},
        {tag_of(EnvelopeType::Vote), vote},    {tag_of(EnvelopeType::PollEnd), poll_end},
    };
    const auto handler = handlers.find(item.record.type);
    const auto author = TRY(ContactRow::get(page.db, item.record.author));
    if (handler == handlers.end() || (author && author->state == ContactState::Blocked))
        return false;
    return handler->second(page, item);
}

/// Where something is missing: the places at which these gaps begin, the newest first. A run that breaks off
/// leaves one.
std::vector<HistoryPlace> gaps_of(const ConversationRow& group) {
    std::vector<HistoryPlace> gaps;
    for (const auto line : std::views::split(group.sync_cursor.value_or(std::string()), '\n'))
        if (!line.empty())
            gaps.push_back(HistoryPlace::from(std::string(line.begin(), line.end())));
    std::ranges::sort(gaps, std::greater());
    return gaps;
}

void set_gaps(ConversationRow& group, const std::vector<HistoryPlace>& gaps) {
    group.sync_cursor.reset();
    if (!gaps.empty())
        group.sync_cursor =
            fmt::format("{}", fmt::join(gaps | std::views::transform(&HistoryPlace::text), "\n"));
}

/// Among these places is the one at which the user came in. In place of a record's id it has the time at
/// which they heard of that.
constexpr char arrival_mark = '@';
/// Behind every record of the same time.
constexpr std::string_view last_id = "~";

std::optional<HistoryPlace> take_out_arrival(std::vector<HistoryPlace>& gaps) {
    const auto found =
        std::ranges::find_if(gaps, [](const auto& gap) { return gap.id.starts_with(arrival_mark); });
    if (found == gaps.end())
        return std::nullopt;
    auto arrival = std::move(*found);
    gaps.erase(found);
    return arrival;
}

/// Whether it is too early to ask once more.
bool waits(const HistoryPlace& arrival) {
    std::int64_t heard_at = 0;
    const auto id = std::string_view(arrival.id).substr(1);
    std::from_chars(id.data(), id.data() + id.size(), heard_at);
    const auto now = now_ms();
    return heard_at <= now && now < heard_at + time_to_settle.count();
}

/// Nobody is away so often. Whoever says so only makes this side ask for everything anew.
constexpr std::size_t most_gaps = 100;

/// A gap ends where a page brings nothing new. Only the last one of a history that was never here as a whole
/// goes on to its beginning. Gives the place from which to go on.
std::optional<std::string> note_page(ConversationRow& group, const std::optional<std::string>& next,
                                     bool news) {
    auto gaps = gaps_of(group);
    auto arrival = take_out_arrival(gaps);
    const bool asks_again = arrival && group.hist_done && !waits(*arrival);
    group.hist_done |= !next;
    if (!next)
        gaps.clear();
    const auto end = HistoryPlace::from(next);
    std::erase_if(gaps, [&](const auto& gap) { return gap > end; });
    const bool begins_gap = next && (news || (!group.hist_done && gaps.empty()));
    if (begins_gap && (gaps.empty() || gaps.front() != end))
        gaps.insert(gaps.begin(), end);
    if (gaps.size() > most_gaps) {
        gaps.resize(1);
        group.hist_done = false;
    }
    // What came since has come from its authors. So there may be nothing new in whole pages before this
    // place.
    if (asks_again && next) {
        gaps.push_back({.ts = arrival->ts, .id = std::string(last_id)});
        std::ranges::sort(gaps, std::greater());
    }
    const auto first = gaps.empty() ? std::nullopt : std::optional(gaps.front().text());
    if (arrival && !asks_again)
        gaps.push_back(*arrival);
    set_gaps(group, gaps);
    return first;
}

/// Whether a gap lies behind that place.
bool begins_before(const ConversationRow& group, const HistoryPlace& place) {
    return std::ranges::any_of(gaps_of(group), [&](const auto& gap) { return gap <= place; });
}

} // namespace

std::string place_of_arrival(std::int64_t since) {
    return HistoryPlace{.ts = since, .id = fmt::format("{}{}", arrival_mark, now_ms())}.text();
}

bool has_to_ask_again(const ConversationRow& group) {
    auto gaps = gaps_of(group);
    return take_out_arrival(gaps).has_value();
}

void settle_for_parts(ConversationRow& group) {
    auto gaps = gaps_of(group);
    if (!take_out_arrival(gaps)) {
        group.hist_done = true;
        gaps.clear();
    }
    set_gaps(group, gaps);
}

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
    if (teller == Teller::KnowsAll)
        page.result.next = note_page(*group, next, page.result.news > 0);
    else if (page.result.news > 0 || !group->hist_done || begins_before(*group, HistoryPlace::from(next)))
        page.result.next = next;
    TRY(db.run("UPDATE conversation SET lastTs = ?, histDone = ?, syncCursor = ? WHERE id = ?",
               group->last_ts, group->hist_done, group->sync_cursor, id));
    if (page.result.news > 0) {
        TRY(conversations::update_preview(db, id));
        page.result.changed.insert(id);
    }
    return std::move(page.result);
}

} // namespace velmo::groups
