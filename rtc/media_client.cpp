#include "rtc/media_client.h"

#include "core/ids.h"
#include "core/log.h"

#include <algorithm>

namespace velmo::rtc {
namespace {

using namespace std::chrono_literals;

constexpr auto log_target = "velmo_rtc::server";
constexpr auto ping_every = 10s;
/// How long we try to get back into the call.
constexpr auto longest_absence = 30s;
/// How long we try to get in at all.
constexpr auto longest_beginning = 15s;
/// A short interruption is no reason to look for another connection.
constexpr auto patience = 3s;
/// How long the server may take to answer a ping: a full line or a busy machine delays it. Less than
/// `ping_every`.
constexpr auto longest_answer = 9s;
/// No real call has nearly as many people.
constexpr std::size_t most_others = 200;

std::vector<IceServer> ice_servers(const std::vector<media::IceServer>& given) {
    std::vector<IceServer> servers;
    servers.reserve(given.size());
    for (const auto& [urls, username, credential] : given)
        servers.push_back({urls, username, credential});
    return servers;
}

bool names(const std::vector<media::Participant>& participants, std::string_view sid) {
    return std::ranges::find(participants, sid, &media::Participant::sid) != participants.end();
}

} // namespace

/// A connection to the server's signalling port, which carries everything except sound, pictures and messages
/// between participants.
class MediaClient::SignalSocket final : public SocketSession {
public:
    SignalSocket(const std::shared_ptr<MediaClient>& client, std::string url, std::string token)
        : SocketSession(client->m_strand.get_inner_executor(), std::move(url), client->m_settings,
                        {net::WebSocket::Messages::Binary, std::move(token)}),
          m_client(client), m_number(client->m_signal_sockets) {}

private:
    void on(std::string message) override {
        if (auto response = protobuf::read<media::Response>(bytes_of(message)))
            pass([response = std::move(*response)](MediaClient& client) { client.on(response); });
    }
    void ended(const net::WebSocket::Failure& end) override {
        pass([end](MediaClient& client) { client.take_end(end); });
    }
    template <class Work> void pass(Work work) {
        if (const auto client = m_client.lock())
            client->post([number = m_number, work = std::move(work)](MediaClient& target) {
                if (target.m_signal_sockets == number)
                    work(target);
            });
    }

