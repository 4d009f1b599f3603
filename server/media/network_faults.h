#pragma once
#include "server/media/packet_socket.h"
#include "server/media/time.h"

#include <map>
#include <optional>
#include <random>
#include <set>

/// What tests can do to the network between the server and the participants.
namespace velmo::forwarding {

enum class Way { In, Out };

/// A participant's line with a limited rate in each direction. Excess packets wait, and are lost if that
/// would take too long.
class ThinLine {
public:
    explicit ThinLine(std::int64_t bits_per_second) : m_bits_per_second(bits_per_second) {}
    /// When a packet gets through; nothing if it is lost.
    std::optional<Time> pass(Way way, std::size_t size, Time now);

private:
    std::int64_t m_bits_per_second;
    std::array<Time, 2> m_free_at{};
};

/// The packets that are delayed by slow lines, and the share of all packets that gets lost.
class NetworkFaults {
public:
    void lose(int percent) { m_lost_percent = percent; }
    /// Loses everything from and to this address.
    void block(const udp::endpoint& member) { m_blocked.insert(member); }

    struct Late {
        Way way;
        Route route;
        Bytes packet;
    };
    /// Returns true if it has taken over the packet, which is then lost or delivered later.
    bool intercept(Way way, ThinLine* line, const Route& route, ByteView packet, Time now);
    /// The next packet that is due.
    std::optional<Late> next(Time now);

private:
    int m_lost_percent = 0;
    std::set<udp::endpoint> m_blocked;
    std::mt19937 m_random{7}; // NOLINT: the same losses in every run
    std::multimap<Time, Late> m_late;
};

} // namespace velmo::forwarding
