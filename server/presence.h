#pragma once
#include "core/identity.h"
#include "server/connection.h"

#include <unordered_map>
#include <unordered_set>

namespace velmo::server {

/// Who is online, and who hears of it: people who watch each other. Whoever only knows somebody's id isn't
/// told anything, but the server's answers to what they send still show whether it could be delivered at
/// once.
class Presence {
public:
    using Accounts = std::unordered_set<AccountId>;

    /// Somebody has signed in. If they had before, others notice nothing.
    void enter(Connection& connection, const AccountId& account);
    void leave(const AccountId& account);

    /// Replaces the accounts that somebody watches. Who is online among them is reported once, and those who
    /// were waiting for it hear of the watcher.
    void watch(const AccountId& watcher, Accounts accounts);

    /// Tells those who may know, when that is news.
    void show(const AccountId& account, bool online);

private:
    struct Watcher {
        Connection* connection = nullptr;
        Accounts watched{};
        bool is_new = true; ///< and hasn't said whom they watch: the list is that of the connection before
    };
    void report(const AccountId& watcher, const AccountId& account, bool online) const;
    bool watches(const AccountId& watcher, const AccountId& account) const;
    void unwatch(const AccountId& watcher, const AccountId& account);

    Accounts m_online;
    std::unordered_map<AccountId, Watcher> m_people;
    std::unordered_map<AccountId, Accounts> m_watchers; ///< of each account
};

} // namespace velmo::server
