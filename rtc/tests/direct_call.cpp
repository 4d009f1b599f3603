#include "rtc/camera_feed.h"
#include "rtc/signaling.h"
#include "rtc/tests/caller.h"
#include "rtc/tests/grey_camera.h"
#include "rtc/tests/tunnel.h"

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/use_future.hpp>

#include <filesystem>
#include <linux/filter.h>
#include <sys/socket.h>

namespace velmo::rtc {
namespace {

using namespace call_report;

TEST_F(CallTest, TwoPeopleTalk) {
    Caller ann(pool, *server, room), ben(pool, *server, room);
    const auto ann_id = ben.expect<PeerJoined>().peer, ben_id = ann.expect<PeerJoined>().peer;
    EXPECT_EQ(ben.expect<PeerVerified>().account, ann.identity.account());
    ann.expect_voices(1);
    ben.expect_voices(1);

    ann.call->write("hello");
    EXPECT_EQ(ann.expect<Chat>().text, "hello");
    const auto chat = ben.expect<Chat>();
    EXPECT_EQ(chat.text, "hello");
    EXPECT_EQ(chat.peer, ann_id);

    ann.call->set_microphone(false);
    EXPECT_FALSE(ben.expect<PeerMic>().on);
    ben.expect<Levels>([](const auto& levels) { return levels.peers[0].second == 0; });

    ben.call.reset();
    EXPECT_EQ(ann.expect<PeerLeft>().peer, ben_id);
}

TEST_F(CallTest, CameraAndScreenArriveAsWhatTheyAre) {
    Caller ann(pool, *server, room), ben(pool, *server, room);
    const auto ann_id = ben.expect<PeerJoined>().peer, ben_id = ann.expect<PeerJoined>().peer;
    EXPECT_FALSE(ben.call->video(ann_id, VideoKind::Camera));

    ann.media.camera->start(start_test_pattern(*ann.media.camera, 320, 240, 15));
    ann.media.screen->start(start_test_pattern(*ann.media.screen, 640, 360, 15));
    ann.call->screen_changed({1280, 15});
    EXPECT_TRUE(ben.expect<PeerScreen>().on);
    const auto [blue, green, red] = colour_of(*ben.call, ann_id, VideoKind::Camera, 320, 240);
    EXPECT_GT(red, green); // the pattern is reddish
    EXPECT_GT(red, blue);
    colour_of(*ben.call, ann_id, VideoKind::Screen, 640, 360);
    EXPECT_TRUE(ann.media.camera->preview()->newer_than(0, {}));
    const auto stats = [&](Caller& caller) {
        return boost::asio::co_spawn(pool, caller.call->stats(), boost::asio::use_future).get();
    };
    EXPECT_GT(stats(ben)[ann_id].incoming->bits, 0);
    const auto sent = stats(ann)[ben_id].outgoing;
    EXPECT_EQ(sent->width, 640);
    EXPECT_EQ(sent->codec, "video/VP8");
    EXPECT_EQ(sent->expected_bits, 1'500'000);

    ben.call->watch(ann_id, false);
    EXPECT_EQ(ann.expect<PeerWatch>().peer, ben_id);
    ben.expect<PeerVideo>([](const auto& video) { return video.kind == VideoKind::Screen && !video.on; });
    colour_of(*ben.call, ann_id, VideoKind::Screen, 640, 360); // the last picture remains
    ann.call->screen_changed({1920, 15});
    EXPECT_TRUE(stats(ann)[ben_id].closed) << "another quality doesn't open it again";
    ben.call->watch(ann_id, true);
    ben.expect<PeerVideo>([](const auto& video) { return video.kind == VideoKind::Screen && video.on; });

    ann.media.camera->stop();
    ben.expect<PeerVideo>([](const auto& video) { return video.kind == VideoKind::Camera && !video.on; });
}

TEST_F(CallTest, DarkPicturesHideACameraButNotAScreen) {
    std::string black(GreyCamera::size, '\x80');
    for (std::size_t i = 0; i < black.size(); i += 2)
        black[i] = 16;
    const GreyCamera camera(V4L2_PIX_FMT_YUYV, 2 * GreyCamera::width, black);
    Caller ann(pool, *server, room), ben(pool, *server, room);
    const auto ann_id = ben.expect<PeerJoined>().peer;
    ann.expect<PeerJoined>();
    for (const auto& video : {ann.media.camera, ann.media.screen})
        video->start(start_camera(*video, {}, {}).value());
    ann.call->screen_changed({1280, 15});
    EXPECT_EQ(ben.expect<PeerVideo>().kind, VideoKind::Screen);
    colour_of(*ben.call, ann_id, VideoKind::Screen, 640, 480);
    EXPECT_FALSE(ben.call->video(ann_id, VideoKind::Camera)); // as if it were off
    for (const auto& video : {ann.media.camera, ann.media.screen})
        video->stop(); // before the camera is released
}

TEST_F(CallTest, SharedSoundHasAWayOfItsOwn) {
    Caller ann(pool, *server, room), ben(pool, *server, room);
    ann.expect<PeerJoined>();
    ben.expect<PeerJoined>();
    ann.call->set_microphone(false);
    ben.expect<Levels>([](const auto& levels) { return levels.peers[0].second == 0; });

    auto music = std::make_shared<LocalSound>("velmo-music");
    const auto playing = sing(music, 660, 2);
    ann.call->share_sound(music, "player");
    const auto shared = ben.expect<PeerMusic>();
    EXPECT_TRUE(shared.on);
    EXPECT_EQ(shared.app, "player");
    ben.expect_voices(1);

    ann.call->share_sound(nullptr);
    EXPECT_FALSE(ben.expect<PeerMusic>().on);
    ben.expect<Levels>([](const auto& levels) { return levels.peers[0].second == 0; });
}

TEST_F(CallTest, FourMeetAndAFifthDoesNot) {
    std::deque<Caller> people;
    for (int i = 0; i < 4; ++i)
        people.emplace_back(pool, *server, room, 300 + 100 * i);
    for (auto& person : people)
        person.expect_voices(3);
    Caller fifth(pool, *server, room);
    fifth.expect<Link>([](const auto& link) { return link.state == RoomState::Full; });
}

/// Joins a room and does nothing there.
class Visitor {
public:
    Visitor(boost::asio::thread_pool& pool, const Server& server, const Room& room) {
        while (!m_signaling || m_reports->expect<Link>().state != RoomState::Joined)
            m_signaling.emplace(pool.get_executor(), server.url(), room, random_id(),
                                [reports = m_reports](const RoomEvent& event, std::size_t) {
                                    const auto* state = std::get_if<room_event::State>(&event);
                                    if (state && state->state != RoomState::Connecting)
                                        reports->put(Link{state->state});
                                });
    }

private:
    const std::shared_ptr<Reports> m_reports = std::make_shared<Reports>();
    std::optional<Signaling> m_signaling;
};

TEST_F(CallTest, JoinsWhenThePlaceOfSomebodyWhoOnlyLookedIsFree) {
    std::deque<Visitor> others;
    for (int i = 0; i < 4; ++i)
        others.emplace_back(pool, *server, room);
    Caller ann(pool, *server, room);
    for (int attempt = 0; attempt < 2; ++attempt)
        ann.expect<Link>([](const auto& link) { return link.state == RoomState::Connecting; });
    others.pop_back();
    ann.expect<Link>([](const auto& link) {
        EXPECT_NE(link.state, RoomState::Full);
        return link.state == RoomState::Joined;
    });
}

TEST_F(CallTest, ReturnsToAFullRoomOnceItsOldPlaceIsFree) {
    Tunnel way(server->port());
    Caller ann(pool, "ws://127.0.0.1:" + std::to_string(way.port()) + "/ws", room);
    const auto expect = [&](RoomState state) {
        ann.expect<Link>([&](const auto& link) {
            EXPECT_NE(link.state, RoomState::Full);
            return link.state == state;
        });
    };
    expect(RoomState::Joined);
    std::deque<Visitor> others;
    for (int i = 0; i < 3; ++i)
        others.emplace_back(pool, *server, room);
    way.set_blocked(true);
    way.cut();
    others.emplace_back(pool, *server, room);
    way.set_blocked(false);
    // The room is temporarily full, which is no reason to end the call.
    for (int attempt = 0; attempt < 3; ++attempt)
        expect(RoomState::Connecting);
    others.pop_back();
    expect(RoomState::Joined);
}

TEST_F(CallTest, GoesOnWithoutTheServer) {
    server = nullptr;
    server = Server::start({.data = folder.path()}).value();
    const auto port = server->port();
    Caller ann(pool, *server, room), ben(pool, *server, room);
    ann.expect_voices(1);
    server.reset();
    for (int attempt = 0; attempt < 2; ++attempt)
        ann.expect<Link>([](const auto& link) { return link.state == RoomState::Connecting; });
    ann.expect_voices(1);
    server = Server::start({.data = folder.path(), .port = port}).value();
    ann.expect<PeerJoined>();
    ann.expect_voices(1);
    ben.expect<PeerLeft>();
    ben.expect<PeerJoined>();
    ben.expect_voices(1);
}

/// Signals for people in the room would count as signed with the wrong key.
TEST_F(CallTest, SaysNothingToTheServerBeforeItIsBackInTheRoom) {
    const auto port = server->port();
    Caller ann(pool, *server, room), ben(pool, *server, room);
    ann.expect_voices(1);
    server.reset();
    ann.expect<Link>([](const auto& link) { return link.state == RoomState::Connecting; });
    server = Server::start({.data = folder.path(), .port = port}).value();
    server->hooks().freeze();
    ann.expect<OwnId>(); // she tries to return
    ann.call->share_sound(std::make_shared<LocalSound>("velmo-music"), "player");
    std::this_thread::sleep_for(500ms);
    server->hooks().thaw();
    const auto first = ann.expect_first<Refused, PeerJoined>();
    EXPECT_TRUE(std::holds_alternative<PeerJoined>(first));
}

/// Whatever is sent to this process's present UDP sockets no longer arrives.
void lose_all_paths() {
    sock_filter nothing{BPF_RET | BPF_K, 0, 0, 0};
    const sock_fprog filter{1, &nothing};
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
        const int file = std::stoi(entry.path().filename());
        int type = 0;
        socklen_t size = sizeof(type);
        if (::getsockopt(file, SOL_SOCKET, SO_TYPE, &type, &size) == 0 && type == SOCK_DGRAM)
            ::setsockopt(file, SOL_SOCKET, SO_ATTACH_FILTER, &filter, sizeof(filter));
    }
}

TEST_F(CallTest, FindsAnotherPathWhenTheOldOneIsLost) {
    Caller ann(pool, *server, room), ben(pool, *server, room);
    auto music = std::make_shared<LocalSound>("velmo-music");
    const auto playing = sing(music, 660, 2);
    ann.call->set_microphone(false);
    ann.call->share_sound(music, "player");
    for (auto* person : {&ann, &ben})
        person->expect_voices(1);
    lose_all_paths();
    for (auto* person : {&ann, &ben})
        person->expect_voices(0);
    for (auto* person : {&ann, &ben})
        person->expect_voices(1);
}

TEST_F(CallTest, EndsAtAnyMoment) {
    Caller ann(pool, *server, room);
    for (int i = 0; i < 30; ++i) {
        Caller ben(pool, *server, room);
        if (i % 3 == 1)
            ben.expect<Link>();
        if (i % 3 == 2)
            ben.expect<PeerJoined>();
    }
    Caller cleo(pool, *server, room);
    cleo.expect_voices(1); // nobody is left behind
}

} // namespace
} // namespace velmo::rtc
