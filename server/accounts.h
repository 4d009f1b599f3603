#pragma once
#include "core/identity.h"

#include <unordered_map>
#include <utility>

namespace velmo::server {

class AccountSession;

/// The live session of each account, of which there is at most one.
class Accounts {
public:
    AccountSession* find(const AccountId& account) const {
        auto session = m_sessions.find(account);
        return session == m_sessions.end() ? nullptr : session->second;
    }
    /// Returns the session that the new one replaces, or null.
    AccountSession* enter(const AccountId& account, AccountSession& session) {
        return std::exchange(m_sessions[account], &session);
    }
    /// Returns false if another session has replaced this one.
    bool leave(const AccountId& account, const AccountSession& session) {
        auto entry = m_sessions.find(account);
        if (entry == m_sessions.end() || entry->second != &session)
            return false;
        m_sessions.erase(entry);
        return true;
    }
    const std::unordered_map<AccountId, AccountSession*>& all() const { return m_sessions; }

private:
    std::unordered_map<AccountId, AccountSession*> m_sessions;
};

} // namespace velmo::server
