#pragma once
#include "server/media/outlet.h"
#include "server/media/rtcp.h"
#include "server/media/transport.h"

#include <memory>

namespace velmo::forwarding {

/// The way to one member. It numbers what goes out, and finds out from the member's reports how much the line
/// takes.
class Line final : public Outlet {
public:
    explicit Line(Transport& transport);
    ~Line() override;

    void send(std::span<std::uint8_t> packet) override;
    void send_control(ByteView packet) override { m_transport.send_control(packet); }

    void take(const ArrivalReport& report, Time now);
    void tick(Time now);

    /// Now and then the line is tried out: for some milliseconds more goes out than there is to say. So many
    /// bytes are to be sent by now to that end; none: there is no trial.
    std::optional<std::size_t> padding_due(Time now);
    /// Orders a trial of whether it takes so many bits in a second.
    void try_out(std::int64_t rate, Time now);

    /// Bits that it takes in a second.
    std::int64_t rate(Time now) const;

private:
    class Estimate;
    Transport& m_transport;
    std::uint16_t m_number = 0;
    std::unique_ptr<Estimate> m_estimate;
};

} // namespace velmo::forwarding
