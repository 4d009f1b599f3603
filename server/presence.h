#pragma once
#include "core/identity.h"
#include "server/client_connection.h"

#include <chrono>
#include <cstddef>
#include <deque>
#include <unordered_map>
#include <unordered_set>

namespace velmo::server {

/// Who is online, and who hears of it: people who watch each other. To everybody else they always look
/// offline, even in the server's answers to what is sent to them. Otherwise a stranger who knows somebody's
/// id could keep a diary of when they are there. People whom somebody watches still see by these answers that
/// they are there while they are invisible.
class Presence {
public:
    using Accounts = std::unordered_set<AccountId>;

    /// Somebody has signed in. If they had before, others notice nothing. Until they say whom they watch, the
    /// list from a moment ago counts.
    void enter(Connection& connection, const AccountId& account);
    void leave(const AccountId& account);

    /// Replaces the accounts that somebody watches. Who is online among them is reported once, and those who
    /// were waiting for it hear of the watcher.
    void watch(const AccountId& watcher, Accounts accounts);
    /// Whether somebody is connected and watches that account, which may know that they are there.
    bool watches(const AccountId& watcher, const AccountId& account) const;

    /// Tells those who may know, when that is news.
    void show(const AccountId& account, bool online);

private:
    struct Watcher {
        Connection* connection = nullptr;
        Accounts watched{};
        bool is_new = true; ///< and hasn't said whom they watch: the list is that of the connection before
    };
    /// The list of somebody whose connection has ended, perhaps only for a moment.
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
