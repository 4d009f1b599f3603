/*
 * Measures how soon a newly shared screen is seen, and whether calls hold while three people
 * switch everything at random. In each worker a Member joins the call, and its Notes keep what the
 * reports tell for loops that poll them. For sharing, one side shows and hides a screen while the
 * other answers each first picture with a caption that carries the time. The workers say their
 * numbers in a fixed order, on which the functions at the end rely.
 */
#include "platform/memory.h"
#include "rtc/bench/call_sections.h"
#include "rtc/server_call.h"
#include "rtc/tests/caller.h"

#include <random>
#include <set>

/// Server calls in which people keep switching everything on and off.
namespace velmo::rtc {
namespace {

using Clock = std::chrono::steady_clock;
constexpr int shares = 20;

// On one machine this clock runs alike in all processes, so the time of one worker can be
// subtracted from that of another.
double milliseconds_now() {
    return std::chrono::duration<double, std::milli>(Clock::now().time_since_epoch()).count();
}

/// What somebody notices of their call. May outlive it.
class Notes {
public:
    // An interruption is a step out of Joined: exchange stores the new state and returns the old
    // one, so Joined, two other states and Joined again count once. The text of a caption must be
    // a number, as watch sends it.
    void on(const CallReport& report) {
        using namespace call_report;
        std::lock_guard lock(m_lock);
        if (const auto* levels = std::get_if<Levels>(&report))
            m_heard =
                std::ranges::count_if(levels->peers, [](const auto& peer) { return peer.second > 0.3; });
        else if (const auto* link = std::get_if<Link>(&report))
            m_interruptions += std::exchange(m_is_joined, link->state == RoomState::Joined) && !m_is_joined;
        else if (const auto* joined = std::get_if<PeerJoined>(&report))
            m_others.insert(joined->peer);
        else if (const auto* left = std::get_if<PeerLeft>(&report))
            m_others.erase(left->peer);
        else if (const auto* caption = std::get_if<Caption>(&report))
            m_seen_at = std::stod(caption->text);
        else if (std::holds_alternative<Closed>(report) || std::holds_alternative<Refused>(report))
            m_is_over = true;
    }

    std::set<std::string> others() const { return read(m_others); }
    std::ptrdiff_t heard() const { return read(m_heard); }
    int interruptions() const { return read(m_interruptions); }
    bool is_over() const { return read(m_is_over); }
    double seen_at() const { return read(m_seen_at); }

private:
    // The copy is made before the lock is released, so a caller never walks through a set that is
    // changing.
    template <class Value> Value read(const Value& value) const {
        std::lock_guard lock(m_lock);
        return value;
    }

    mutable std::mutex m_lock;
    std::set<std::string> m_others;
    std::ptrdiff_t m_heard = 0; ///< how many of them can be heard now
    int m_interruptions = 0;    ///< how often nobody could be heard any more
    bool m_is_joined = false;
    bool m_is_over = false;
    double m_seen_at = 0; ///< when the other one saw a screen, as they say
};

/// Somebody in a server call, whose voice and shared sound are tones.
class Member {
public:
    Member(const std::string& url, const std::string& link)
        : call(join_server_call(m_pool.get_executor(),
                                {.server = url, .room = *parse_room_link(link), .media = m_media},
                                [notes = notes](const CallReport& report) { notes->on(report); })) {}

    void wait_for_voices(std::ptrdiff_t count) const {
        while (notes->heard() < count)
            std::this_thread::sleep_for(10ms);
    }
    void show_camera(bool on) {
        if (on)
            m_media.camera->start(start_test_pattern(*m_media.camera, 640, 480, 15));
        else
            m_media.camera->stop();
        call->camera_changed();
    }
    // The size is the width, and the height follows at 16:9: 1920 gives 1080, and 1280 gives 720.
    void share_screen(bool on, const ScreenQuality& quality) {
        if (on)
            m_media.screen->start(
                start_test_pattern(*m_media.screen, quality.size, quality.size * 9 / 16, quality.rate));
        else
            m_media.screen->stop();
        call->screen_changed(quality);
    }
    void share_sound(bool on) {
        // Assigning an empty thread stops and joins the old tone before another begins.
        m_playing = {};
        const auto sound = on ? std::make_shared<LocalSound>("velmo-music") : nullptr;
        if (on)
            m_playing = sing(sound, 660, 2);
        call->share_sound(sound, "player");
    }

