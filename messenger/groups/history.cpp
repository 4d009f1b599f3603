#include "messenger/groups/history.h"

#include "core/envelope.h"
#include "core/ids.h"
#include "core/log.h"
#include "messenger/engine/departures.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"
#include "messenger/groups/history_apply.h"
#include "messenger/groups/history_page.h"
#include "messenger/intake/access.h"
#include "messenger/intake/handlers.h"
#include "messenger/transfers/content.h"
#include "messenger/transfers/fetching.h"

#include <algorithm>

namespace velmo {
namespace {

using events::SyncProgressChanged;
using Stage = SyncProgressChanged::Stage;

constexpr auto patience = std::chrono::seconds(15);
/// A pause between pages, for the sake of the member being asked.
constexpr auto breath = std::chrono::milliseconds(250);
constexpr int pages_at_once = 3;
/// How long to wait for others if nobody online has the complete history.
constexpr auto time_for_others = std::chrono::minutes(1);
/// Marks a page from somebody who doesn't have the complete history, in most cases not yet.
constexpr auto still_catching_up = "partial";

/// Who can be asked about a group; nobody unless the user is in it. The earliest members know most. Members
/// who were removed and added again may be missing something without knowing it, which can't happen to the
/// owner.
std::vector<AccountId> members_online(MessengerState& state, const std::string& group) {
    auto members = state.store->read([&](sqlite::Connection& db) {
        return db.all<std::string>("SELECT account FROM member m JOIN conversation c ON c.id = m.conv "
                                   "WHERE c.id = ? AND c.kind = 'group' AND NOT c.\"left\" AND NOT c.invite "
                                   "AND account NOT IN (SELECT account FROM contact WHERE state = 'blocked') "
                                   "ORDER BY m.role IS NOT 'owner', m.addedAt, account",
                                   group);
    });
    if (!members)
        return {};
    std::erase_if(*members, [&](const auto& account) { return !state.presence.is_online(account); });
    return std::move(*members);
}

std::optional<ConversationRow> conversation(MessengerState& state, const std::string& group) {
    return state.store->read([&](sqlite::Connection& db) { return ConversationRow::get(db, group); })
        .value_or(std::nullopt);
}

bool is_complete(MessengerState& state, const std::string& group) {
    return state.store
        ->read([&](sqlite::Connection& db) -> sqlite::Result<bool> {
            const auto row = TRY(ConversationRow::get(db, group));
            return row && TRY(groups::is_complete(db, *row));
        })
        .value_or(false);
}

void report(MessengerState& state, const std::string& group, std::optional<AccountId> peer,
            std::uint64_t count, Stage stage) {
    state.emit(SyncProgressChanged{group, std::move(peer), count, stage});
}

/// Nobody can be asked, which only matters if the history isn't complete.
void report_absence(MessengerState& state, const std::string& group, std::uint64_t news) {
    report(state, group, std::nullopt, news, is_complete(state, group) ? Stage::Done : Stage::NobodyOnline);
}

/// A page can include messages by the user that are still waiting to be sent. If they are deleted now, the
/// others must be told.
void mark_given_out(MessengerState& state, const std::string& group) {
    const auto messages = state.store->read([&](sqlite::Connection& db) {
        return db.all<std::string>(
            "SELECT id FROM (SELECT DISTINCT msgId FROM outbox) "
            "CROSS JOIN message ON id = msgId WHERE conv = ?", // few messages wait in the outbox
            group);
    });
    for (const auto& message : messages.value_or(std::vector<std::string>()))
        state.departures.mark_unanswered(message);
}

std::optional<Envelope> page_for(MessengerState& state, const AccountId& member, const std::string& group,
                                 const History::Question& question) {
    mark_given_out(state, group);
    auto found = state.store->read_aside([&](sqlite::Connection& db) {
        return groups::history_page(db, group, member, groups::HistoryPlace::from(question.cursor));
    });
    if (!found || !*found)
        return std::nullopt;
    auto page = Envelope::make(EnvelopeType::SyncPage);
    page.conv = group;
    page.target = question.mark;
    page.recs = std::move((*found)->records);
    page.next = std::move((*found)->next);
    if ((*found)->lacks_some || !is_complete(state, group))
        page.state = still_catching_up;
    return page;
}

awaitable<void> wait(std::shared_ptr<MessengerState> state, std::chrono::milliseconds time) {
    asio::steady_timer timer(state->executor, time);
    co_await timer.async_wait(use_awaitable);
}

} // namespace

void History::catch_up(MessengerState& state, const std::string& group,
                       const std::optional<AccountId>& asked_before) {
    {
        std::lock_guard lock(m_lock);
        m_done.erase(group);
        m_learners.erase(group);
    }
    begin(state, group, asked_before);
}

void History::resume(MessengerState& state, const std::optional<AccountId>& member) {
    if (member) {
        std::lock_guard lock(m_lock);
        m_online_since.emplace(*member, std::chrono::steady_clock::now());
    }
    const auto groups = state.store->read([&](sqlite::Connection& db) {
        return db.all<std::string>("SELECT id FROM conversation WHERE kind = 'group' AND NOT \"left\" "
                                   "AND NOT invite AND (?1 IS NULL OR EXISTS "
                                   "(SELECT 1 FROM member WHERE conv = id AND account = ?1))",
                                   member);
    });
    if (groups)
        for (const auto& group : *groups)
            begin(state, group);
}

void History::forget() {
    std::lock_guard lock(m_lock);
    m_runs.clear();
    m_done.clear();
    m_learners.clear();
    m_online_since.clear();
}

void History::begin(MessengerState& state, const std::string& group,
                    const std::optional<AccountId>& asked_before) {
    if (state.net.link_state() != LinkState::Online)
        return;
    const auto row = conversation(state, group);
    if (!row || row->left || row->invite || row->kind != ChatKind::Group)
        return;
    auto members = members_online(state, group);
    if (const auto last = std::ranges::find(members, asked_before); last != members.end())
        std::rotate(last, last + 1, members.end());
    {
        std::lock_guard lock(m_lock);
        if (m_runs.contains(group) || (row->hist_done && m_done.contains(group)))
            return;
        const auto& learners = m_learners[group];
        const auto first =
            std::ranges::find_if(members, [&](const auto& member) { return !learners.contains(member); });
        if (first != members.end())
            m_runs.emplace(group, Run(*first));
        else if (!members.empty())
            return;
    }
    if (members.empty())
        report_absence(state, group, 0);
    else
        ask(state, group);
}

void History::ask(MessengerState& state, const std::string& group) {
    auto request = Envelope::make(EnvelopeType::SyncReq);
    request.conv = group;
    request.target = new_message_id();
    AccountId peer;
    std::uint64_t news = 0;
    auto stage = Stage::Recent;
    {
        std::lock_guard lock(m_lock);
        const auto found = m_runs.find(group);
        if (found == m_runs.end())
            return;
        auto& run = found->second;
        run.question = *request.target;
        request.cursor = run.place;
        peer = run.peer;
        news = run.news;
        stage = run.earlier ? Stage::Earlier : Stage::Recent;
    }
    report(state, group, peer, news, stage);
    send_now(state, peer, request, "sync");
    state.spawn(give_up_later(state.shared_from_this(), group, *request.target));
}

void History::pass_over(MessengerState& state, const AccountId& member) {
    std::vector<std::pair<std::string, std::string>> asked;
    {
        std::lock_guard lock(m_lock);
        m_online_since.erase(member);
        for (const auto& [group, run] : m_runs)
            if (run.peer == member)
                asked.emplace_back(group, run.question);
    }
    for (const auto& [group, question] : asked)
        ask_another(state, group, question);
}

bool History::turn_to_another(Run& run, const std::vector<AccountId>& members) {
    const auto next =
        std::ranges::find_if(members, [&](const auto& member) { return !run.tried.contains(member); });
    if (next == members.end())
        return false;
    run.peer = *next;
    run.tried.insert(*next);
    if (std::exchange(run.gaps, false))
        run.place.reset();
    return true;
}

void History::ask_another(MessengerState& state, const std::string& group, const std::string& question) {
    const auto members = members_online(state, group);
    std::uint64_t news = 0;
    bool goes_on = false;
    {
        std::lock_guard lock(m_lock);
        const auto found = m_runs.find(group);
        if (found == m_runs.end() || found->second.question != question)
            return;
        auto& run = found->second;
        news = run.news;
        goes_on = turn_to_another(run, members);
        if (!goes_on)
            m_runs.erase(found);
    }
    if (goes_on)
        ask(state, group);
    else
        report_absence(state, group, news);
}

awaitable<void> History::give_up_later(std::shared_ptr<MessengerState> state, std::string group,
                                       std::string question) {
    co_await wait(state, patience);
    state->history.ask_another(*state, group, question);
}

awaitable<void> History::ask_later(std::shared_ptr<MessengerState> state, std::string group,
                                   std::string question, bool at_once) {
    if (!at_once)
        co_await wait(state, breath);
    auto& self = state->history;
    {
        std::lock_guard lock(self.m_lock);
        const auto found = self.m_runs.find(group);
        if (found == self.m_runs.end() || found->second.question != question)
            co_return;
    }
    self.ask(*state, group);
}

bool History::awaits(const std::string& group, const AccountId& sender,
                     const std::optional<std::string>& question) {
    std::lock_guard lock(m_lock);
    const auto found = m_runs.find(group);
    return found != m_runs.end() && found->second.peer == sender && found->second.question == question;
}

groups::Teller History::teller_of(const Envelope& page, const AccountId& sender) {
    std::lock_guard lock(m_lock);
    const auto found = m_runs.find(*page.conv);
    if (found != m_runs.end()) {
        found->second.gaps |= page.state == still_catching_up;
        if (found->second.gaps)
            return groups::Teller::CatchesUp;
    }
    const auto since = m_online_since.find(sender);
    const bool has_settled = since == m_online_since.end() ||
                             std::chrono::steady_clock::now() - since->second >= groups::time_to_settle;
    return has_settled ? groups::Teller::KnowsAll : groups::Teller::HasJustCome;
}

void History::answer(MessengerState& state, const AccountId& member, const std::string& group,
                     Question question) {
    std::unique_lock lock(m_lock);
    const auto [questions, is_first] = m_questions.try_emplace(member);
    questions->second.insert_or_assign(group, std::move(question));
    lock.unlock(); // the first step may run right here
    if (is_first)
        state.spawn(answer_all(state.shared_from_this(), member));
}

std::optional<std::pair<std::string, History::Question>> History::next_question(const AccountId& member) {
    std::lock_guard lock(m_lock);
    const auto questions = m_questions.find(member);
    if (questions->second.empty()) {
        m_questions.erase(questions);
        return std::nullopt;
    }
    auto next = questions->second.extract(questions->second.begin());
    return std::pair(std::move(next.key()), std::move(next.mapped()));
}

awaitable<void> History::answer_all(std::shared_ptr<MessengerState> state, AccountId member) {
    while (const auto next = state->history.next_question(member)) {
        const auto& [group, question] = *next;
        if (auto page = page_for(*state, member, group, question))
            co_await send_and_wait(state, member, std::move(*page), "sync");
    }
}

awaitable<void> History::process_page(std::shared_ptr<MessengerState> state, AccountId sender,
                                      Envelope page) {
    auto& self = state->history;
    if (!page.conv || !self.awaits(*page.conv, sender, page.target))
        co_return;
    const auto& group = *page.conv;
    const auto teller = self.teller_of(page, sender);
    const auto records = groups::genuine_records(group, page.recs.value_or(std::vector<SignedRecord>()));
    const auto applied = state->store->write([&](sqlite::Connection& db) {
        return groups::apply_page(db, state->account(), group, records, page.next, teller);
    });
    if (!applied) { // somebody else is asked for the same page later
        log::warn("velmo_messenger", "can't take in earlier messages: {}", applied.error().text());
        co_return;
    }
    for (const auto& conversation : applied->changed) {
        state->emit(events::MessagesChanged{conversation});
        state->emit(events::ConversationChanged{conversation});
    }
    if (applied->deleted)
        content::tidy(*state);

    const auto run = self.go_on(*state, page, *applied);
    if (!run)
        co_return;
    if (!run->over) {
        co_await ask_later(state, group, *page.target, run->pages < pages_at_once);
        co_return;
    }
    report(*state, group, sender, run->news, Stage::Received);
    fetching::go_on(*state);
    report(*state, group, sender, run->news, Stage::Done);
    if (run->gaps) {
        co_await wait(state, time_for_others);
        self.settle_for_parts(*state, group);
    } else if (const auto row = conversation(*state, group); row && row->arrived_at) {
        co_await wait(state, groups::time_to_settle);
        self.catch_up(*state, group, sender);
    }
}

std::optional<History::Run> History::go_on(MessengerState& state, const Envelope& page,
                                           const groups::AppliedPage& applied) {
    const auto& group = *page.conv;
    const auto others = members_online(state, group);
    std::lock_guard lock(m_lock);
    const auto found = m_runs.find(group);
    if (found == m_runs.end())
        return std::nullopt;
    auto& run = found->second;
    run.news += applied.news;
    run.earlier |= ++run.pages >= pages_at_once || applied.news == 0;
    // Otherwise they could return the same page forever.
    const bool has_more = applied.next && applied.next != run.place;
    run.place = applied.next;
    if (!has_more && run.gaps)
        m_learners[group].insert(run.peer);
    run.over = !has_more && !(run.gaps && turn_to_another(run, others));
    auto now = run;
    if (now.over) {
        m_runs.erase(found);
        if (!now.gaps)
            m_done.insert(group);
    }
    return now;
}

void History::settle_for_parts(MessengerState& state, const std::string& group) {
    std::set<AccountId> asked;
    {
        std::lock_guard lock(m_lock);
        if (m_runs.contains(group) || m_done.contains(group))
            return;
        asked = m_learners[group];
    }
    const auto settled = state.store->write([&](sqlite::Connection& db) -> sqlite::Result<bool> {
        auto row = TRY(ConversationRow::get(db, group));
        if (!row || TRY(groups::others_may_know_more(db, *row, asked)))
            return true; // members who are offline are asked when they come online
        TRY(groups::settle_for_parts(db, *row));
        TRY(row->upsert(db));
        return row->hist_done;
    });
    if (settled && !*settled)
        catch_up(state, group);
}

// Neither the question nor the answer is stored, and both take time, so this happens outside the transaction
// that others are waiting for.
sqlite::Result<bool> incoming::history_request(const Incoming& in) {
    const auto& [group, mark, cursor] = std::tie(in.envelope.conv, in.envelope.target, in.envelope.cursor);
    if (!group || !mark || !is_usable_id(*mark) || !TRY(is_member(in.db, *group, in.sender)))
        return false;
    in.after.then([sender = in.sender, group = *group, question = History::Question{*mark, cursor}](
                      MessengerState& state) { state.history.answer(state, sender, group, question); });
    return false;
}

sqlite::Result<bool> incoming::history_page(const Incoming& in) {
    in.after.then([sender = in.sender, page = in.envelope](MessengerState& state) {
        state.spawn(History::process_page(state.shared_from_this(), sender, page));
    });
    return false;
}

} // namespace velmo