    const std::weak_ptr<MediaClient> m_client;
    const std::uint64_t m_number;
};

MediaClient::MediaClient(Strand strand, const Room& room, LinkSettings settings, Listener listener)
    : OnStrand(std::move(strand)), m_settings(std::move(settings)), m_listener(std::move(listener)),
      m_cipher(std::make_shared<FrameCipher>(room)), m_retry(m_strand), m_pings(m_strand), m_answer(m_strand),
      m_down(m_strand) {}

void MediaClient::join(std::string url, std::string token) {
    m_url = std::move(url);
    if (m_url.ends_with('/'))
        m_url.pop_back();
    m_token = std::move(token);
    m_way_back_until = Timer::clock_type::now() + longest_beginning;
    open_signal(false);
}

void MediaClient::leave() {
    if (std::exchange(m_ended, true))
        return;
    if (m_signal_socket) {
        m_signal_socket->send(
            protobuf::write(media::Request{media::Leave{.reason = media::Leave::Reason::ByClient}}));
        m_signal_socket->close();
    }
    close_links();
    m_retry.cancel();
    m_pings.cancel();
    m_answer.cancel();
    m_publications.clear();
}

void MediaClient::end(std::string why) {
    leave();
    m_listener(media_room::Ended{m_was_joined, std::move(why)});
}

void MediaClient::open_signal(bool resume) {
    if (m_signal_socket)
        m_signal_socket->give_up();
    m_has_signal = false;
    m_answer.cancel();
    ++m_signal_sockets;
    auto url = m_url + "/rtc?sdk=cpp&protocol=15&auto_subscribe=1&adaptive_stream=0";
    if (resume)
        url += "&reconnect=1&sid=" + m_self.sid;
    m_signal_socket = std::make_shared<SignalSocket>(shared_from_this(), std::move(url), m_token);
    m_signal_socket->start();
}

void MediaClient::take_end(const net::WebSocket::Failure& end) {
    const auto why = end.why.empty() ? "closed" : end.why;
    if (!m_was_joined || end.refused) // A restarted server doesn't know the call.
        this->end(why);
    else
        look_for_way_back(why);
}

/// Sound and pictures may well continue in the meantime.
void MediaClient::look_for_way_back(std::string_view why) {
    const auto now = Timer::clock_type::now();
    if (!m_way_back_until) {
        log::info(log_target, "server call: looking for a way back ({})", why);
        m_way_back_until = now + longest_absence;
        if (now - m_returned >= longest_absence)
            m_attempts = 0;
    }
    if (now >= *m_way_back_until) {
        // Signalling alone isn't a call: sound and pictures must have got through at least once.
        m_was_joined = m_returned != Timer::time_point();
        return end(std::string(why));
    }
    tell_if_reconnecting();
    connect_again(std::min<Timer::duration>(m_attempts * m_attempts * 300ms, 5s));
    ++m_attempts;
}

void MediaClient::connect_again(Timer::duration wait) {
    run_after(m_retry, wait, [](MediaClient& client) { client.open_signal(!client.m_self.sid.empty()); });
}

/// Joins as if for the first time.
void MediaClient::begin_anew(std::string_view why) {
    close_links();
    m_self.sid.clear();
    look_for_way_back(why);
}

void MediaClient::check_return() {
    if (m_has_signal && m_connected.size() == 2 && std::exchange(m_way_back_until, std::nullopt))
        m_returned = Timer::clock_type::now();
    tell_if_reconnecting();
}

/// While only the signalling connection is lost, everybody can still be heard.
void MediaClient::tell_if_reconnecting() {
    const bool is_reconnecting =
        m_returned != Timer::time_point() && m_way_back_until && m_connected.size() < 2;
    if (std::exchange(m_is_reconnecting, is_reconnecting) != is_reconnecting)
        m_listener(media_room::Reconnecting{is_reconnecting});
}

/// After a change of the network, the signalling connection may look alive although nothing gets through any
/// more. LiveKit then keeps sending sound and pictures to our old address until we open a new one.
void MediaClient::ask_for_signal(Timer::duration longest) {
    if (!m_has_signal)
        return;
    send({media::Ping{.timestamp = now_ms()}});
    run_after(m_answer, longest, [](MediaClient& client) {
        if (client.m_has_signal)
            client.look_for_way_back("no answer");
    });
}

void MediaClient::say_pings() {
    run_after(m_pings, ping_every, [](MediaClient& client) {
        client.ask_for_signal(longest_answer);
        client.say_pings();
    });
}

/// Anything sent while there is no signalling connection is lost; on(Reconnect) repeats what matters.
void MediaClient::send(const media::Request& request) {
    if (m_has_signal)
        m_signal_socket->send(protobuf::write(request));
}

// Messages from the server

void MediaClient::on(const media::Response& response) {
    std::visit([this](const auto& content) { on(content); }, response.content);
}

void MediaClient::on(const media::Join& join) {
    m_self = join.participant;
    m_keeps_places = join.hides_muted;
    m_has_signal = true;
    m_missed_news = false;
    open_links(join.ice_servers);
    say_pings();
    if (!std::exchange(m_was_joined, true))
        m_listener(media_room::Joined{m_self.identity});
    std::erase_if(m_publications, [](const auto& entry) { return entry.second.has_ended; });
    for (auto& [source, own] : m_publications) {
        own.announced = {};
        own.track = {};
        publish_on_link(own.publication);
    }
    offer_soon();
    on(media::Update{join.others});
}

/// Both sides may have missed something, so they send new offers.
void MediaClient::on(const media::Reconnect& reconnect) {
    if (!m_publisher)
        return;
    m_has_signal = m_missed_news = true;
    check_return();
    media::SyncState state{.subscription = media::Subscription()};
    for (const auto& [source, own] : m_publications)
        if (!own.track.sid.empty())
            state.published.push_back({own.announced.cid, own.track});
    state.disabled.assign(m_unwanted.begin(), m_unwanted.end());
    send({std::move(state)});
    for (const auto& [source, own] : m_publications) {
        if (!own.track.sid.empty())
            send({media::Mute{own.track.sid, own.muted}});
        else if (!own.announced.cid.empty())
            send({own.announced});
    }
    if (!m_unwanted.empty())
        send({media::TrackSettings{.tracks = {m_unwanted.begin(), m_unwanted.end()}, .disabled = true}});
    const auto servers = ice_servers(reconnect.ice_servers);
    rtc::post(m_subscriber, [servers](Subscriber& link) { link.set_ice_servers(servers); });
    rtc::post(m_publisher, [servers](Publisher& link) {
        link.set_ice_servers(servers);
        link.start_over();
    });
}

void MediaClient::on(const media::Answer& answer) {
    if (m_publisher)
        rtc::post(m_publisher, [answer](Publisher& link) { link.on(answer); });
}

void MediaClient::on(const media::Offer& offer) {
    if (m_subscriber)
        rtc::post(m_subscriber, [offer](Subscriber& link) { link.on(offer); });
}

void MediaClient::on(const media::Trickle& trickle) {
    const auto candidate = read_ice_candidate(bytes_of(trickle.candidate));
    if (!candidate || !m_publisher)
        return;
    const auto add = [candidate](Connection& link) { link.add_candidate(*candidate); };
    if (trickle.target == media::Target::Publisher)
        rtc::post(m_publisher, add);
    else
        rtc::post(m_subscriber, add);
}

void MediaClient::on(const media::Update& update) {
    // After we have reconnected, the server lists everybody who is there, including us.
    if (m_missed_news && names(update.participants, m_self.sid)) {
        m_missed_news = false;
        part_from_all_but(update.participants);
    }
    for (const auto& participant : update.participants) {
        if (participant.sid.empty() || participant.identity == m_self.identity)
            continue;
        if (participant.state == media::Participant::State::Disconnected)
            part(participant.sid);
        else
            this->update(participant);
    }
}

void MediaClient::on(const media::TrackPublished& published) {
    for (auto& [source, own] : m_publications) {
        if (own.announced.cid != published.cid)
            continue;
        own.track = published.track;
        if (own.muted != own.track.muted)
            send({media::Mute{own.track.sid, own.muted}});
    }
}

void MediaClient::on(const media::Leave& leave) {
    using enum media::Leave::Action;
    const auto why = fmt::format("the server's reason {}", static_cast<int>(leave.reason));
    if (leave.action == Disconnect && !leave.can_reconnect)
        return end(why);
    if (leave.action == Resume)
        look_for_way_back(why);
    else
        begin_anew(why);
}

void MediaClient::on(const media::Speakers& speakers) {
    media_room::Speaking speaking;
    for (const auto& speaker : speakers.speakers) {
        const auto* other = speaker.sid == m_self.sid ? &m_self : find(speaker.sid);
        if (!other)
            continue;
        const bool changed = speaker.active ? m_speaking.insert(other->identity).second
                                            : m_speaking.erase(other->identity) > 0;
        if (changed)
            speaking.changes.emplace_back(other->identity, speaker.active);
    }
    m_listener(std::move(speaking));
}

void MediaClient::on(const media::SubscribedQualities& wanted) {
    for (const auto& [source, own] : m_publications) {
        if (!m_publisher || own.track.sid != wanted.track)
            continue;
        const auto& qualities = wanted.codecs.empty() ? wanted.qualities : wanted.codecs.front().qualities;
        rtc::post(m_publisher, [source, qualities](Publisher& link) { link.set_wanted(source, qualities); });
    }
}

// Events from the connections

void MediaClient::open_links(const std::vector<media::IceServer>& given) {
    close_links();
    const auto listener =
        listen<MediaEvent, media_event::Message>([stay = ++m_stay](MediaClient& client, MediaEvent event) {
            if (stay == client.m_stay)
                std::visit([&](auto& content) { client.on(std::move(content)); }, event);
        });
    m_publisher = std::make_shared<Publisher>(m_cipher, listener, m_keeps_places);
    m_subscriber = std::make_shared<Subscriber>(m_cipher, listener);
    const auto servers = ice_servers(given);
    rtc::post(m_publisher, [servers](Publisher& link) { link.open(servers); });
    rtc::post(m_subscriber, [servers](Subscriber& link) { link.open(servers); });
}

void MediaClient::close_links() {
    ++m_stay;
    m_connected.clear();
    m_down.cancel();
    const auto close = [](Connection& link) { link.close(); };
    if (const auto publisher = std::exchange(m_publisher, nullptr))
        rtc::post(publisher, close);
    if (const auto subscriber = std::exchange(m_subscriber, nullptr))
        rtc::post(subscriber, close);
    while (!m_ended && !m_others.empty())
        part(std::string(m_others.begin()->first));
    m_others.clear();
    m_unknown.clear();
    m_introduced.clear();
}

void MediaClient::on(media_event::ToServer event) {
    if (auto* added = std::get_if<media::AddTrack>(&event.request.content)) {
        const auto own = m_publications.find(added->source);
        if (own == m_publications.end())
            return;
        added->muted = own->second.muted;
        own->second.announced = *added;
    }
    send(event.request);
}

void MediaClient::on(media_event::Arrived event) {
    m_unknown[event.track] = {std::move(event.participant), std::move(event.media)};
    introduce(event.track);
}

void MediaClient::on(const media_event::Message& event) {
    const auto data = protobuf::read<media::Data>(event.content);
    if (data && data->user && !data->identity.empty())
        m_listener(media_room::Message{data->identity, data->user->topic.value_or(""), data->user->payload});
}

void MediaClient::on(const media_event::Connection& event) {
    using media_event::Connection;
    if (event.state == Connection::Up) {
        m_connected.insert(event.side);
        m_down.cancel();
        return check_return();
    }
    if (event.state == Connection::Rerouted) {
        if (!m_way_back_until) // We aren't reconnecting already.
            ask_for_signal(patience);
        return;
    }
    m_connected.erase(event.side);
    tell_if_reconnecting();
    if (event.state == Connection::Closed)
        return begin_anew("a connection had to be closed");
    if (event.state == Connection::Lost)
        return look_for_way_back("no connection");
    run_after(m_down, patience, [](MediaClient& client) {
        if (client.m_connected.size() < 2)
            client.look_for_way_back("no connection");
    });
}

// The other participants

const media::Participant* MediaClient::find(std::string_view sid) const {
    const auto found = m_others.find(sid);
    return found != m_others.end() ? &found->second : nullptr;
}

void MediaClient::update(const media::Participant& participant) {
    const auto known = m_others.find(participant.sid);
    if (known == m_others.end()) {
        if (m_others.size() == most_others)
            return;
        m_others[participant.sid] = participant;
        m_listener(media_room::Came{participant.identity, participant.name});
    } else {
        if (std::exchange(known->second.name, participant.name) != participant.name)
            m_listener(media_room::Renamed{participant.identity, participant.name});
        update_tracks(known->second, participant.tracks);
    }
    for (const auto& track : participant.tracks)
        introduce(track.sid);
}

void MediaClient::update_tracks(media::Participant& known, const std::vector<media::Track>& tracks) {
    const auto before = std::exchange(known.tracks, tracks);
    for (const auto& track : before) {
        const auto now = std::ranges::find(tracks, track.sid, &media::Track::sid);
        if (now == tracks.end() && m_introduced.erase(track.sid))
            m_listener(media_room::TrackGone{known.identity, track});
        else if (now != tracks.end() && now->muted != track.muted && m_introduced.contains(track.sid))
            m_listener(media_room::TrackMuted{known.identity, *now});
    }
}

void MediaClient::part_from_all_but(const std::vector<media::Participant>& present) {
    std::vector<std::string> gone;
    for (const auto& [sid, other] : m_others)
        if (!names(present, sid))
            gone.push_back(sid);
    for (const auto& sid : gone)
        part(sid);
}

void MediaClient::part(const std::string& sid) {
    const auto gone = m_others.extract(sid);
    if (gone.empty())
        return;
    const auto& identity = gone.mapped().identity;
    for (const auto& track : gone.mapped().tracks)
        if (m_introduced.erase(track.sid))
            m_listener(media_room::TrackGone{identity, track});
    std::erase_if(m_unknown, [&](const auto& entry) { return entry.second.participant == sid; });
    m_speaking.erase(identity);
    // Somebody who lost their connection may already be back with another id.
    const auto is_same = [&](const auto& other) { return other.second.identity == identity; };
    if (std::ranges::none_of(m_others, is_same))
        m_listener(media_room::Left{identity});
}

/// Reports a track once it has arrived and its owner is known. If it replaces another one that hasn't ended
/// yet, reports the end of that one first.
void MediaClient::introduce(const std::string& sid) {
    const auto arrived = m_unknown.find(sid);
    const auto* owner = arrived != m_unknown.end() ? find(arrived->second.participant) : nullptr;
    if (!owner)
        return;
    const auto track = std::ranges::find(owner->tracks, sid, &media::Track::sid);
    if (track == owner->tracks.end())
        return;
    // Some programs name the same source for their sound and their video.
    const auto is_replaced = [&](const media::Track& old) {
        return old.sid != sid && old.source == track->source && old.type == track->type;
    };
    for (const auto& old : owner->tracks)
        if (is_replaced(old) && m_introduced.erase(old.sid))
            m_listener(media_room::TrackGone{owner->identity, old});
    m_introduced.insert(sid);
    const auto media = m_unknown.extract(arrived);
    m_listener(media_room::TrackCame{owner->identity, *track, media.mapped().media});
}

void MediaClient::set_wanted(const std::string& identity, media::TrackSource source, bool wanted) {
    for (const auto& [sid, other] : m_others)
        for (const auto& track : other.tracks)
            if (other.identity == identity && track.source == source) {
                if (wanted)
                    m_unwanted.erase(track.sid);
                else
                    m_unwanted.insert(track.sid);
                send({media::TrackSettings{
                    .tracks = {track.sid}, .disabled = !wanted, .quality = media::Quality::High}});
            }
}

void MediaClient::send(std::string topic, std::string content) {
    const media::Data data{.identity = m_self.identity,
                           .user = media::UserData{.payload = std::move(content), .topic = std::move(topic)}};
    if (m_publisher)
        rtc::post(m_publisher,
                  [message = protobuf::write(data)](Publisher& link) { link.send(bytes_of(message)); });
}

// Sending

void MediaClient::publish(Publication publication) {
    const auto source = publication.source;
    m_publications[source] = {.publication = std::move(publication)};
    if (m_publisher) {
        publish_on_link(m_publications[source].publication);
        offer_soon();
    }
}

void MediaClient::publish_on_link(const Publication& publication) {
    rtc::post(m_publisher, [publication](Publisher& link) { link.publish(publication); });
}

bool MediaClient::publishes(media::TrackSource source) const {
    const auto own = m_publications.find(source);
    return own != m_publications.end() && !own->second.has_ended;
}

void MediaClient::unpublish(media::TrackSource source) {
    const auto own = m_publications.find(source);
    if (own == m_publications.end())
        return;
    if (m_publisher)
        rtc::post(m_publisher, [source](Publisher& link) { link.unpublish(source); });
    if (m_publisher && m_keeps_places) {
        set_muted(source, true);
        own->second.has_ended = true;
        own->second.publication.track = {};
    } else {
        m_publications.erase(own);
        offer_soon();
    }
}

void MediaClient::set_muted(media::TrackSource source, bool muted) {
    const auto own = m_publications.find(source);
    if (own == m_publications.end() || std::exchange(own->second.muted, muted) == muted)
        return;
    if (!own->second.track.sid.empty())
        send({media::Mute{own->second.track.sid, muted}});
}

/// Makes one offer for everything that changes at the same moment.
void MediaClient::offer_soon() {
    if (std::exchange(m_offers_soon, true))
        return;
    post([](MediaClient& client) {
        client.m_offers_soon = false;
        if (client.m_publisher)
            rtc::post(client.m_publisher, [](Publisher& link) { link.offer_changes(); });
    });
}

} // namespace velmo::rtc
