#include "messenger/polls/votes.h"

#include "core/json.h"
#include "core/records.h"
#include "core/text.h"
#include "messenger/limits.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <charconv>
#include <ranges>
#include <set>

namespace velmo::polls {
namespace {

bool is_usable(std::string_view id) { return !text::longer_than(id, longest_id); }

std::vector<std::int64_t> cleaned(const std::vector<std::int64_t>& choices) {
    std::set<std::int64_t> kept;
    for (auto choice : choices)
        if (choice >= 0 && std::cmp_less(choice, PollSpec::most_options))
            kept.insert(choice);
    return {kept.begin(), kept.end()};
}

sqlite::Result<std::optional<PollVoteRow>> vote_of(sqlite::Connection& db, const Vote& vote) {
    static const auto sql = PollVoteRow::select_sql() + " WHERE msg = ? AND voter = ?";
    return db.first<PollVoteRow>(sql, vote.poll, vote.voter);
}

} // namespace

std::vector<std::string> options_of(const PollRow& poll) {
    const auto list = json::parse(poll.options);
    const auto* array = list ? list->as_array() : nullptr;
    std::vector<std::string> options;
    for (const auto& option : array ? *array : json::Array()) {
        const auto* text = option.as_text();
        if (!text)
            return {};
        options.push_back(*text);
    }
    return options;
}

std::string to_column(const std::vector<std::int64_t>& choices) {
    return fmt::format("{}", fmt::join(choices, " "));
}

std::vector<std::int64_t> from_column(std::string_view choices) {
    std::vector<std::int64_t> numbers;
    for (const auto word : choices | std::views::split(' ')) {
        const std::string_view text(word.begin(), word.end());
        std::int64_t number = 0;
        const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
        if (error == std::errc() && end == text.data() + text.size())
            numbers.push_back(number);
    }
    return numbers;
}

sqlite::Result<bool> vote(sqlite::Connection& db, const Vote& vote) {
    if (!is_usable(vote.poll) || !is_usable(vote.id))
        return false;
    const auto poll = TRY(PollRow::get(db, vote.poll));
    const auto message = TRY(MessageRow::get(db, vote.poll));
    if ((poll && poll->conv != vote.conversation) ||
        (message && (message->type != MessageKind::Poll || message->conv != vote.conversation)))
        return false;
    const auto known = TRY(vote_of(db, vote));
    if (known && std::tie(known->ts, known->id) >= std::tie(vote.ts, vote.id))
        return false;
    PollVoteRow row;
    row.msg = vote.poll;
    row.voter = vote.voter;
    row.conv = vote.conversation;
    row.choices = to_column(cleaned(vote.choices));
    row.ts = vote.ts;
    row.id = vote.id;
    row.keep(vote.record);
    TRY(row.upsert(db));
    return true;
}

sqlite::Result<bool> end(sqlite::Connection& db, const PollEnd& end) {
    if (!is_usable(end.poll) || !is_usable(end.id))
        return false;
    const auto message = TRY(MessageRow::get(db, end.poll));
    auto poll = TRY(PollRow::get(db, end.poll));
    if (poll ? poll->closed_at || poll->conv != end.conversation || (message && message->author != end.author)
             : message || !end.record)
        return false;
    if (!poll) { // the end will be applied when the poll arrives
        poll.emplace();
        poll->msg = end.poll;
        poll->conv = end.conversation;
        poll->options = "[]";
    }
    poll->closed_at = end.ts;
    poll->close_id = end.id;
    if (end.record) {
        poll->close_rec = end.record->rec;
        poll->close_sig = end.record->sig;
        poll->close_spk = end.record->spk;
    }
    TRY(poll->upsert(db));
    return true;
}

} // namespace velmo::polls
