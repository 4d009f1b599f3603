#include "server/presence.h"

namespace velmo::server {

namespace {

void report(Connection& watcher, const AccountId& account, bool online) {
    watcher.send({{"t", "presence"}, {"account", account}, {"online", online}});
}

} // namespace

void Presence::watch(Connection& watcher, const std::unordered_set<AccountId>& accounts) {
    auto before = std::exchange(m_watched[&watcher], accounts);
    for (const auto& account : before)
        if (!accounts.contains(account))
            unwatch(watcher, account);
    for (const auto& account : accounts) {
        if (before.contains(account))
            continue;
        m_watchers[account].insert(&watcher);
        if (m_online.contains(account))
            report(watcher, account, true);
    }
}

void Presence::forget(Connection& watcher) {
    auto watched = m_watched.extract(&watcher);
    if (!watched)
        return;
    for (const auto& account : watched.mapped())
        unwatch(watcher, account);
}

void Presence::unwatch(Connection& watcher, const AccountId& account) {
    auto watchers = m_watchers.find(account);
    watchers->second.erase(&watcher);
    if (watchers->second.empty())
        m_watchers.erase(watchers);
}

void Presence::show(const AccountId& account, bool online) {
    bool news = online ? m_online.insert(account).second : m_online.erase(account) > 0;
    auto watchers = m_watchers.find(account);
    if (!news || watchers == m_watchers.end())
        return;
    for (auto* watcher : watchers->second)
        report(*watcher, account, online);
}

} // namespace velmo::server
