#include "messenger/engine/presence.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace velmo {

bool Presence::is_online(std::string_view account) const {
    std::lock_guard lock(m_lock);
    return m_online.contains(account);
}

std::vector<AccountId> Presence::online() const {
    std::lock_guard lock(m_lock);
    return {m_online.begin(), m_online.end()};
}

std::optional<PeerStatus> Presence::status_of(std::string_view account) const {
    std::lock_guard lock(m_lock);
    auto found = m_statuses.find(account);
    return found == m_statuses.end() ? std::nullopt : std::optional(found->second);
}

void Presence::publish(const AccountId& account, PeerStatus status) {
    std::lock_guard lock(m_lock);
    m_statuses.insert_or_assign(account, std::move(status));
}

std::vector<AccountId> Presence::watch(const std::vector<AccountId>& accounts) {
    std::lock_guard lock(m_lock);
    m_watched = {accounts.begin(), accounts.end()};
    std::vector<AccountId> gone;
    std::ranges::set_difference(m_online, m_watched, std::back_inserter(gone));
    return gone;
}

bool Presence::come(const AccountId& account) {
    std::lock_guard lock(m_lock);
    if (!m_watched.contains(account))
        return false;
    m_online.insert(account);
    m_held_back.erase(account);
    return true;
}

bool Presence::go(std::string_view account) {
    std::lock_guard lock(m_lock);
    if (auto found = m_online.find(account); found != m_online.end())
        m_online.erase(found);
    auto status = m_statuses.find(account);
    if (status == m_statuses.end())
        return false;
    m_statuses.erase(status);
    return true;
}

Presence::Forgotten Presence::forget() {
    std::lock_guard lock(m_lock);
    Forgotten forgotten{.online = {m_online.begin(), m_online.end()}, .with_status = {}};
    for (const auto& [account, status] : m_statuses)
        forgotten.with_status.push_back(account);
    m_online.clear();
    m_statuses.clear();
    return forgotten;
}

void Presence::hold_back(const AccountId& account) {
    std::lock_guard lock(m_lock);
    m_held_back.emplace(account, std::chrono::steady_clock::now());
}

std::vector<AccountId> Presence::held_back() const {
    std::lock_guard lock(m_lock);
    std::vector<AccountId> accounts;
    accounts.reserve(m_held_back.size());
    for (const auto& [account, since] : m_held_back)
        accounts.push_back(account);
    return accounts;
}

void Presence::release_held_back() {
    std::lock_guard lock(m_lock);
    const auto hour_ago = std::chrono::steady_clock::now() - std::chrono::hours(1);
    std::erase_if(m_held_back,
                  [&](const auto& held) { return held.second < hour_ago || m_online.contains(held.first); });
}

bool Presence::set_idle(bool idle) {
    std::lock_guard lock(m_lock);
    return std::exchange(m_idle, idle) != idle;
}

StatusState Presence::automatic_state() const {
    std::lock_guard lock(m_lock);
    return m_idle ? StatusState::Idle : StatusState::Online;
}

std::vector<AccountId> Presence::announce(const std::optional<PeerStatus>& status) {
    std::lock_guard lock(m_lock);
    if (status == m_announced)
        return {};
    m_announced = status;
    if (!status)
        return {};
    return {m_online.begin(), m_online.end()};
}

} // namespace velmo
