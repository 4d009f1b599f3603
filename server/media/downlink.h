#pragma once
#include "server/media/allowance.h"
#include "server/media/outlet.h"
#include "server/media/rtcp.h"
#include "server/media/transport.h"

#include <memory>

namespace velmo::forwarding {

/// The outgoing path to one participant. It numbers the packets, and determines from the participant's
/// reports how much the line can carry.
class Downlink final : public Outlet {
public:
    explicit Downlink(Transport& transport);
    ~Downlink() override;

    void send(std::span<std::uint8_t> packet) override;
    void send_control(ByteView packet) override { m_transport.send_control(packet); }
    /// Only a part of the line is used for lost packets. In a jam, participants ask for thousands of them,
    /// which would only make it worse.
    bool may_repeat(std::size_t size) override;

    void on(const ArrivalReport& report, Time now);
    void tick(Time now);

    /// From time to time the line is probed by sending more than necessary for a few milliseconds. Returns
    /// how many bytes should have been sent for that by now; nothing if there is no probe.
    std::optional<std::size_t> padding_due(Time now);
    /// Tries whether the line carries this many bits per second.
    void try_out(std::int64_t rate, Time now);

    /// How many bits per second the line carries, apart from packets that are sent again.
    std::int64_t rate(Time now) const;

private:
    class Estimate;
    Transport& m_transport;
    std::uint16_t m_number = 0;
    std::unique_ptr<Estimate> m_estimate;
    Allowance m_repeats; ///< in bytes
};

} // namespace velmo::forwarding
