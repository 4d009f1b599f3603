#include "server/media/subscriber.h"

#include "server/media/contains.h"
#include "server/media/size_choice.h"

#include <algorithm>
#include <limits>

namespace velmo::forwarding {

namespace {

constexpr auto choice_every = 100ms;
constexpr auto trial_step = 2ms;
constexpr double sound_rate = 40'000; ///< bits per second, including all headers
constexpr auto trial_every = 3s;
constexpr auto try_every = 30s;
constexpr auto try_for = 2s;

} // namespace

Subscriber::Subscriber(UdpPort& port, const Certificate& certificate)
    : m_certificate(certificate), m_port(port),
      m_transport(port, certificate,
                  {.connected =
                       [this] {
                           m_transport.open_channel("_reliable", true);
                           m_transport.open_channel("_lossy", false);
                       },
                   .media = [](ByteView, Time) {},
                   .control = [this](ByteView packet) { receive_control(packet); },
                   .data = [](std::string_view, std::string_view) {}}),
      m_downlink(m_transport), m_trial(port.executor()) {}

void Subscriber::subscribe(PublishedTrack& track) {
    auto& place = free_place(track.is_video() ? Medium::Video : Medium::Sound);
    place.relay = std::make_unique<Relay>(track, m_downlink);
    place.is_free = place.is_offered = false;
    place.settings = {};
    m_has_changed = true;
}

Subscriber::Place& Subscriber::free_place(Medium medium) {
    const auto fits = [&](const Place& place) { return place.is_free && place.medium == medium; };
    if (const auto free = std::ranges::find_if(m_places, fits); free != m_places.end())
        return *free;
    return m_places.emplace_back(std::to_string(m_places.size() + 1), medium);
}

void Subscriber::unsubscribe(const PublishedTrack& track) {
    for (auto& place : m_places)
        if (place.relay && &place.relay->track() == &track) {
            place.relay.reset();
            place.is_free = !place.is_offered; // they haven't heard of it, so it can't confuse them
            m_has_changed = true;
        }
}

void Subscriber::on(const media::TrackSettings& settings) {
    for (auto& place : m_places)
        if (place.relay && contains(settings.tracks, place.relay->track().info.sid))
            place.settings = settings;
}

std::optional<media::Offer> Subscriber::next_offer(const std::string& address) {
    if (!m_has_changed || m_awaits_answer)
        return std::nullopt;
    m_has_changed = false;
    m_awaits_answer = true;
    std::vector<OfferedTrack> tracks;
    for (auto& place : m_places) {
        auto& offered = tracks.emplace_back(place.mid, place.medium);
        place.is_offered = place.relay != nullptr;
        if (!place.relay)
            continue;
        const auto& track = place.relay->track();
        offered.stream = track.owner + "|" + track.info.sid;
        offered.track = track.info.sid;
        offered.ssrc = place.relay->ssrc();
        offered.stereo = track.info.stereo;
    }
    const auto& name = m_transport.name();
    const ServerEnd end{name.name, name.password, m_certificate.fingerprint(), address, m_port.port()};
    media::Offer offer;
    offer.type = "offer";
    offer.sdp = write_offer(end, ++m_version, tracks);
    offer.id = static_cast<std::uint32_t>(m_version);
    return offer;
}

void Subscriber::on(const media::Answer& answer) {
    const auto description = MemberDescription::read(answer.sdp);
    if (!m_awaits_answer || !description)
        return;
    m_awaits_answer = false;
    m_transport.expect(description->fingerprint);
    m_last_choice = {}; // for what begins now
    for (auto& place : m_places) {
        if (place.relay && place.is_offered)
            place.relay->start();
        if (!place.relay && !place.is_offered)
            place.is_free = true;
    }
}

void Subscriber::restart() {
    m_transport.rename();
    m_has_changed = true;
    m_awaits_answer = false;
}

Relay* Subscriber::relay_of(std::uint32_t ssrc) {
    for (auto& place : m_places)
        if (place.relay && place.relay->ssrc() == ssrc)
            return place.relay.get();
    return nullptr;
}

void Subscriber::receive_control(ByteView packet) {
    for (const auto& message : read_control(packet)) {
        if (const auto* request = std::get_if<KeyFrameRequest>(&message)) {
            if (auto* relay = relay_of(request->ssrc))
                relay->ask_for_key_frame();
        } else if (const auto* repeat = std::get_if<RepeatRequest>(&message)) {
            if (auto* relay = relay_of(repeat->ssrc))
                relay->repeat(*repeat);
        } else if (const auto* arrivals = std::get_if<ArrivalReport>(&message)) {
            m_downlink.on(*arrivals, Clock::now());
        }
    }
}

void Subscriber::tick(Time now) {
    m_transport.tick();
    m_downlink.tick(now);
    if (!m_is_trying)
        try_out_line();
    if (now - m_last_choice >= choice_every) {
        m_last_choice = now;
        choose_sizes(now);
    }
}

/// In small steps, so that the estimator measures the line and not our own burst.
void Subscriber::try_out_line() {
    const auto due = m_downlink.padding_due(Clock::now());
    m_is_trying = due.has_value();
    if (!due)
        return;
    std::size_t sent = 0;
    for (auto& place : m_places)
        while (place.relay && sent < *due) {
            const auto size = place.relay->pad();
            if (size == 0)
                break;
            sent += size;
        }
    m_trial.expires_after(trial_step);
    m_trial.async_wait([this, alive = std::weak_ptr(m_alive)](boost::system::error_code error) {
        if (!error && !alive.expired())
            try_out_line();
    });
}

/// Only pictures show how much the line can carry. Even if it seems too slow for any, one is sent from time
/// to time: it may only seem that way because there were just voices.
bool Subscriber::is_time_to_try(const std::vector<SizeChoice>& choices, Time now) {
    if (choices.empty()) {
        m_next_try = now;
        return false;
    }
    const bool has_pictures = std::ranges::any_of(choices, &SizeChoice::is_chosen);
    if (has_pictures || now >= m_next_try) {
        m_next_try = now + try_every;
        m_try_until = has_pictures ? now : now + try_for;
    }
    return now < m_try_until;
}

/// Sound is always sent. The rest of the capacity is for videos: first the smallest size of each, then larger
/// ones as long as they fit.
void Subscriber::choose_sizes(Time now) {
    std::vector<SizeChoice> choices;
    auto left = static_cast<double>(m_downlink.rate(now));
    for (auto& place : m_places) {
        if (!place.relay)
            continue;
        const auto& track = place.relay->track();
        if (place.settings.disabled) {
            place.relay->aim_at(std::nullopt);
        } else if (!track.is_video()) {
            place.relay->aim_at(0);
            left -= std::max<double>(static_cast<double>(track.streams[0].rate()), sound_rate);
        } else if (SizeChoice choice(*place.relay, place.settings, now); choice.has_any()) {
            choices.push_back(std::move(choice));
        }
    }
    auto needed = static_cast<double>(m_downlink.rate(now)) - left;
    for (auto& choice : choices) {
        needed += choice.smallest();
        left -= choice.take_smallest(left);
    }
    // After a jam the estimate only grows by a few percent a second, as long as there are but voices to send.
    if (!std::ranges::all_of(choices, &SizeChoice::is_chosen) && now - m_last_trial >= trial_every) {
        m_last_trial = now;
        m_downlink.try_out(static_cast<std::int64_t>(needed * 1.5), now);
    }
    if (is_time_to_try(choices, now))
        left -= choices.front().take_smallest(std::numeric_limits<double>::infinity());
    for (bool grows = true; grows;) {
        grows = false;
        for (auto& choice : choices)
            if (const auto more = choice.take_larger(left, now)) {
                left -= *more;
                grows = true;
            }
    }
    for (auto& choice : choices)
        choice.apply(now);
}

} // namespace velmo::forwarding
