#pragma once
#include "core/media_messages.h"
#include "server/media/relay.h"

namespace velmo::forwarding {

/// Which size of a video somebody gets, while it is being decided.
class SizeChoice {
public:
    SizeChoice(Relay& relay, const media::TrackSettings& settings, Time now);

    bool has_any() const { return !m_sizes.empty(); }
    bool is_chosen() const { return m_chosen.has_value(); }
    /// What the smallest size takes.
    double smallest() const { return m_sizes[0].rate; }
    /// Both give the bits per second that it uses up, of those that are LEFT. A video whose smallest size
    /// doesn't fit stands still.
    double take_smallest(double left);
    std::optional<double> take_larger(double left, Time now);
    void apply(Time now);

private:
    struct Size {
        std::size_t stream;
        int width;
        double rate;
    };
    Relay& m_relay;
    std::vector<Size> m_sizes; ///< from small to large, as far as they are wanted
    std::optional<std::size_t> m_chosen;
    std::optional<std::size_t> m_present;
};

} // namespace velmo::forwarding
