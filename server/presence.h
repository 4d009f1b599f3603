#pragma once
#include "core/identity.h"
#include "server/client_connection.h"

#include <chrono>
#include <cstddef>
#include <deque>
#include <unordered_map>
#include <unordered_set>

namespace velmo::server {

/// Who is online, and who may know it: only people who watch each other. To everybody else, an account always
/// seems to be offline, even in the server's answers to what they send. Otherwise, a stranger who knows an
/// account's id could record when its owner is online. People whom somebody watches can still find out in
/// this way while they are invisible.
class Presence {
public:
    using Accounts = std::unordered_set<AccountId>;

    /// Somebody has signed in. If they were signed in before, others don't notice anything. Until they say
    /// whom they watch, the list from their previous connection counts.
    void enter(Connection& connection, const AccountId& account);
    void leave(const AccountId& account);

    /// Replaces the accounts that somebody watches. Who is online among them is reported once, and those who
    /// were waiting for it hear of the watcher.
    void watch(const AccountId& watcher, Accounts accounts);
    /// Whether somebody is connected and watches that account, which may then know that they are online.
    bool watches(const AccountId& watcher, const AccountId& account) const;

    /// Tells those who may know, when that is news.
    void show(const AccountId& account, bool online);

private:
    struct Watcher {
        Connection* connection = nullptr;
        Accounts watched{};
        bool is_new = true; ///< and hasn't said whom they watch: the list is that of the connection before
    };
    /// The list of somebody whose connection has ended, in case they return in a moment.
    struct Remembered {
        AccountId watcher;
        Accounts watched;
        std::chrono::steady_clock::time_point since;
    };
    void report(const AccountId& watcher, const AccountId& account, bool online) const;
    void unwatch(const AccountId& watcher, const AccountId& account);
    void remember(const AccountId& watcher, Accounts watched);
    Accounts recall(const AccountId& watcher);
    void forget_old();

    Accounts m_online;
    std::unordered_map<AccountId, Watcher> m_people;
    std::unordered_map<AccountId, Accounts> m_watchers; ///< of each account
    std::deque<Remembered> m_remembered;                ///< the oldest first
    std::size_t m_remembered_size = 0;                  ///< accounts in all these lists together
};

} // namespace velmo::server