    const std::shared_ptr<Notes> notes = std::make_shared<Notes>();

private:
    boost::asio::thread_pool m_pool{2};
    CallMedia m_media;
    const std::jthread m_voice = sing(m_media.microphone, 440);
    std::jthread m_playing;

public:
    // This comes last because it uses the pool, the media and the notes: it is built after them
    // and destroyed before them.
    const std::unique_ptr<OngoingCall> call;
};

/// Says how long it takes each time until the other one has seen the screen.
void share(const std::string& url, const std::string& link) {
    Member ann(url, link);
    ann.wait_for_voices(1);
    for (int i = 0; i < shares; ++i) {
        // The pause lets the other side notice that the last screen is gone. It sends a new
        // caption only after that, and the wait below needs one.
        std::this_thread::sleep_for(2s);
        const auto began = milliseconds_now();
        ann.share_screen(true, {1920, 30});
        ann.share_sound(true);
        // Captions of earlier rounds carry a time before this start, so just one from this round
        // ends the wait.
        while (ann.notes->seen_at() < began)
            std::this_thread::sleep_for(1ms);
        // A start at 5000 and a picture at 5240 give 240 ms. The way back of the caption isn't
        // included, since the other side took the time.
        say(ann.notes->seen_at() - began);
        std::this_thread::sleep_for(2s); // in full size by now
        ann.share_screen(false, {1920, 30});
        ann.share_sound(false);
    }
    ::pause();
}

/// Tells the other one when the first picture has come, each time.
void watch(const std::string& url, const std::string& link) {
    Member ben(url, link);
    ben.wait_for_voices(1);
    const auto peer = *ben.notes->others().begin();
    const auto sees = [&] {
        const auto video = ben.call->video(peer, VideoKind::Screen);
        return video && video->newer_than(0, {1, 1});
    };
    // Each round sends one caption: the second wait lasts until the picture is gone, so a screen
    // that is still shown isn't answered twice.
    for (;;) {
        while (!sees())
            std::this_thread::sleep_for(1ms);
        ben.call->tell(call_message::Caption{0, fmt::format("{}", milliseconds_now()), true});
        while (sees())
            std::this_thread::sleep_for(1ms);
    }
}

/// Says every minute how often the call was interrupted so far, and how many others are there; in the end,
/// how many of them can be heard.
void switch_everything(const std::string& url, const std::string& link, int minutes) {
    give_back_large_buffers(); // as the program does
    constexpr std::array<ScreenQuality, 3> qualities = {{{1280, 15}, {1920, 5}, {1280, 30}}};
    Member member(url, link);
    member.wait_for_voices(2);
    say("joined");
    // The process number gives each member a sequence of its own, so they don't all switch alike.
    std::minstd_rand random(static_cast<unsigned>(::getpid()));
    const auto coin = [&] { return random() % 2 == 0; };
    auto next = Clock::now();
    for (int second = 1; second <= minutes * 60; ++second) {
        member.call->set_microphone(coin());
        member.show_camera(coin());
        member.share_screen(coin(), qualities.at(random() % qualities.size()));
        member.share_sound(coin());
        // The steps follow a fixed plan, so the time that switching takes doesn't lengthen the
        // minutes.
        std::this_thread::sleep_until(next += 1s);
        if (second % 60 == 0) {
            say(member.notes->interruptions());
            say(member.notes->is_over() ? 0 : member.notes->others().size());
        }
    }
    // The last coin may have left the microphone off. All members turn it on at about the same
    // time and have 30 s to hear each other; after that, a lower count is said as it is.
    member.call->set_microphone(true);
    const auto end = Clock::now() + 30s;
    while (member.notes->heard() < 2 && Clock::now() < end)
        std::this_thread::sleep_for(10ms);
    say(member.notes->heard());
    ::pause();
}

} // namespace

void measure_sharing(const std::string& url) {
    const auto room = Room::generate(true);
    open_room(url, room);
    Worker ann([&] { share(url, room.link()); });
    const Worker ben([&] { watch(url, room.link()); });
    const auto first = ann.number();
    std::vector<double> delays;
    double memory = 0;
    for (int i = 1; i < shares; ++i) {
        delays.push_back(ann.number());
        // Memory is compared from the second share on, so what the first one sets up once doesn't
        // count as growth.
        if (i == 1)
            memory = ann.memory();
    }
    // Of the 19 sorted delays, the one at index 9 is the median and the last is the worst.
    std::ranges::sort(delays);
    fmt::print(
        "a screen shared {} times on the server is seen after {:.0f} ms, and later after {:.0f} ms (at "
        "most {:.0f}); {:+.0f} MB from the second to the last\n",
        shares, first, delays[delays.size() / 2], delays.back(), ann.memory() - memory);
    std::fflush(stdout);
}

void measure_switching(const Worker& server, const std::string& url, int minutes) {
    const auto room = Room::generate(true);
    open_room(url, room);
    std::deque<Worker> members;
    for (int i = 0; i < 3; ++i)
        members.emplace_back([&] { switch_everything(url, room.link(), minutes); });
    // Each member says this word once it hears both others, so the call is complete before the
    // first minute is awaited.
    for (auto& member : members)
        member.line();
    for (int minute = 1; minute <= minutes; ++minute) {
        std::string line = fmt::format("minute {:2}:", minute);
        for (auto& member : members) {
            // Each member says two numbers a minute, the interruptions first. Reading them from
            // one after the other also waits for the slowest.
            const auto interruptions = member.number(), others = member.number();
            line += fmt::format("  {:4.0f} MB, {} interruptions, {} others", member.memory(), interruptions,
                                others);
        }
        fmt::print("{}  server {:3.0f} MB\n", line, server.memory());
        std::fflush(stdout);
    }
    for (auto& member : members)
        fmt::print("at the end, one hears {} others\n", member.number());
}

} // namespace velmo::rtc
