/*
 * Runs the chosen sections of the benchmark against a server of its own, and measures direct calls
 * itself. For each of these calls, all but one person join first and sing; the last one then
 * joins, and its figures are the ones printed. A worker says its figures one by one and measure
 * takes them in the same order, so both sides must change together.
 */
#include "rtc/bench/call_sections.h"
#include "rtc/bench/worker.h"
#include "rtc/tests/caller.h"

/// What direct calls cost: how soon people hear and see each other, and how much processor time and memory
/// each of them needs.
namespace velmo::rtc {
namespace {

using Clock = std::chrono::steady_clock;
constexpr auto measured_for = 5s;

enum class Sends : std::uint8_t { Sound, Camera, Screen };

void start(CallMedia& media, OngoingCall& call, Sends sends) {
    if (sends == Sends::Camera)
        media.camera->start(start_test_pattern(*media.camera, 640, 480, 30));
    if (sends == Sends::Screen) {
        media.screen->start(start_test_pattern(*media.screen, 1920, 1080, 30));
        call.screen_changed({1920, 30});
    }
}

/// Reports when this person can hear and see the first of the others, and what the call with all of them
/// costs.
void take_part(const std::string& server, const std::string& room, Sends sends, int others) {
    boost::asio::thread_pool pool(2);
    CallMedia media; // creates the library before anybody is called
    const auto voice = sing(media.microphone, 440);
    const auto reports = std::make_shared<Reports>();
    // Both times count from here, so they include joining the call.
    const auto answered = Clock::now();
    const auto call = join_direct_call(pool.get_executor(),
                                       {.server = server, .room = *parse_room_link(room), .media = media},
                                       [reports](CallReport report) { reports->put(std::move(report)); });
    start(media, *call, sends);
    const auto say_time = [&] {
        say(std::chrono::duration<double, std::milli>(Clock::now() - answered).count());
    };
    const auto heard = [](const call_report::Levels& levels) {
        return std::ranges::count_if(levels.peers, [](const auto& peer) { return peer.second > 0.3; });
    };
    std::string peer;
    reports->expect<call_report::Levels>([&](const auto& levels) {
        if (heard(levels) > 0)
            peer = levels.peers.front().first;
        return heard(levels) > 0;
    });
    say_time();
    if (sends != Sends::Sound) {
        const auto kind = sends == Sends::Camera ? VideoKind::Camera : VideoKind::Screen;
        // There may be no video of this peer at first, so that is checked before asking it for a
        // picture. Looking every millisecond keeps the figure exact to about that.
        while (!call->video(peer, kind) || !call->video(peer, kind)->newer_than(0, {}))
            std::this_thread::sleep_for(1ms);
        say_time();
    }
    // The cost is measured once everybody is heard, such as 3 others in a call of 4.
    reports->expect<call_report::Levels>([&](const auto& levels) { return heard(levels) == others; });
    const auto before = processor_seconds();
    std::this_thread::sleep_for(measured_for);
    // For example, 1.5 s of processor time within these 5 s are 0.30 of a core; several threads
    // can bring it above 1.
    say((processor_seconds() - before) / std::chrono::duration<double>(measured_for).count());
    say(memory());
    ::pause();
}

void measure(const std::string& server, int people, Sends sends, std::string_view what) {
    const auto room = Room::generate(false).link();
    const auto person = [&] { take_part(server, room, sends, people - 1); };
    std::deque<Worker> callers;
    // Counting from 1 leaves out the person who answers: 4 people are 3 callers and one more.
    for (int i = 1; i < people; ++i)
        callers.emplace_back(person);
    std::this_thread::sleep_for(1s);
    Worker answers(person);
    const auto sound = answers.number();
    // With sound only, no picture time is said, and asking for one would take the processor figure
    // in its place.
    const auto picture = sends == Sends::Sound ? 0 : answers.number();
    const auto processor = answers.number(), megabytes = answers.number();
    for (const auto& caller : callers)
        caller.stop();
    fmt::print("{} people, {:24} sound after {:4.0f} ms, {}{:5.2f} of a core, {:4.0f} MB\n", people, what,
               sound, picture > 0 ? fmt::format("picture after {:4.0f} ms, ", picture) : "", processor,
               megabytes);
    std::fflush(stdout);
}

void measure_direct_calls(const std::string& url) {
    for (const int people : {2, 4}) {
        measure(url, people, Sends::Sound, "sound only");
        measure(url, people, Sends::Camera, "cameras of 640 x 480");
        measure(url, people, Sends::Screen, "shared screens");
    }
}

/// Everything, or only "direct-calls", "files", "server-calls" or "sharing": all of it takes minutes.
/// "switching" is only done on request, for as many minutes.
void measure_all(std::string_view only, int minutes) {
    // An empty word selects every section that is checked this way; switching compares the word
    // itself, so it has to be named.
    const auto is_wanted = [&](std::string_view part) { return only.empty() || only == part; };
    const TemporaryFolder folder;
    // The limit of 86,400,000 ms is a whole day. The folder is declared before the server so that
    // it outlives it.
    Worker server([&] {
        // Here, server calls have no host.
        const auto running =
            Server::start({.data = folder.path(), .limits = {.host_return_ms = 86'400'000}}).value();
        say(running->url());
        ::pause();
    });
    // The server says its address once it runs, so no section begins before that.
    const auto url = server.line();
    if (is_wanted("direct-calls"))
        measure_direct_calls(url);
    if (is_wanted("files"))
        measure_files(url);
    if (is_wanted("server-calls"))
        measure_server_calls(server, url);
    if (is_wanted("sharing"))
        measure_sharing(url);
    if (only == "switching")
        measure_switching(server, url, minutes);
}

} // namespace
} // namespace velmo::rtc

int main(int count, char** words) {
    // Without words, everything but switching is measured. A second word that is no number counts
    // as 0 minutes, as atoi has it.
    velmo::rtc::measure_all(count > 1 ? words[1] : "", count > 2 ? std::atoi(words[2]) : 10);
}
