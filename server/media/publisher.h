#pragma once
#include "core/media_messages.h"
#include "server/media/arrivals.h"
#include "server/media/description.h"
#include "server/media/published_track.h"
#include "server/media/transport.h"

#include <memory>
#include <unordered_map>

namespace velmo::forwarding {

/// The connection on which a participant sends, with its tracks.
class Publisher {
public:
    /// `owner` is the id of the participant's stay, `data` receives its messages.
    Publisher(UdpPort& port, const Certificate& certificate, std::string owner,
              std::function<void(std::string_view label, std::string_view message)> data);

    /// The participant announces a track. Returns nothing if they have too many already.
    std::optional<media::TrackPublished> add(const media::AddTrack& request);
    /// Finds a track by the participant's own name for it, or by its id. Null if there is none.
    PublishedTrack* find(std::string_view name) const;
    /// Something else comes from now on.
    void begin_anew(PublishedTrack& track, Time now);

    /// The changes caused by an offer.
    struct Changes {
        media::Answer answer;
        std::vector<PublishedTrack*> started{};
        std::vector<std::unique_ptr<PublishedTrack>> ended{};
    };
    /// `address` is the one under which the participant has reached us. Returns nothing if the offer is
    /// invalid.
    std::optional<Changes> apply(const media::Offer& offer, const std::string& address);

    const std::vector<std::unique_ptr<PublishedTrack>>& tracks() const { return m_tracks; }
    void set_thin_line(std::shared_ptr<ThinLine> line) { m_transport.thin_line = std::move(line); }
    void block_ways() { m_port.block_ways_of(m_transport); }
    Time last_heard() const { return m_transport.last_heard(); }

    /// Tells the participant which sizes of a video are being watched, if that has changed.
    std::vector<media::SubscribedQualities> new_wishes(Time now);

    /// Call this every few milliseconds.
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
    std::string m_member_name; ///< the ICE name of the connection's other end
    int m_version = 0;
    Time m_last_arrivals, m_last_reports;
    Transport m_transport;
};

} // namespace velmo::forwarding
