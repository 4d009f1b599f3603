#pragma once
#include "server/media/outlet.h"
#include "server/media/published_track.h"

#include <deque>

namespace velmo::forwarding {

/// Carries one track to one member, as if it came from here: what the member gets is a single stream without
/// gaps, whichever size of the video it is at the moment.
class Relay {
public:
    Relay(PublishedTrack& track, Outlet& outlet);
    ~Relay();
    Relay(const Relay&) = delete;
    Relay& operator=(const Relay&) = delete;

    PublishedTrack& track() { return m_track; }
    std::uint32_t ssrc() const { return m_ssrc; }

    /// The member knows about it: packets may go out.
    void start() { m_started = true; }
    /// Which of the track's streams it is to carry; none: nothing. A video changes over at the next key
    /// frame, but doesn't wait for it when the line is overfull.
    void aim_at(std::optional<std::size_t> stream, bool at_once = false);
    std::optional<std::size_t> aim() const { return m_aim; }
    Time last_lowered{}; ///< when it last had to change to a smaller size
    /// The stream whose key frame it waits for.
    std::optional<std::size_t> awaited_key_frame() const;
    void ask_for_key_frame() { m_needs_key_frame = true; }

    void pass(std::size_t stream, const RtpPacket& packet, const Vp8Header& header, Time now);
    void pass(std::size_t stream, const SenderReport& report);
    void repeat(const RepeatRequest& request);
    /// Sends a packet that says nothing and only fills the line. That is possible between two pictures. Gives
    /// its size.
    std::size_t pad();

private:
    /// What turns a stream's numbers into ours, from one change-over to the next.
    struct Run {
        std::size_t stream = 0;
        std::uint16_t first = 0;   ///< of our sequence numbers
        std::uint16_t padding = 0; ///< numbers before it that only filled the line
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
    std::deque<Run> m_runs; ///< the last one is the present one
    bool m_stopped = true;  ///< the present run doesn't go on

    // The latest that went out.
    std::uint16_t m_sequence = 0;
    bool m_picture_is_whole = false;
    std::uint32_t m_timestamp = 0;
    Time m_sent_at;
    std::uint16_t m_picture = 0;
    std::uint8_t m_base = 0;
};

} // namespace velmo::forwarding
