#pragma once
#include "core/identity.h"
#include "core/status.h"

#include <chrono>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string_view>
#include <vector>

namespace velmo {

/// Who is online now and which status they published, as far as the server says. Kept only in memory; can be
/// used from any thread.
class Presence {
public:
    bool is_online(std::string_view account) const;
    std::vector<AccountId> online() const;
    std::optional<PeerStatus> status_of(std::string_view account) const;

    void publish(const AccountId& account, PeerStatus status);
    /// Sets whom the server reports on from now on. Returns the others who counted as online.
    std::vector<AccountId> watch(const std::vector<AccountId>& accounts);

    /// Returns false for somebody who isn't watched: the report was already on its way when they left the
    /// user's groups and contacts.
    bool come(const AccountId& account);
    /// Returns whether the account had published a status, which is forgotten now.
    bool go(std::string_view account);
    /// The accounts that were online, and those that had published a status.
    struct Forgotten {
        std::vector<AccountId> online;
        std::vector<AccountId> with_status;
    };
    Forgotten forget();

    /// Notes that the server stores no more envelopes for this person while they are offline.
    void hold_back(const AccountId& account);
    std::vector<AccountId> held_back() const;
    /// Releases those who are online after all, and those who have been waiting for an hour, in case the
    /// server has changed its mind.
    void release_held_back();

    /// Sets whether the user is away from the computer. Returns false if that was known already.
    bool set_idle(bool idle);
    /// What "online" looks like to others: Online, or Idle while the user is away.
    StatusState automatic_state() const;
    /// Notes the user's status as others are told it. Returns the accounts to tell now; none if they already
    /// know it.
    std::vector<AccountId> announce(const std::optional<PeerStatus>& status);

private:
    mutable std::mutex m_lock;
    std::set<AccountId, std::less<>> m_watched;
    std::set<AccountId, std::less<>> m_online;
    std::map<AccountId, PeerStatus, std::less<>> m_statuses;
    std::map<AccountId, std::chrono::steady_clock::time_point> m_held_back; ///< with the time since when
    bool m_idle = false;
    std::optional<PeerStatus> m_announced;
};

} // namespace velmo
