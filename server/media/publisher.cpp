/*
 * Receives what one participant sends and hands it to the relays that forward it. A track is
 * announced with add(), starts when an offer given to apply() contains it, and ends when a later
 * offer no longer sends it. Incoming packets are assigned to a track and one of its streams
 * through m_sources, which start() and source_of() fill; the stream records them before the relays
 * get them. tick() sends the feedback that this state calls for: arrivals, repeat and key frame
 * requests, and reports. new_wishes() works out which sizes are worth sending, from what the
 * relays aim at.
 */
#include "server/media/publisher.h"

#include "server/media/contains.h"
#include "server/media/random_text.h"
#include "server/media/relay.h"

#include <algorithm>

namespace velmo::forwarding {

namespace {

constexpr std::size_t most_tracks =
    8; ///< microphone, camera, screen and its sound, and some that are about to end
constexpr std::size_t longest_name = 256;
constexpr std::size_t most_layers = 3;
constexpr std::size_t sounds_kept = 64;
constexpr std::size_t pictures_kept = 256; ///< packets: more than a second's worth

constexpr auto arrivals_every = 50ms;
constexpr auto key_frames_every = 300ms;
constexpr auto reports_every = 1s;
/// How long a size that nobody is watching continues, in case somebody wants it back.
constexpr auto unwatched_patience = 5s;

/// Clients identify a size by its quality, and the quality by the name in their description, whatever its
/// width.
media::Quality quality_of(std::string_view rid) {
    // Everything but q and h is High, including the empty name of a track with a single size.
    return rid == "q" ? media::Quality::Low : rid == "h" ? media::Quality::Medium : media::Quality::High;
}

media::SubscribedQualities wishes_for(const PublishedTrack& track) {
    media::SubscribedQualities wishes{.track = track.info.sid};
    for (const auto& stream : track.streams)
        wishes.qualities.push_back({quality_of(stream.rid()), stream.is_wanted()});
    wishes.codecs.push_back({"vp8", wishes.qualities});
    return wishes;
}

media::Track describe(const media::AddTrack& request) {
    const bool is_sound = request.type == media::TrackType::Audio;
    media::Track track{.sid = "TR_" + random_text<12>(),
                       .type = request.type,
                       .name = request.name,
                       .muted = request.muted,
                       .width = request.width,
                       .height = request.height,
                       .simulcast = request.layers.size() > 1,
                       .disable_dtx = request.disable_dtx,
                       .source = request.source,
                       .layers = request.layers,
                       .mime = is_sound ? "audio/opus" : "video/VP8",
                       .stereo = request.stereo,
                       .disable_red = true,
                       .encryption = request.encryption,
                       .stream = request.stream};
    if (!is_sound)
        track.codecs.push_back({.mime = track.mime, .cid = request.cid, .layers = request.layers});
    return track;
}

} // namespace

// The callbacks capture this, so the object must stay at its address as long as the transport can
// call them.
Publisher::Publisher(UdpPort& port, const Certificate& certificate, std::string owner,
                     std::function<void(std::string_view, std::string_view)> data)
    : m_certificate(certificate), m_port(port), m_owner(std::move(owner)),
      m_transport(port, certificate,
                  {.connected = [] {},
                   .media = [this](ByteView packet, Time arrived) { receive(packet, arrived); },
                   .control = [this](ByteView packet) { receive_control(packet); },
                   .data = std::move(data)}) {}

// Matches either the participant's own name or the id given by describe(). The pointer is valid
// until the track is destroyed.
PublishedTrack* Publisher::find(std::string_view name) const {
    const auto is_it = [&](const auto& track) { return track->cid == name || track->info.sid == name; };
    const auto track = std::ranges::find_if(m_tracks, is_it);
    return track == m_tracks.end() ? nullptr : track->get();
}

// Old key frames are forgotten, so that recent_key_frame() no longer offers them, and new ones are
// requested at once. Noting the time keeps ask_for_key_frames() from repeating the request within
// 300 ms. Streams without a width have had no key frame yet and are not asked.
void Publisher::begin_anew(PublishedTrack& track, Time now) {
    for (auto& stream : track.streams) {
        stream.forget_key_frame();
        if (!track.is_video() || !stream.width())
            continue;
        stream.last_key_frame_request = now;
        m_transport.send_control(KeyFrameRequest{stream.ssrc()}.write());
    }
}

std::optional<media::TrackPublished> Publisher::add(const media::AddTrack& request) {
    if (request.type == media::TrackType::Data || request.cid.empty() || request.cid.size() > longest_name ||
        request.name.size() > longest_name || request.stream.size() > longest_name ||
        request.layers.size() > most_layers)
        return std::nullopt;
    // A repeated announcement replaces the description, including the sid, but not the track with
    // its streams. The mid has to survive, because start() doesn't run again for a running track
    // and source_of() matches packets by it.
    if (auto* known = request.again ? find(request.cid) : nullptr) {
        if (known->info.type != request.type)
            return std::nullopt;
        const auto mid = std::exchange(known->info, describe(request)).mid;
        known->info.mid = mid;
        return media::TrackPublished{request.cid, known->info};
    }
    // If several were announced in a row, a participant may send only the last one.
    const auto unused = std::ranges::find(m_tracks, false, &PublishedTrack::is_running);
    // At the limit of 8, the oldest track that isn't running gives way; if all are running, the
    // new one is refused.
    if (m_tracks.size() == most_tracks && unused != m_tracks.end())
        m_tracks.erase(unused);
    if (m_tracks.size() == most_tracks)
        return std::nullopt;
    // Tracks are allocated separately, so that the pointers in m_sources and Changes stay valid
    // when m_tracks grows.
    auto& track =
        *m_tracks.emplace_back(std::make_unique<PublishedTrack>(describe(request), m_owner, request.cid));
    return media::TrackPublished{request.cid, track.info};
}

// Brings the tracks in line with the offer: sections are matched to announced tracks by cid, those
// not running yet are started, and running ones that are absent end. An unreadable offer changes
// nothing and yields no answer.
std::optional<Publisher::Changes> Publisher::apply(const media::Offer& offer, const std::string& address) {
    const auto description = MemberDescription::read(offer.sdp);
    if (!description)
        return std::nullopt;
    // The first offer only records the name. A different one later calls rename(), before name()
    // is read for the answer.
    if (!m_member_name.empty() && m_member_name != description->name)
        m_transport.rename();
    m_member_name = description->name;
    m_transport.expect(description->fingerprint);

    Changes changes;
    std::vector<SoundWishes> wishes(description->sections.size());
    std::vector<const PublishedTrack*> present;
    for (std::size_t i = 0; i < wishes.size(); ++i) {
        const auto& section = description->sections[i];
        const auto track =
            std::ranges::find(m_tracks, section.track, [](const auto& known) { return known->cid; });
        if (!section.sends || track == m_tracks.end())
            continue;
        present.push_back(track->get());
        const auto& info = (*track)->info;
        wishes[i] = {.stereo = info.stereo, .quiet_pauses = !info.disable_dtx};
        if (!(*track)->is_running && start(**track, section))
            changes.started.push_back(track->get());
    }
    // Only running tracks can end here. One that was announced but isn't in this offer may come
    // with the next.
    const auto has_ended = [&](const auto& track) {
        return track->is_running && !contains(present, track.get());
    };
    for (auto& track : m_tracks)
        if (has_ended(track)) {
            // The sources refer to the track by a plain pointer, so they go first, while track
            // still holds it: after the move it is null, and the null entries are removed below.
            // The caller becomes the owner.
            std::erase_if(m_sources, [&](const auto& source) { return source.second.track == track.get(); });
            changes.ended.push_back(std::move(track));
        }
    std::erase(m_tracks, nullptr);

    const auto& name = m_transport.name();
    const ServerEnd end{name.name, name.password, m_certificate.fingerprint(), address, m_port.port()};
    changes.answer.type = "answer";
    changes.answer.sdp = write_answer(end, ++m_version, *description, wishes);
    changes.answer.id = offer.id;
    return changes;
}

/// Returns false if its packets would be of an unexpected type.
bool Publisher::start(PublishedTrack& track, const Section& section) {
    if (!section.codec || track.is_video() != (section.medium == Medium::Video))
        return false;
    // They are the same in all sections, but not every section lists all of them.
    for (const auto number : {&ExtensionNumbers::mid, &ExtensionNumbers::rid, &ExtensionNumbers::level,
                              &ExtensionNumbers::transport})
        if (const int given = section.extensions.*number)
            m_extensions.*number = given;
    track.is_running = true;
    track.info.mid = section.mid;
    const auto kept = track.is_video() ? pictures_kept : sounds_kept;
    // Without rids there is one stream with an empty name, which source_of() matches to packets
    // that carry no rid. If the offer names the SSRC, packets are recognized even without a mid.
    if (section.rids.empty()) {
        track.streams.emplace_back("", kept);
        if (section.ssrc) {
            track.streams[0].set_ssrc(*section.ssrc);
            m_sources.insert_or_assign(*section.ssrc, Source{&track, 0});
        }
    }
    // The SSRCs of these are unknown until source_of() sees their first packets.
    for (const auto& rid : section.rids)
        track.streams.emplace_back(rid, kept);
    return true;
}

/// Only the first packets of a source say where they belong.
Publisher::Source* Publisher::source_of(const RtpPacket& packet) {
    if (const auto known = m_sources.find(packet.ssrc); known != m_sources.end())
        return &known->second;
    for (auto& track : m_tracks) {
        if (packet.mid.empty() || !track->is_running || track->info.mid != packet.mid)
            continue;
        for (std::size_t i = 0; i < track->streams.size(); ++i)
            if (auto& stream = track->streams[i]; stream.rid() == packet.rid) {
                // If the sender changed its SSRC, the old entry goes, so that it no longer leads
                // to this stream.
                m_sources.erase(stream.ssrc());
                stream.set_ssrc(packet.ssrc);
                return &m_sources.insert_or_assign(packet.ssrc, Source{track.get(), i}).first->second;
            }
    }
    return nullptr;
}

void Publisher::receive(ByteView bytes, Time arrived) {
    const auto packet = RtpPacket::read(bytes, m_extensions);
    if (!packet)
        return;
    // This comes before the search for the source, so that packets of unknown sources are reported
    // as arrived too.
    if (packet->transport)
        m_arrivals.add(*packet->transport, arrived);
    const auto* source = source_of(*packet);
    if (!source)
        return;
    auto& track = *source->track;
    const auto header = track.is_video() ? Vp8Header::read(packet->payload) : Vp8Header();
    track.streams[source->stream].add(*packet, header, arrived);
    // Levels are decibels below the maximum, so the loudest is the smallest: 30 and 45 give 30. A
    // packet without a level counts as 127, the quietest.
    track.loudest = std::min(track.loudest, packet->level.value_or(127));
    for (auto* relay : track.relays)
        relay->pass(source->stream, *packet, header, arrived);
}

void Publisher::receive_control(ByteView packet) {
    const auto now = Clock::now();
    for (const auto& message : read_control(packet)) {
        const auto* report = std::get_if<SenderReport>(&message);
        const auto source = report ? m_sources.find(report->ssrc) : m_sources.end();
        if (source == m_sources.end())
            continue;
        auto& [track, stream] = source->second;
        track->streams[stream].on(*report, now);
        for (auto* relay : track->relays)
            relay->pass(stream, *report);
    }
}

std::vector<media::SubscribedQualities> Publisher::new_wishes(Time now) {
    std::vector<media::SubscribedQualities> news;
    for (auto& track : m_tracks) {
        auto& streams = track->streams;
        if (streams.size() < 2)
            continue;
        // Streams that are new here count as watched just now, which gives them the full 5
        // seconds.
        track->last_watched.resize(streams.size(), now);
        // The smallest size is always sent, for the next person who joins.
        const auto smallest = std::ranges::min_element(streams, {}, &Stream::width);
        bool changed = false;
        for (std::size_t i = 0; i < streams.size(); ++i) {
            const auto watches = [&](const Relay* relay) { return relay->aim() == i; };
            auto& last_watched = track->last_watched[i];
            // These cases restart the patience: the smallest size, one whose width is still
            // unknown, any size while the track is hidden, and one that a relay aims at.
            if (&streams[i] == &*smallest || !streams[i].width() || !track->is_shown() ||
                std::ranges::any_of(track->relays, watches))
                last_watched = now;
            // A size last watched at 10 s is wanted until just before 15 s, and again from the
            // first call after a relay returns to it.
            const bool wanted = now - last_watched < unwatched_patience;
            changed |= wanted != streams[i].is_wanted();
            streams[i].want(wanted, now);
        }
        if (changed)
            news.push_back(wishes_for(*track));
    }
    return news;
}

void Publisher::tick(Time now) {
    m_transport.tick();
    // The arrival report borrows the SSRC of the first source, so there must be one.
    if (m_sources.empty())
        return;
    if (now - m_last_arrivals >= arrivals_every) {
        m_last_arrivals = now;
        if (const auto report = m_arrivals.report(m_sources.begin()->first))
            m_transport.send_control(*report);
    }
    for (auto& track : m_tracks)
        for (auto& stream : track->streams)
            if (const auto request = stream.missing(now); !request.sequences.empty())
                m_transport.send_control(request.write());
    for (auto& track : m_tracks)
        ask_for_key_frames(*track, now);
    if (now - m_last_reports >= reports_every) {
        m_last_reports = now;
        report(now);
    }
}

void Publisher::ask_for_key_frames(PublishedTrack& track, Time now) {
    for (std::size_t i = 0; i < track.streams.size(); ++i) {
        auto& stream = track.streams[i];
        const auto awaits = [&](const Relay* relay) { return relay->awaited_key_frame() == i; };
        // A request goes out only if the last one is at least 300 ms old, packets are arriving and
        // a relay waits for this very size. Later ticks repeat it for as long as that is so.
        if (now - stream.last_key_frame_request < key_frames_every || !stream.flows(now) ||
            std::ranges::none_of(track.relays, awaits))
            continue;
        stream.last_key_frame_request = now;
        m_transport.send_control(KeyFrameRequest{stream.ssrc()}.write());
    }
}

void Publisher::report(Time now) {
    for (auto& track : m_tracks)
        for (auto& stream : track->streams) {
            // measure() doesn't divide by the elapsed time, so the rate is only right because
            // tick() gets here about once a second.
            stream.measure();
            if (const auto report = stream.report(now))
                m_transport.send_control(report->write());
        }
}

} // namespace velmo::forwarding
