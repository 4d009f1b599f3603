/*
 * Measures calls through the server: how long until everyone hears everyone, what the server and
 * one client cost, and how well videos arrive. A worker first opens the room and leaves, then all
 * guests join together. Each guest says its time and, with cameras, two more numbers about the
 * videos later on; measure spends that wait on the processor figures. It must take the numbers in
 * the order in which the guests say them.
 */
#include "net/net_client.h"
#include "rtc/bench/call_sections.h"
#include "rtc/server_call.h"
#include "rtc/tests/caller.h"

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/use_future.hpp>

namespace velmo::rtc {
namespace {

using Clock = std::chrono::steady_clock;
constexpr auto measured_for = 5s;
constexpr int width = 640, height = 480, rate = 15; ///< of the cameras
/// Videos begin small, and grow as far as the line seems to take them.
constexpr auto growing_for = 10s;

std::optional<Video::Frame> newest_picture(const OngoingCall& call, const std::string& peer) {
    const auto video = call.video(peer, VideoKind::Camera);
    return video ? video->newer_than(0, {1, 1}) : std::nullopt;
}

/// Says how many of the others' videos come whole, and how many pictures a second the slowest has.
void watch(const OngoingCall& call, const call_report::Levels& others) {
    std::this_thread::sleep_for(growing_for);
    std::map<std::string, std::uint64_t> before;
    for (const auto& [peer, level] : others.peers)
        if (const auto picture = newest_picture(call, peer))
            before[peer] = picture->number;
    std::this_thread::sleep_for(measured_for);
    int whole = 0;
    std::uint64_t fewest = std::numeric_limits<std::uint64_t>::max();
    for (const auto& [peer, level] : others.peers) {
        const auto picture = newest_picture(call, peer);
        // Numbers 150 and then 225 mean 75 pictures in 5 s, or 15 a second. A peer without a
        // picture at either moment counts as 0, which also brings fewest down to 0.
        const auto came = picture && before.contains(peer) ? picture->number - before[peer] : 0;
        // A count above 0 implies that there is a picture, so its width can be read. A video
        // narrower than 640 isn't whole.
        whole += came > 0 && picture->width == width;
        fewest = std::min(fewest, came);
    }
    say(whole);
    say(static_cast<double>(fewest) / std::chrono::duration<double>(measured_for).count());
}

/// Says when they hear all of the others at once, and with cameras also how their videos come.
void take_part(const std::string& url, const std::string& link, bool camera, int others) {
    boost::asio::thread_pool pool(2);
    CallMedia media;
    const auto voice = sing(media.microphone, 440);
    const auto reports = std::make_shared<Reports>();
    if (camera)
        media.camera->start(start_test_pattern(*media.camera, width, height, rate));
    const auto joined = Clock::now();
    const auto call =
        join_server_call(pool.get_executor(), {.server = url, .room = *parse_room_link(link), .media = media},
                         [reports](CallReport report) { reports->put(std::move(report)); });
    const auto heard = reports->expect<call_report::Levels>([&](const auto& levels) {
        return std::ranges::count_if(levels.peers, [](const auto& peer) { return peer.second > 0.3; }) ==
               others;
    });
    say(std::chrono::duration<double>(Clock::now() - joined).count());
    std::jthread watching;
    // The videos are watched for 15 s in all, so this has a thread of its own while the loop below
    // keeps taking reports. The call and the levels are declared earlier and outlive it.
    if (camera)
        watching = std::jthread([&] { watch(*call, heard); });
    for (;;)
        reports->expect<call_report::Levels>();
}

void measure(const Worker& server, const std::string& url, int people, bool cameras) {
    const auto room = Room::generate(true);
    open_room(url, room);
    // A deque builds each worker in place and doesn't move the others when it grows.
    std::deque<Worker> guests;
    for (int i = 0; i < people; ++i)
        guests.emplace_back([&] { take_part(url, room.link(), cameras, people - 1); });
    double last = 0;
    // The slowest guest decides: 2.1, 3.4 and 2.8 s give 3.4.
    for (auto& guest : guests)
        last = std::max(last, guest.number());

    // The guests wait equally long before they count pictures, so both measurements fall into
    // about the same 5 s.
    if (cameras)
        std::this_thread::sleep_for(growing_for);
    // Only the growth of these totals belongs to the measured time. The first guest stands for all
    // clients.
    const auto server_before = server.processor_seconds(), guest_before = guests[0].processor_seconds();
    std::this_thread::sleep_for(measured_for);
    const auto cores = [](double seconds) {
        return seconds / std::chrono::duration<double>(measured_for).count();
    };
    fmt::print("{:2} people on the server, {:12} all hear all after {:4.1f} s, server {:5.2f} of a core, "
               "{:3.0f} MB, "
               "client {:5.2f} of a core, {:3.0f} MB\n",
               people, cameras ? "with cameras" : "sound only", last,
               cores(server.processor_seconds() - server_before), server.memory(),
               cores(guests[0].processor_seconds() - guest_before), guests[0].memory());
    if (cameras) {
        int whole = 0;
        double slowest = std::numeric_limits<double>::max();
        for (auto& guest : guests) {
            // A guest says its whole videos first and the rate second, so these two reads can't be
            // swapped.
            whole += static_cast<int>(guest.number());
            slowest = std::min(slowest, guest.number());
        }
        // Everyone receives everyone else: 10 people make 90 videos.
        fmt::print("   {} of {} videos whole, the slowest has {:.1f} pictures a second\n", whole,
                   people * (people - 1), slowest);
    }
    std::fflush(stdout);
    for (const auto& guest : guests)
        guest.stop();
}

} // namespace

// The worker that creates the room ends with this function, so its host is gone before the guests
// come.
void open_room(const std::string& url, const Room& room) {
    Worker host([&] {
        boost::asio::thread_pool pool(1);
        NetClient account(pool.get_executor(), url,
                          Identity::from_keys(Secret<32>::random(), Secret<32>::random()));
        account.start();
        while (account.link_state() != LinkState::Online)
            std::this_thread::sleep_for(1ms);
        // The proof is made from the nonce of this session, which is why the host goes online
        // first.
        const auto proof = sign_join(room, account.session_nonce().value());
        const json::Object frame{
            {"t", "call-new"}, {"room", room.id}, {"pub", proof.pub}, {"sig", proof.sig}};
        VERIFY(boost::asio::co_spawn(pool, account.request(frame, 10s), boost::asio::use_future).get());
        say("open");
    });
    // Waiting for the word makes sure that the room exists when this returns.
    host.line();
}

void measure_server_calls(const Worker& server, const std::string& url) {
    measure(server, url, 4, true);
    measure(server, url, 10, true);
    measure(server, url, 20, false);
}

} // namespace velmo::rtc
