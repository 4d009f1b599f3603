/*
 * Simulates a bad network: a packet is swallowed by a block, dropped at random, or timed through a
 * slow line and held in a queue ordered by due time, from which next() hands it out once its
 * moment has come.
 */
#include "server/media/network_faults.h"

#include <algorithm>

namespace velmo::forwarding {

namespace {

constexpr auto longest_queue = 300ms;

} // namespace

std::optional<Time> ThinLine::pass(Way way, std::size_t size, Time now) {
    auto& free_at = m_free_at[static_cast<std::size_t>(way)];
    if (free_at - now > longest_queue)
        return std::nullopt;
    const auto bits = static_cast<std::int64_t>(size) * 8;
    // Sending starts once the line is idle: 1250 bytes at 1,000,000 bits per second add 10 ms to
    // the later of now and free_at.
    free_at = std::max(free_at, now) + std::chrono::microseconds(bits * 1'000'000 / m_bits_per_second);
    return free_at;
}

bool NetworkFaults::intercept(Way way, ThinLine* line, const Route& route, ByteView packet, Time now) {
    if (m_blocked.contains(route.member))
        return true;
    if (m_lost_percent && static_cast<int>(m_random() % 100) < m_lost_percent)
        return true;
    if (!line)
        return false;
    if (const auto due = line->pass(way, packet.size(), now))
        m_late.emplace(*due, Late{way, route, Bytes(packet.begin(), packet.end())});
    return true;
}

std::optional<NetworkFaults::Late> NetworkFaults::next(Time now) {
    if (m_late.empty() || m_late.begin()->first > now)
        return std::nullopt;
    return std::move(m_late.extract(m_late.begin()).mapped());
}

} // namespace velmo::forwarding
