#include "rtc/bench/server_calls.h"

#include "net/net_client.h"
#include "rtc/server_call.h"
#include "rtc/tests/caller.h"

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/use_future.hpp>

namespace velmo::rtc {
namespace {

using Clock = std::chrono::steady_clock;
constexpr auto measured_for = 5s;

/// Opens a room for a call, and keeps nothing else.
void open_room(const std::string& url, const Room& room) {
    boost::asio::thread_pool pool(1);
    NetClient account(pool.get_executor(), url,
                      Identity::from_keys(Secret<32>::random(), Secret<32>::random()));
    account.start();
    while (account.link_state() != LinkState::Online)
        std::this_thread::sleep_for(1ms);
    const auto proof = sign_join(room, account.session_nonce().value());
    const json::Object frame{{"t", "call-new"}, {"room", room.id}, {"pub", proof.pub}, {"sig", proof.sig}};
    VERIFY(boost::asio::co_spawn(pool, account.request(frame, 10s), boost::asio::use_future).get());
}

/// Says when they hear all of the others at once.
void take_part(const std::string& url, const std::string& link, bool camera, int others) {
    boost::asio::thread_pool pool(2);
    CallMedia media;
    const auto voice = sing(media.microphone, 440);
    const auto reports = std::make_shared<Reports>();
    if (camera)
        media.camera->start(start_test_pattern(*media.camera, 640, 480, 15));
    const auto joined = Clock::now();
    const ServerCall call(pool.get_executor(),
                          {.server = url, .room = *parse_room_link(link), .media = media},
                          [reports](CallReport report) { reports->put(std::move(report)); });
    reports->expect<call_report::Levels>([&](const auto& levels) {
        return std::ranges::count_if(levels.peers, [](const auto& peer) { return peer.second > 0.3; }) ==
               others;
    });
    say(std::chrono::duration<double>(Clock::now() - joined).count());
    for (;;)
        reports->expect<call_report::Levels>();
}

void measure(const Worker& server, const std::string& url, int people, bool cameras) {
    const auto room = Room::generate(true);
    Worker host([&] {
        open_room(url, room);
        say("open");
    });
    host.line();
    std::deque<Worker> guests;
    for (int i = 0; i < people; ++i)
        guests.emplace_back([&] { take_part(url, room.link(), cameras, people - 1); });
    double last = 0;
    for (auto& guest : guests)
        last = std::max(last, guest.number());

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
    std::fflush(stdout);
    for (const auto& guest : guests)
        guest.stop();
}

} // namespace

void measure_server_calls(const Worker& server, const std::string& url) {
    measure(server, url, 4, true);
    measure(server, url, 10, true);
    measure(server, url, 20, false);
}

} // namespace velmo::rtc
