#pragma once
#include "server/media/rtcp.h"
#include "server/media/rtp.h"
#include "server/media/time.h"

#include <map>
#include <optional>
#include <string>
#include <vector>

namespace velmo::forwarding {

/// The packets of one sound, or of one size of a video, as received from a participant.
class Stream {
public:
    /// `kept` is the number of packets that are kept in case somebody misses one.
    Stream(std::string rid, std::size_t kept) : m_rid(std::move(rid)), m_kept(kept) {}

    const std::string& rid() const { return m_rid; }
    std::uint32_t ssrc() const { return m_ssrc; }
    void set_ssrc(std::uint32_t ssrc) { m_ssrc = ssrc; }

    /// The width of the pictures according to the last key frame; 0 before the first one, and for sound.
    int width() const { return m_width; }
    /// Bits per second, averaged over the last one or two seconds.
    std::int64_t rate() const { return m_rate; }
    /// Whether anybody wants it; otherwise it doesn't have to be sent.
    bool is_wanted() const { return m_is_wanted; }
    void want(bool wanted, Time now) {
        if (wanted && !m_is_wanted)
            m_wanted_since = now;
        m_is_wanted = wanted;
    }
    /// Whether it is arriving, or would be if anybody wanted it.
    bool is_available(Time now) const {
        return flows(now) || (m_width > 0 && (!m_is_wanted || now - m_wanted_since < 3s));
    }
    /// Whether packets are still arriving.
    bool flows(Time now) const { return m_packets > 0 && now - m_last_packet < 1s; }

    void add(const RtpPacket& packet, const Vp8Header& header, Time now);

    struct Kept {
        std::uint16_t sequence = 0;
        bool marker = false;
        std::uint32_t timestamp = 0;
        Bytes payload{};
    };
    /// Returns nothing if the packet never arrived or is too old.
    const Kept* kept(std::uint16_t sequence) const;

    /// The numbers of missing packets to request again. Each is only requested for a limited time.
    RepeatRequest missing(Time now);

    /// The number of the packet with which the last whole picture began, if that is recent and nothing since
    /// then has been forgotten.
    std::optional<std::uint16_t> recent_key_frame(Time now) const;
    /// The next pictures belong to something else.
    void forget_key_frame() { m_key_frame_at = {}; }
    std::uint16_t newest() const { return static_cast<std::uint16_t>(m_highest); }

    Time last_key_frame_request{};

    void on(const SenderReport& report, Time now);
    std::optional<ReceiverReport> report(Time now) const;
    /// Call this once a second.
    void measure();

private:
    void add_gap(std::uint16_t from, std::uint16_t count, Time now);

    struct Missing {
        int asked = 0;
        Time last_asked;
    };

    std::string m_rid;
    std::uint32_t m_ssrc = 0;
    int m_width = 0;
    std::uint16_t m_key_frame = 0;
    Time m_key_frame_at;
    std::vector<Kept> m_kept; ///< a ring buffer, by sequence number

    std::uint32_t m_first = 0; ///< extended sequence numbers
    std::uint32_t m_highest = 0;
    std::uint32_t m_packets = 0;
    Time m_last_packet;
    std::map<std::uint16_t, Missing> m_missing;

    std::int64_t m_bytes = 0; ///< since the last measure()
    std::int64_t m_rate = 0;
    bool m_is_wanted = true;
    Time m_wanted_since;
    std::uint32_t m_sender_report = 0;
    Time m_sender_report_at;
};

} // namespace velmo::forwarding
