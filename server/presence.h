#pragma once
#include "core/identity.h"
#include "server/connection.h"

#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

namespace velmo::server {

/// Who is online, and who wants to know.
class Presence {
public:
    /// Replaces the accounts that a connection watches, and reports those of them who are online. Accounts
    /// that it watched before aren't reported again.
    void watch(Connection& watcher, const std::unordered_set<AccountId>& accounts);
    void forget(Connection& watcher);

    /// Tells everyone who watches the account, when that is news.
    void show(const AccountId& account, bool online);

private:
    void unwatch(Connection& watcher, const AccountId& account);

    std::unordered_set<AccountId> m_online;
    std::unordered_map<Connection*, std::unordered_set<AccountId>> m_watched;
    std::unordered_map<AccountId, std::unordered_set<Connection*>> m_watchers;
};

} // namespace velmo::server
