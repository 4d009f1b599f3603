#include "rtc/tests/server_call_test.h"
#include "rtc/tests/tunnel.h"
#include "server/tests/control_client.h"

#include <fmt/format.h>

#include <filesystem>
#include <fstream>
#include <random>
#include <thread>

/// Server calls on a network that is bad or changes.
namespace velmo::rtc {
namespace {

using namespace call_report;

struct BadNetworkTest : ServerCallTest {
    void SetUp() override {
        server.reset();
        server = Server::start({.data = folder.path(), .control_port = 0}).value();
        control.emplace(server->control_port());
        ServerCallTest::SetUp();
    }
    void tell_server(const std::string& command) { ASSERT_EQ((*control)(command), "ok") << command; }

    std::optional<server::test::ControlClient> control;
};

void film(Guest& guest) {
    guest.media.camera->start(start_test_pattern(*guest.media.camera, 640, 480, 15));
    guest.call->camera_changed();
}

/// Waits for this many new pictures from somebody.
bool sees(const Guest& guest, const std::string& peer, int count) {
    std::uint64_t number = 0;
    int seen = 0;
    for (const auto end = std::chrono::steady_clock::now() + 60s; std::chrono::steady_clock::now() < end;) {
        const auto video = guest.call->video(peer, VideoKind::Camera);
        const auto frame = video ? video->newer_than(number, {}) : std::nullopt;
        if (!frame) {
            std::this_thread::sleep_for(5ms);
            continue;
        }
        number = frame->number;
        if (++seen == count)
            return true;
    }
    return false;
}

TEST_F(BadNetworkTest, SoundAndPicturesGoOnWhenPacketsGetLost) {
    Guest ann(pool, server->url(), room), ben(pool, server->url(), room);
    film(ann);
    const auto ann_id = ann.joined();
    ann.expect_voices(1);
    ben.expect_voices(1);
    tell_server("call-loss 10");
    EXPECT_TRUE(hears_on(ann));
    EXPECT_TRUE(hears_on(ben));
    EXPECT_TRUE(sees(ben, ann_id, 30));
}

/// Of which size the pictures are depends on how busy this machine is, too.
TEST_F(BadNetworkTest, ANarrowLineStillHasSoundAndPictures) {
    Guest ann(pool, server->url(), room), ben(pool, server->url(), room), cleo(pool, server->url(), room);
    film(ann);
    film(ben);
    const auto ann_id = ann.joined(), ben_id = ben.joined(), cleo_id = cleo.joined();
    ASSERT_TRUE(sees(cleo, ann_id, 1));
    tell_server("call-line " + cleo_id + " 400");
    EXPECT_TRUE(sees(cleo, ann_id, 30) || sees(cleo, ben_id, 30));
    EXPECT_TRUE(hears_on(cleo));
}

/// Checks that somebody can be heard and was never considered gone.
void is_still_there(Guest& speaker, Guest& listener) {
    speaker.call->tell(call_message::Caption{1, "still there", true});
    const auto report = listener.expect_first<Caption, PeerLeft>();
    EXPECT_TRUE(std::holds_alternative<Caption>(report));
}

TEST_F(BadNetworkTest, PeopleComeBackWhenTheirFirstTokenHasExpired) {
    Guest ann(pool, server->url(), room), ben(pool, server->url(), room);
    const auto ann_id = ann.joined();
    ann.expect_voices(1);
    ben.expect_voices(1);
    tell_server("call-outdate");
    // Once she has received this, she also has her new token.
    ben.call->set_microphone(false);
    EXPECT_FALSE(ann.expect<PeerMic>([](const auto& mic) { return !mic.on; }).on);
    tell_server("call-break " + ann_id);
    ann.call->set_microphone(false);
    EXPECT_FALSE(ben.expect<PeerMic>([](const auto& mic) { return !mic.on; }).on) << "on the new connection";
    is_still_there(ann, ben);
}

/// As when a laptop switches networks: its signalling connection breaks too, or only seems to be open.
TEST_F(BadNetworkTest, PeopleComeBackFromAnotherNetwork) {
    Guest ann(pool, server->url(), room), ben(pool, server->url(), room);
    const auto ann_id = ann.joined();
    ann.expect_voices(1);
    ben.expect_voices(1);
    for (const bool door_breaks : {true, false}) {
        tell_server("call-move " + ann_id);
        if (door_breaks)
            tell_server("call-break " + ann_id);
        for (int i = 0; i < 10; ++i) { // by then, everything that was on its way has been played
            ann.expect<Levels>();
            ben.expect<Levels>();
        }
        ann.expect_voices(1);
        ben.expect_voices(1);
        is_still_there(ann, ben);
    }
}

TEST_F(BadNetworkTest, SaysWhileNobodyCanBeHeard) {
    Tunnel way(server->port()), door(server->call_signal_port());
    way.replace(fmt::format(":{}", server->call_signal_port()), fmt::format(":{}", door.port()));
    Guest ann(pool, server->url(), room), ben(pool, fmt::format("ws://127.0.0.1:{}/ws", way.port()), room);
    const auto ben_id = ben.joined();
    ann.expect_voices(1);
    ben.expect_voices(1);
    door.set_blocked(true);
    door.cut();
    // His connections may still find a way that they haven't used before.
    auto report = ben.expect_first<Link, Levels>();
    for (int i = 0; i < 500 && std::holds_alternative<Levels>(report); ++i) {
        (*control)("call-move " + ben_id);
        report = ben.expect_first<Link, Levels>();
    }
    EXPECT_EQ(std::get<Link>(report).state, RoomState::Connecting);
    door.set_blocked(false);
    EXPECT_EQ(ben.expect<Link>().state, RoomState::Joined);
}

TEST_F(ServerCallTest, WhoLeavesMeanwhileIsGoneForThoseWhoComeBack) {
    Tunnel way(server->port()), door(server->call_signal_port());
    way.replace(fmt::format(":{}", server->call_signal_port()), fmt::format(":{}", door.port()));
    Guest ann(pool, server->url(), room), ben(pool, fmt::format("ws://127.0.0.1:{}/ws", way.port()), room);
    const auto ann_id = ann.joined();
    ben.expect_voices(1);
    door.set_blocked(true);
    door.cut();
    ann.call.reset();
    std::this_thread::sleep_for(1s);
    door.set_blocked(false);
    EXPECT_EQ(ben.expect<PeerLeft>().peer, ann_id);
}

/// Two contradictory offers, the second of which makes the library close its connection.
TEST_F(ServerCallTest, GoesOnAfterAnOfferWithoutAnswer) {
    Tunnel way(server->port()), door(server->call_signal_port());
    way.replace(fmt::format(":{}", server->call_signal_port()), fmt::format(":{}", door.port()));
    Guest ann(pool, server->url(), room), ben(pool, fmt::format("ws://127.0.0.1:{}/ws", way.port()), room);
    const auto ann_id = ann.joined();
    ben.expect_voices(1);
    door.set_blocked(true);
    door.replace("a=setup:actpass\r\na=candidate:1 ", "a=setup:active\r\na=candidate:11 ");
    film(ann);
    std::this_thread::sleep_for(2s);
    door.replace("", "");
    door.set_blocked(false);
    EXPECT_TRUE(sees(ben, ann_id, 10));
    EXPECT_TRUE(hears_on(ben));
}

TEST_F(ServerCallTest, PausesBetweenWaysBackThatBreakAtOnce) {
    Tunnel way(server->port()), door(server->call_signal_port());
    way.replace(fmt::format(":{}", server->call_signal_port()), fmt::format(":{}", door.port()));
    Guest ann(pool, server->url(), room), ben(pool, fmt::format("ws://127.0.0.1:{}/ws", way.port()), room);
    ben.expect_voices(1);
    for (int i = 0; i < 50; ++i) {
        door.cut();
        std::this_thread::sleep_for(100ms);
    }
    EXPECT_LT(door.count(), 10);
    EXPECT_TRUE(hears_on(ben));
}

/// As after a change of the network.
TEST_F(ServerCallTest, ReplacesASignallingConnectionThatFellSilent) {
    Tunnel way(server->port()), door(server->call_signal_port());
    way.replace(fmt::format(":{}", server->call_signal_port()), fmt::format(":{}", door.port()));
    Guest ann(pool, server->url(), room), ben(pool, fmt::format("ws://127.0.0.1:{}/ws", way.port()), room);
    ann.expect_voices(1);
    ben.expect_voices(1);
    door.silence();
    ben.call->set_microphone(false);
    EXPECT_FALSE(ann.expect<PeerMic>([](const auto& mic) { return !mic.on; }).on);
}

TEST_F(ServerCallTest, SaysSoonThatNothingGetsThrough) {
    Tunnel way(server->port()), door(server->call_signal_port());
    way.replace(fmt::format(":{}", server->call_signal_port()), fmt::format(":{}", door.port()));
    door.replace(" 127.0.0.1 ", " 127.9.9.9 "); // where the server isn't
    Guest ann(pool, fmt::format("ws://127.0.0.1:{}/ws", way.port()), room);
    EXPECT_EQ(ann.expect<Refused>().reason, "connect");
}

/// Other programs on LiveKit needn't say what is what.
TEST_F(ServerCallTest, AVideoThatClaimsToBeAMicrophoneReplacesNoVoice) {
    Tunnel way(server->port()), door(server->call_signal_port());
    way.replace(fmt::format(":{}", server->call_signal_port()), fmt::format(":{}", door.port()));
    door.replace("\x48\x01", "\x48\x02"); // a camera becomes a microphone
    Guest ann(pool, server->url(), room), ben(pool, fmt::format("ws://127.0.0.1:{}/ws", way.port()), room);
    ben.expect_voices(1);
    film(ann);
    EXPECT_TRUE(ben.expect<PeerVideo>().on);
    EXPECT_TRUE(hears_on(ben));
}

/// Each costs a thread and much memory.
int encoders() {
    int count = 0;
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
        std::string name;
        std::getline(std::ifstream(thread.path() / "comm"), name);
        count += name == "EncoderQueue";
    }
    return count;
}

/// LiveKit overlooks what comes in a section that had another track before: here, such an offer is spoilt.
/// Our own server doesn't even need an offer, so each is spoilt.
TEST_F(ServerCallTest, SharesAgainInAWayThatTheServerUnderstands) {
    struct Case {
        std::string told, heard; ///< whether the server lets tracks begin again
        std::string answer, spoilt;
    };
    const std::string yes = "\xC0\x3E\x01", no("\xC0\x3E\x00", 3);
    for (const auto& [told, heard, answer, spoilt] :
         {Case{yes, no, "m=video 0 ", "m=spoilt0 "}, Case{yes, yes, "m=video ", "m=spoilt"}}) {
        Tunnel way(server->port()), door(server->call_signal_port());
        way.replace(fmt::format(":{}", server->call_signal_port()), fmt::format(":{}", door.port()));
        door.replace(told, heard);
        Guest ann(pool, fmt::format("ws://127.0.0.1:{}/ws", way.port()), room),
            ben(pool, server->url(), room);
        const auto ann_id = ann.joined();
        const auto share = [&](const char* program, int width) {
            ann.media.screen->start(start_test_pattern(*ann.media.screen, width, 360, 15));
            ann.call->screen_changed({1280, 15});
            EXPECT_TRUE(ben.expect<PeerScreen>([](const auto& screen) { return screen.on; }).on);
            colour_of(*ben.call, ann_id, VideoKind::Screen, width, 360, true);
            ann.call->share_sound(std::make_shared<LocalSound>("velmo-music"), program);
            ben.expect<PeerMusic>([&](const auto& music) { return music.on && music.app == program; });
        };
        share("player", 640);
        door.replace(answer, spoilt);
        for (const int width : {320, 640, 480}) {
            share("browser", width);
            ann.media.screen->stop();
            ann.call->screen_changed({1280, 15});
            EXPECT_FALSE(ben.expect<PeerScreen>([](const auto& screen) { return !screen.on; }).on);
            ann.call->share_sound(nullptr);
            EXPECT_FALSE(ben.expect<PeerMusic>([](const auto& music) { return !music.on; }).on);
        }
        share("player", 320);
        EXPECT_EQ(encoders(), 1);
    }
}

/// Answers and news cross each other, and some get lost.
TEST_F(ServerCallTest, EndsUpAsSwitchedHoweverQuickly) {
    struct Shared {
        bool screen = false, sound = false;
        bool operator==(const Shared&) const = default;
    };
    Tunnel way(server->port()), door(server->call_signal_port());
    way.replace(fmt::format(":{}", server->call_signal_port()), fmt::format(":{}", door.port()));
    Guest ann(pool, fmt::format("ws://127.0.0.1:{}/ws", way.port()), room), ben(pool, server->url(), room);
    ann.joined();
    ben.expect_voices(1);
    std::minstd_rand random(std::random_device{}());
    Shared shared, seen;
    for (int round = 0; round < 8; ++round) {
        for (int i = 0; i < 15; ++i) {
            if (random() % 2 == 0) {
                shared.screen = random() % 2 == 0;
                if (shared.screen)
                    ann.media.screen->start(start_test_pattern(*ann.media.screen, 320, 180, 15));
                else
                    ann.media.screen->stop();
                ann.call->screen_changed({1280, 15});
            } else {
                shared.sound = random() % 2 == 0;
                ann.call->share_sound(shared.sound ? std::make_shared<LocalSound>("velmo-music") : nullptr);
            }
            std::this_thread::sleep_for(std::chrono::milliseconds(random() % 30));
            if (round % 2 == 1 && i == 8)
                door.cut();
        }
        for (int calm = 0; calm < 8;) { // Levels are reported five times a second.
            const auto report = ben.next_report();
            if (const auto* screen = std::get_if<PeerScreen>(&report))
                seen.screen = screen->on;
            else if (const auto* music = std::get_if<PeerMusic>(&report))
                seen.sound = music->on;
            else if (std::holds_alternative<Levels>(report))
                calm = seen == shared ? calm + 1 : 0;
        }
    }
}

TEST_F(ServerCallTest, ReachesItsServerAtAnyOfItsAddresses) {
    struct Case {
        const char* listens;
        const char* reached;
    };
    // A socket for both families opens even where IPv6 is switched off. One for its loopback address doesn't.
    const bool has_ipv6 = Server::start({.data = folder.path() / "trial", .address = "::1"}).has_value();
    for (const auto& [listens, reached] :
         {Case{"0.0.0.0", "127.0.0.2"}, Case{"::", "[::1]"}, Case{"::", "127.0.0.3"}}) {
        if (!has_ipv6 && listens == std::string_view("::"))
            continue;
        server.reset();
        server = Server::start({.data = folder.path(), .address = listens}).value();
        ServerCallTest::SetUp();
        const auto url = fmt::format("ws://{}:{}/ws", reached, server->port());
        Guest ann(pool, url, room), ben(pool, url, room);
        ann.expect_voices(1);
        ben.expect_voices(1);
    }
}

} // namespace
} // namespace velmo::rtc
