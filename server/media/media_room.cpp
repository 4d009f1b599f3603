#include "server/media/media_room.h"

#include "server/media/contains.h"
#include "server/media/random_text.h"

#include <cmath>

namespace velmo::forwarding {

namespace {

constexpr auto speakers_every = 300ms;
constexpr std::size_t most_guests = 200;
constexpr int audible = 40; ///< decibels below the maximum

media::Join welcome(const std::string& sid, const std::string& name) {
    const std::vector<media::Codec> codecs = {{"audio/opus"}, {"video/VP8"}};
    // That of the protocol's official server, because clients may adapt to it.
    const std::string version = "1.9.0";
    return {.room = media::RoomInfo{.sid = sid, .name = name, .enabled_codecs = codecs},
            .server_version = version,
            .subscriber_primary = true,
            .ping_timeout = 30,
            .ping_interval = 10,
            .server_info = media::ServerInfo{.version = version, .protocol = 15},
            .enabled_codecs = codecs,
            .hides_muted = true};
}

} // namespace

Room::Room(std::string name, const Ground& ground)
    : m_name(std::move(name)), m_sid("RM_" + random_text<12>()), m_ground(ground) {}

void Room::admit(const std::string& identity) {
    m_guests[identity] = {};
    // Forgets people after a while, in case somebody keeps joining under new names.
    const auto is_forgotten = [&](const auto& guest) {
        return !guest.second.has_place && !find(guest.first);
    };
    if (m_guests.size() > most_guests)
        if (const auto guest = std::ranges::find_if(m_guests, is_forgotten); guest != m_guests.end())
            m_guests.erase(guest);
}

void Room::step_out(const std::string& identity) {
    if (const auto guest = m_guests.find(identity); guest != m_guests.end())
        guest->second.has_place = false;
}

void Room::send_away(const std::string& identity) {
    m_guests.erase(identity);
    if (auto* member = find(identity))
        leave(*member, media::Leave::Reason::Removed);
}

void Room::close(media::Leave::Reason reason) {
    while (!m_members.empty())
        leave(*m_members.back(), reason);
}

Member* Room::find(std::string_view identity) const {
    const auto member = std::ranges::find(m_members, identity, &Member::identity);
    return member == m_members.end() ? nullptr : member->get();
}

void Room::tell(const media::Response& response) {
    for (const auto& member : m_members)
        member->send(response);
}

void Room::announce(Member& changed) {
    changed.mark_changed();
    tell({media::Update{{changed.describe()}}});
}

std::shared_ptr<Member> Room::join(const std::string& identity, const std::string& name,
                                   Member::Arrival arrival) {
    if (const auto before = std::ranges::find(m_members, identity, &Member::identity);
        before != m_members.end())
        leave(**before, media::Leave::Reason::DuplicateIdentity);
    if (!make_place())
        return nullptr;
    auto member = std::make_shared<Member>(*this, m_ground.port, m_ground.certificate, identity, name,
                                           std::move(arrival));
    auto greeting = welcome(m_sid, m_name);
    greeting.participant = member->describe();
    for (const auto& other : m_members) {
        greeting.others.push_back(other->describe());
        for (const auto& track : other->publisher().tracks())
            if (track->is_shown())
                member->subscriber().subscribe(*track);
    }
    member->send({std::move(greeting)});
    m_members.push_back(member);
    announce(*member);
    return member;
}

/// Somebody who has a place on the account server takes precedence over somebody who has left it.
bool Room::make_place() {
    if (m_members.size() < m_ground.most_people)
        return true;
    for (const auto& member : m_members)
        if (!m_guests[member->identity()].has_place) {
            leave(*member, media::Leave::Reason::Unknown);
            return true;
        }
    return false;
}

std::shared_ptr<Member> Room::resume(std::string_view identity, std::string_view sid,
                                     Member::Arrival arrival) {
    const auto entry = std::ranges::find(m_members, identity, &Member::identity);
    if (entry == m_members.end() || (*entry)->sid() != sid)
        return nullptr;
    auto member = *entry;
    member->resume(std::move(arrival));
    media::Update everybody;
    for (const auto& present : m_members)
        everybody.participants.push_back(present->describe());
    member->send({std::move(everybody)});
    return member;
}

/// Done long before the old tokens expire, because they are needed for reconnecting.
void Room::renew_tokens() {
    for (const auto& member : m_members)
        member->send({m_ground.mint.make(m_name, member->identity(), member->name())});
}

/// Removes people whose connections are all silent. They can still return, with a new stay.
void Room::remove_lost(Time now) {
    const auto is_lost = [&](const auto& member) { return member->is_lost(now); };
    for (;;) {
        const auto lost = std::ranges::find_if(m_members, is_lost);
        if (lost == m_members.end())
            return;
        leave(**lost, media::Leave::Reason::Unknown);
    }
}

void Room::leave(Member& leaving, media::Leave::Reason reason) {
    const auto entry =
        std::ranges::find(m_members, &leaving, [](const auto& member) { return member.get(); });
    if (entry == m_members.end())
        return;
    const auto member = std::move(*entry);
    m_members.erase(entry);
    for (const auto& track : member->publisher().tracks())
        stop(*track);
    auto gone = member->describe();
    gone.state = media::Participant::State::Disconnected;
    tell({media::Update{{std::move(gone)}}});
    member->end(reason);
}

void Room::start(const Member& owner, PublishedTrack& track) {
    for (const auto& other : m_members)
        if (other.get() != &owner && track.is_shown())
            other->subscriber().subscribe(track);
}

void Room::stop(const PublishedTrack& track) {
    for (const auto& other : m_members)
        other->subscriber().unsubscribe(track);
}

void Room::pass_message(Member& from, std::string_view label, std::string_view message) {
    const auto data = protobuf::read<media::Data>(bytes_of(message));
    if (!data || !from.may_say(message.size()))
        return;
    // If a field occurs twice, the last one counts, so nobody can pretend to be somebody else.
    media::Data sender{.identity = from.identity(), .participant = from.sid()};
    if (data->user)
        sender.user = {.participant = from.sid(), .identity = from.identity()};
    const auto signed_message = std::string(message) + protobuf::write(sender);
    for (const auto& member : m_members)
        if (member.get() != &from &&
            (data->destinations.empty() || contains(data->destinations, member->identity())))
            member->subscriber().send_data(label, signed_message);
}

void Room::tell_speakers() {
    media::Speakers news;
    std::set<std::string> speaking;
    for (const auto& member : m_members) {
        int loudest = 127;
        for (const auto& track : member->publisher().tracks()) {
            const int level = std::exchange(track->loudest, 127);
            if (track->info.source != media::TrackSource::ScreenSound)
                loudest = std::min(loudest, level);
        }
        if (loudest > audible)
            continue;
        speaking.insert(member->sid());
        news.speakers.push_back({member->sid(), static_cast<float>(std::pow(10, -loudest / 20.0)), true});
    }
    for (const auto& sid : m_speaking)
        if (!speaking.contains(sid))
            news.speakers.push_back({.sid = sid});
    m_speaking = std::move(speaking);
    if (!news.speakers.empty())
        tell({std::move(news)});
}

void Room::tick(Time now) {
    for (const auto& member : m_members)
        member->tick(now);
    if (now - m_last_speakers >= speakers_every) {
        m_last_speakers = now;
        tell_speakers();
        remove_lost(now);
    }
    if (now - m_last_tokens >= m_ground.mint.lifetime() / 6) {
        m_last_tokens = now;
        renew_tokens();
    }
}

} // namespace velmo::forwarding
