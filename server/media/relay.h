#pragma once
#include "server/media/outlet.h"
#include "server/media/published_track.h"

#include <deque>

namespace velmo::forwarding {

/// Forwards one track to one participant as if it originated here: they receive a single stream without gaps,
/// whichever size of the video it currently is.
class Relay {
public:
    Relay(PublishedTrack& track, Outlet& outlet);
    ~Relay();
    Relay(const Relay&) = delete;
    Relay& operator=(const Relay&) = delete;

    PublishedTrack& track() { return m_track; }
    std::uint32_t ssrc() const { return m_ssrc; }

    /// The participant knows about the track, so packets may be sent.
    void start() { m_started = true; }
    /// Selects which of the track's streams to forward; nothing: none. A video switches at the next key
    /// frame, unless the line is overloaded.
    void aim_at(std::optional<std::size_t> stream, bool at_once = false);
    std::optional<std::size_t> aim() const { return m_aim; }
    Time last_lowered{}; ///< when it was last switched to a smaller size
    /// The stream whose key frame it is waiting for.
    std::optional<std::size_t> awaited_key_frame() const;
    void ask_for_key_frame() { m_needs_key_frame = true; }
    /// Begins with the last whole picture if there is a recent one, instead of waiting for the next.
    void begin(Time now);

    void pass(std::size_t stream, const RtpPacket& packet, const Vp8Header& header, Time now);
    void pass(std::size_t stream, const SenderReport& report);
    void repeat(const RepeatRequest& request);
    /// Sends an empty packet to fill the line, which is possible between two pictures. Returns its size.
    std::size_t pad();

private:
    /// Translates the numbers of a stream into ours, from one switch to the next.
    struct Run {
        std::size_t stream = 0;
        std::uint16_t first = 0;   ///< in our sequence numbers
        std::uint16_t padding = 0; ///< the number of padding packets before it
        std::uint16_t sequence_shift = 0;
        std::uint32_t time_shift = 0;
        std::uint16_t picture_shift = 0;
        std::uint8_t base_shift = 0;
        std::uint32_t packets = 0;
    };
    bool carries(std::size_t stream) const;
    void forget_beginning(Run& run);
    void pass_late(std::size_t stream, const RtpPacket& packet);
    void begin_run(std::size_t stream, const RtpPacket& packet, const Vp8Header& header, Time now);
    void send(const Run& run, const Stream::Kept& packet);
    void repeat(std::uint16_t sequence);

    PublishedTrack& m_track;
    Outlet& m_outlet;
    std::uint32_t m_ssrc;
    bool m_started = false;
    bool m_needs_key_frame = false;
    std::optional<std::size_t> m_aim;
    std::deque<Run> m_runs; ///< the last one is the current one
    bool m_stopped = true;  ///< the current run has ended

    // The last packet that was sent.
    std::uint16_t m_sequence = 0;
    bool m_picture_is_whole = false;
    std::uint32_t m_timestamp = 0;
    Time m_sent_at;
    std::uint16_t m_picture = 0;
    std::uint8_t m_base = 0;
};

} // namespace velmo::forwarding
