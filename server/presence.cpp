#include "server/presence.h"

#include <algorithm>
#include <utility>

namespace velmo::server {

namespace {

constexpr std::chrono::minutes remembered_for{2};
constexpr std::size_t most_lists = 1000;
constexpr std::size_t most_accounts = 100'000; ///< in all remembered lists together

} // namespace

void Presence::enter(Connection& connection, const AccountId& account) {
    auto& person = m_people[account];
    person.connection = &connection;
    person.is_new = true;
    for (const auto& watched : recall(account)) {
        person.watched.insert(watched);
        m_watchers[watched].insert(account);
    }
}

void Presence::leave(const AccountId& account) {
    show(account, false);
    if (auto person = m_people.extract(account)) {
        for (const auto& watched : person.mapped().watched)
            unwatch(account, watched);
        remember(account, std::move(person.mapped().watched));
    }
}

void Presence::watch(const AccountId& watcher, Accounts accounts) {
    auto& self = m_people.at(watcher);
    const bool is_new = std::exchange(self.is_new, false);
    const auto before = std::exchange(self.watched, std::move(accounts));
    const bool is_online = m_online.contains(watcher);
    for (const auto& account : before)
        if (!self.watched.contains(account)) {
            unwatch(watcher, account);
            if (is_online && watches(account, watcher))
                report(account, watcher, false);
        }
    for (const auto& account : self.watched) {
        const bool was_watched = before.contains(account);
        if (!was_watched)
            m_watchers[account].insert(watcher);
        if (!watches(account, watcher))
            continue;
        if ((!was_watched || is_new) && m_online.contains(account))
            report(watcher, account, true);
        if (!was_watched && is_online)
            report(account, watcher, true);
    }
}

void Presence::show(const AccountId& account, bool online) {
    const bool news = online ? m_online.insert(account).second : m_online.erase(account) > 0;
    const auto watchers = m_watchers.find(account);
    if (!news || watchers == m_watchers.end())
        return;
    for (const auto& watcher : watchers->second)
        if (watches(account, watcher))
            report(watcher, account, online);
}

void Presence::report(const AccountId& watcher, const AccountId& account, bool online) const {
    const auto& person = m_people.at(watcher);
    if (!person.is_new)
        person.connection->send({{"t", "presence"}, {"account", account}, {"online", online}});
}

bool Presence::watches(const AccountId& watcher, const AccountId& account) const {
    const auto person = m_people.find(watcher);
    return person != m_people.end() && person->second.watched.contains(account);
}

void Presence::unwatch(const AccountId& watcher, const AccountId& account) {
    const auto watchers = m_watchers.find(account);
    watchers->second.erase(watcher);
    if (watchers->second.empty())
        m_watchers.erase(watchers);
}

void Presence::remember(const AccountId& watcher, Accounts watched) {
    m_remembered_size += watched.size();
    m_remembered.push_back({watcher, std::move(watched), std::chrono::steady_clock::now()});
    forget_old();
}

Presence::Accounts Presence::recall(const AccountId& watcher) {
    forget_old();
    const auto found = std::ranges::find(m_remembered, watcher, &Remembered::watcher);
    if (found == m_remembered.end())
        return {};
    auto watched = std::move(found->watched);
    m_remembered_size -= watched.size();
    m_remembered.erase(found);
    return watched;
}

void Presence::forget_old() {
    const auto oldest = std::chrono::steady_clock::now() - remembered_for;
    while (!m_remembered.empty() && (m_remembered.front().since < oldest ||
                                     m_remembered.size() > most_lists || m_remembered_size > most_accounts)) {
        m_remembered_size -= m_remembered.front().watched.size();
        m_remembered.pop_front();
    }
}

} // namespace velmo::server
