#include "messenger/polls/views.h"

#include "core/records.h"
#include "messenger/polls/votes.h"
#include "messenger/records/id_list.h"

namespace velmo {
namespace {

PollView view_of(const PollRow& poll, const MessageRow& message) {
    PollView view{.question = message.text.value_or(std::string()),
                  .options = {},
                  .multi = poll.multi,
                  .mine = message.author.empty(),
                  .closed_at = poll.closed_at};
    for (auto& option : polls::options_of(poll))
        view.options.push_back({.text = std::move(option), .voters = {}});
    return view;
}

/// Votes after the end of the poll don't count, and neither do empty ones.
void count(PollView& poll, const AccountId& own, const PollVoteRow& vote) {
    if (poll.closed_at && vote.ts > *poll.closed_at)
        return;
    const PollSpec spec{.q = {}, .opts = std::vector<std::string>(poll.options.size()), .multi = poll.multi};
    const auto choices = spec.clean_choices(polls::from_column(vote.choices));
    poll.voters += choices.empty() ? 0 : 1;
    for (auto choice : choices) {
        auto& option = poll.options[choice];
        option.voters.push_back(vote.voter.empty() ? own : vote.voter);
        option.mine |= vote.voter.empty();
    }
}

} // namespace

sqlite::Result<std::map<std::string, PollView, std::less<>>>
load_polls(sqlite::Connection& db, const AccountId& own, const std::vector<MessageRow>& messages) {
    std::map<std::string, const MessageRow*, std::less<>> asked;
    for (const auto& message : messages)
        if (message.type == MessageKind::Poll)
            asked.emplace(message.id, &message);
    std::map<std::string, PollView, std::less<>> found;
    if (asked.empty())
        return found;
    const auto ids = id_list(asked | std::views::keys);
    static const auto polls = PollRow::select_sql() + " WHERE msg IN (SELECT value FROM json_each(?))";
    TRY(db.each<PollRow>(
        [&](const PollRow& row) { found.emplace(row.msg, view_of(row, *asked.at(row.msg))); }, polls, ids));
    static const auto votes =
        PollVoteRow::select_sql() + " WHERE msg IN (SELECT value FROM json_each(?)) ORDER BY ts";
    TRY(db.each<PollVoteRow>(
        [&](const PollVoteRow& row) {
            if (const auto poll = found.find(row.msg); poll != found.end())
                count(poll->second, own, row);
        },
        votes, ids));
    return found;
}

} // namespace velmo
