#pragma once
#include "core/media_messages.h"
#include "server/media/arrivals.h"
#include "server/media/description.h"
#include "server/media/published_track.h"
#include "server/media/transport.h"

#include <memory>
#include <unordered_map>

namespace velmo::forwarding {

/// The connection on which a member sends, with its tracks.
class Publisher {
public:
    /// OWNER: the id of the member's stay. DATA: what hears its messages.
    Publisher(UdpPort& port, const Certificate& certificate, std::string owner,
              std::function<void(std::string_view label, std::string_view message)> data);

    /// A track is announced. None when the member has too many already.
    std::optional<media::TrackPublished> add(const media::AddTrack& request);
    void mute(const media::Mute& request);

    /// What an offer changes.
    struct Changes {
        media::Answer answer;
        std::vector<PublishedTrack*> started{};
        std::vector<std::unique_ptr<PublishedTrack>> ended{};
    };
    /// ADDRESS: at which the member has reached us. None when the offer makes no sense.
    std::optional<Changes> take(const media::Offer& offer, const std::string& address);

    const std::vector<std::unique_ptr<PublishedTrack>>& tracks() const { return m_tracks; }
    void set_thin_line(std::shared_ptr<ThinLine> line) { m_transport.thin_line = std::move(line); }
    void block_ways() { m_port.block_ways_of(m_transport); }
    Time last_heard() const { return m_transport.last_heard(); }

    /// Tells the member which sizes of a video anybody watches, when that has changed.
    std::vector<media::SubscribedQualities> new_wishes(Time now);

    /// To be called every few milliseconds.
    void tick(Time now);

private:
    struct Source {
        PublishedTrack* track;
        std::size_t stream;
    };
    void receive(ByteView bytes, Time arrived);
    void receive_control(ByteView packet);
    Source* source_of(const RtpPacket& packet);
    bool start(PublishedTrack& track, const Section& section);
    void ask_for_key_frames(PublishedTrack& track, Time now);
    void report(Time now);

    const Certificate& m_certificate;
    UdpPort& m_port;
    std::string m_owner;
    std::vector<std::unique_ptr<PublishedTrack>> m_tracks;
    std::unordered_map<std::uint32_t, Source> m_sources; ///< by SSRC
    ExtensionNumbers m_extensions;
    Arrivals m_arrivals;
    std::string m_member_name; ///< that of the connection's other end
    int m_version = 0;
    Time m_last_arrivals, m_last_key_frames, m_last_reports;
    Transport m_transport;
};

} // namespace velmo::forwarding
