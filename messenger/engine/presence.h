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

/// Who is online now and what they published, as far as the server tells. Lives in memory only; any thread
/// may ask.
class Presence {
public:
    bool is_online(std::string_view account) const;
    std::vector<AccountId> online() const;
    std::optional<PeerStatus> status_of(std::string_view account) const;

    void publish(const AccountId& account, PeerStatus status);
    /// Whom the server tells about from now on. Gives those of the others who counted as online.
    std::vector<AccountId> watch(const std::vector<AccountId>& accounts);

    /// False for somebody who isn't watched: that was on its way when they went out of the user's groups and
    /// contacts.
    bool come(const AccountId& account);
    /// Whether the account had published a status, which is gone with it.
    bool go(std::string_view account);
    /// The accounts that were online, and those that had published a status.
    struct Forgotten {
        std::vector<AccountId> online;
        std::vector<AccountId> with_status;
    };
    Forgotten forget();

    /// People for whom the server takes no more envelopes while they are offline.
    void hold_back(const AccountId& account);
    std::vector<AccountId> held_back() const;
    /// Of those who are online after all, and of those who wait since an hour: the server may have changed
    /// its mind.
    void release_held_back();

    /// Whether the user is away from the computer. False when that was known already.
    bool set_idle(bool idle);
    /// What "online" looks like to others: Online, or Idle while the user is away.
    StatusState automatic_state() const;
    /// Notes the user's own status as others are told it. Gives the accounts to tell now; none when they know
    /// it.
    std::vector<AccountId> announce(const std::optional<PeerStatus>& status);

private:
    mutable std::mutex m_lock;
    std::set<AccountId, std::less<>> m_watched;
    std::set<AccountId, std::less<>> m_online;
    std::map<AccountId, PeerStatus, std::less<>> m_statuses;
    std::map<AccountId, std::chrono::steady_clock::time_point> m_held_back; ///< since when
    bool m_idle = false;
    std::optional<PeerStatus> m_announced;
};

} // namespace velmo
