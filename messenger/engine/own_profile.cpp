#include "messenger/engine/own_profile.h"

#include "core/base64url.h"
#include "core/envelope.h"
#include "messenger/engine/account_settings.h"
#include "messenger/engine/own_status.h"
#include "messenger/engine/proven_keys.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"

#include <set>

namespace velmo::profile {

using namespace std::chrono_literals;

namespace {

constexpr auto time_of_travel = 5s;
/// While this much is waiting for people who are offline, newcomers don't get the photo unless they ask:
/// others can add anybody to a group.
constexpr std::int64_t most_waiting = 500;

awaitable<void> wait_and_introduce(std::shared_ptr<MessengerState> state, std::vector<AccountId> accounts) {
    asio::steady_timer timer(state->executor, time_of_travel);
    co_await timer.async_wait(use_awaitable);
    // It would reveal that they are online.
    if (status::mine(*state).state == StatusState::Invisible)
        co_return;
    // People who come online later see the user's status then, and ask. People who have already seen it may
    // have asked.
    std::erase_if(accounts, [&](const auto& account) {
        return !state->presence.is_online(account) || !state->photo_questions.may_answer(account);
    });
    if (accounts.empty())
        co_return;
    if (state->store->write([&](sqlite::Connection& db) { return introduce(*state, db, accounts); }))
        state->wake_outbox();
}

} // namespace

sqlite::Result<std::vector<AccountId>> audience(MessengerState& state, sqlite::Connection& db) {
    return db.all<std::string>(
        "SELECT account FROM (SELECT account FROM contact WHERE state = 'active' UNION "
        "SELECT m.account FROM member m JOIN conversation c ON c.id = m.conv WHERE NOT c.invite AND NOT "
        "c.\"left\") WHERE account <> ? AND account NOT IN (SELECT account FROM contact WHERE state = "
        "'blocked') ORDER BY account",
        state.account());
}

sqlite::Result<void> queue(MessengerState& state, sqlite::Connection& db,
                           const std::vector<AccountId>& accounts) {
    auto profile = state.envelope(EnvelopeType::Profile);
    profile.name = settings::text(db, "name");
    profile.photo_id = settings::text(db, "photoId");
    if (!profile.photo_id->empty())
        if (const auto photo = TRY(Store::get_meta(db, "photo")))
            profile.photo = b64url(*photo);
    proven_keys::attach_proof(profile, state.identity);
    return queue_envelope(db, accounts, profile);
}

sqlite::Result<void> introduce(MessengerState& state, sqlite::Connection& db,
                               const std::vector<AccountId>& accounts) {
    if (!TRY(Store::get_meta(db, "photoId")) ||
        TRY(db.one<std::int64_t>("SELECT count(*) FROM outbox WHERE msgId IS NULL")) >= most_waiting)
        return {};
    const std::set<AccountId> newcomers(accounts.begin(), accounts.end());
    auto listeners = TRY(audience(state, db));
    std::erase_if(listeners, [&](const AccountId& account) { return !newcomers.contains(account); });
    return listeners.empty() ? sqlite::Result<void>() : queue(state, db, listeners);
}

void introduce_later(MessengerState& state, std::vector<AccountId> accounts) {
    if (!accounts.empty())
        state.spawn(wait_and_introduce(state.shared_from_this(), std::move(accounts)));
}

bool Questions::may_ask(const AccountId& account, const std::string& subject) {
    const auto now = std::chrono::steady_clock::now();
    std::lock_guard lock(m_lock);
    const auto last = m_asked.find(account);
    if (last != m_asked.end() && last->second.subject == subject && now - last->second.time < 10min)
        return false;
    m_asked[account] = {subject, now};
    return true;
}

bool Questions::may_answer(const AccountId& account) {
    const auto now = std::chrono::steady_clock::now();
    std::lock_guard lock(m_lock);
    const auto last = m_answered.find(account);
    if (last != m_answered.end() && now - last->second < 1min)
        return false;
    m_answered[account] = now;
    return true;
}

} // namespace velmo::profile
