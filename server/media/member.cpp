#include "server/media/member.h"

#include "core/ids.h"
#include "server/media/media_room.h"
#include "server/media/random_text.h"

namespace velmo::forwarding {

namespace {

constexpr auto lost_after = 15s;

} // namespace

Member::Member(Room& room, UdpPort& port, const Certificate& certificate, std::string identity,
               std::string name, Arrival arrival)
    : m_room(room), m_identity(std::move(identity)), m_name(std::move(name)),
      m_sid("PA_" + random_text<12>()), m_arrival(std::move(arrival)), m_joined_at(now_ms() / 1000),
      m_publisher(port, certificate, m_sid,
                  [this](std::string_view label, std::string_view message) {
                      m_room.pass_message(*this, label, message);
                  }),
      m_subscriber(port, certificate) {}

media::Participant Member::describe() const {
    media::Participant self{.sid = m_sid,
                            .identity = m_identity,
                            .state = media::Participant::State::Active,
                            .joined_at = m_joined_at,
                            .name = m_name,
                            .version = m_version,
                            .permission = media::Permission{true, true, true}};
    for (const auto& track : m_publisher.tracks())
        if (track->is_shown())
            self.tracks.push_back(track->info);
    self.is_publisher = !self.tracks.empty();
    return self;
}

void Member::receive(const media::Request& request) {
    std::visit([this](const auto& content) { on(content); }, request.content);
}

void Member::on(const media::Offer& offer) {
    auto changes = m_publisher.apply(offer, m_arrival.address);
    if (!changes)
        return;
    send({std::move(changes->answer)});
    for (const auto& track : changes->ended)
        m_room.stop(*track);
    for (auto* track : changes->started)
        m_room.start(*this, *track);
    if (!changes->started.empty() || !changes->ended.empty())
        m_room.announce(*this);
}

void Member::on(const media::AddTrack& request) {
    auto* known = request.again ? m_publisher.find(request.cid) : nullptr;
    if (known)
        m_room.stop(*known);
    if (auto published = m_publisher.add(request))
        send({std::move(*published)});
    if (known)
        show(*known);
}

void Member::show(PublishedTrack& track) {
    m_publisher.begin_anew(track, Clock::now());
    m_room.start(*this, track);
    m_room.announce(*this);
}

void Member::on(const media::Mute& request) {
    auto* track = m_publisher.find(request.sid);
    if (!track || std::exchange(track->info.muted, request.muted) == request.muted)
        return;
    if (track->is_shared() && !track->info.muted)
        return show(*track);
    if (!track->is_shown())
        m_room.stop(*track);
    m_room.announce(*this);
}

void Member::on(const media::Leave&) { m_room.leave(*this, media::Leave::Reason::ByClient); }

void Member::on(const media::Ping& ping) { send({media::Pong{ping.timestamp, now_ms()}}); }
void Member::on(std::int64_t) { send({now_ms()}); }

void Member::resume(Arrival arrival) {
    m_arrival.signal->close();
    m_arrival = std::move(arrival);
    m_signal_lost = false;
    send({media::Reconnect{}});
    m_subscriber.restart();
}

bool Member::is_lost(Time now) const {
    return m_signal_lost && now - std::max(m_publisher.last_heard(), m_subscriber.last_heard()) > lost_after;
}

void Member::set_thin_line(std::shared_ptr<ThinLine> line) {
    m_publisher.set_thin_line(line);
    m_subscriber.set_thin_line(std::move(line));
}

void Member::block_ways() {
    m_publisher.block_ways();
    m_subscriber.block_ways();
}

void Member::end(media::Leave::Reason reason) {
    if (reason != media::Leave::Reason::ByClient)
        send({media::Leave{.reason = reason}});
    m_arrival.signal->close();
}

void Member::tick(Time now) {
    m_publisher.tick(now);
    m_subscriber.tick(now);
    for (auto& wishes : m_publisher.new_wishes(now))
        send({std::move(wishes)});
    if (auto offer = m_subscriber.next_offer(m_arrival.address))
        send({std::move(*offer)});
}

} // namespace velmo::forwarding
