#include "rtc/tests/server_call_test.h"
#include "rtc/tests/tunnel.h"

#include <filesystem>
#include <sched.h>

namespace velmo::rtc {
namespace {

using namespace call_report;

TEST_F(ServerCallTest, PeopleHearAndSeeEachOther) {
    Guest ann(pool, server->url(), room, 440), ben(pool, server->url(), room, 660);
    const auto ann_id = ann.joined(), ben_id = ben.joined();
    EXPECT_EQ(ann.expect<PeerName>().name, "Singer of 660");
    EXPECT_TRUE(ben.expect<PeerMic>().on);
    ann.expect_voices(1);
    ben.expect_voices(1);

    ann.media.camera->start(start_test_pattern(*ann.media.camera, 640, 480, 15));
    ann.call->camera_changed();
    ann.media.screen->start(start_test_pattern(*ann.media.screen, 1280, 720, 15));
    ann.call->screen_changed({1280, 15});
    EXPECT_EQ(ben.expect<PeerScreen>().peer, ann_id);
    const auto [blue, green, red] = colour_of(*ben.call, ann_id, VideoKind::Camera, 640, 480, true);
    EXPECT_GT(red, green); // the pattern is reddish
    EXPECT_GT(red, blue);
    colour_of(*ben.call, ann_id, VideoKind::Screen, 1280, 720, true);

    // Once the server has received reports about a track, its packets no longer say where they belong, and
    // neither do those of the next track.
    EXPECT_TRUE(hears_on(ben));
    ann.media.screen->stop();
    ann.call->screen_changed({1280, 15});
    EXPECT_FALSE(ben.expect<PeerScreen>().on);
    ann.media.screen->start(start_test_pattern(*ann.media.screen, 360, 160, 15)); // a small window
    ann.call->screen_changed({1920, 15});
    EXPECT_TRUE(ben.expect<PeerScreen>().on);
    colour_of(*ben.call, ann_id, VideoKind::Screen, 360, 160);
    // Each time leaves a section behind in her description.
    for (int i = 0; i < 4; ++i) {
        ann.call->screen_changed({1280, 15});
        EXPECT_FALSE(ben.expect<PeerScreen>().on);
        EXPECT_TRUE(ben.expect<PeerScreen>().on);
    }
    colour_of(*ben.call, ann_id, VideoKind::Screen, 360, 160);

    ann.media.camera->stop();
    ann.call->camera_changed();
    ben.expect<PeerVideo>([](const auto& video) { return video.kind == VideoKind::Camera && !video.on; });

    ann.call->set_microphone(false);
    EXPECT_FALSE(ben.expect<PeerMic>().on);
    ann.call->tell(call_message::Chat{.id = "1", .text = "not a caption"});
    ann.call->tell(call_message::Caption{7, "hello", true});
    const auto caption = ben.expect<Caption>();
    EXPECT_EQ(caption.peer, ann_id);
    EXPECT_EQ(caption.text, "hello");
    EXPECT_EQ(caption.line, 7);

    ben.call.reset();
    EXPECT_EQ(ann.expect<PeerLeft>().peer, ben_id);
}

/// Measures what this process plays, separately for each ear.
class Ears : public Speaker {
public:
    /// How much louder the left channel is.
    float difference() { return left.reset() - right.reset(); }

private:
    bool play(std::span<const std::int16_t> samples) override {
        std::array<std::int16_t, frame_length> one{};
        for (auto* side : {&left, &right}) {
            for (std::size_t i = 0; i < one.size(); ++i)
                one[i] = samples[2 * i + (side == &right)];
            side->hear(one);
        }
        return false; // at normal speed
    }

    LevelMeter left, right;
};

/// Plays a tone only in the left ear.
std::jthread play_left(std::shared_ptr<LocalSound> sound) {
    return std::jthread([sound = std::move(sound), tone = Tone(660)](const std::stop_token& stop) mutable {
        for (auto next = std::chrono::steady_clock::now(); !stop.stop_requested(); next += 10ms) {
            StereoFrame frame{};
            const auto samples = tone.next();
            for (std::size_t i = 0; i < samples.size(); ++i)
                frame[2 * i] = samples[i];
            sound->push(frame);
            std::this_thread::sleep_until(next);
        }
    });
}

TEST_F(ServerCallTest, SharedSoundComesInStereoBesideTheVoice) {
    const auto ears = std::make_shared<Ears>();
    set_speaker(ears);
    Guest ann(pool, server->url(), room), ben(pool, server->url(), room);
    ann.call->set_microphone(false); // before she is in the call
    ben.call->set_microphone(false);
    const auto ann_id = ann.joined();
    EXPECT_FALSE(ben.expect<PeerMic>().on);

    auto music = std::make_shared<LocalSound>("velmo-music");
    const auto playing = play_left(music);
    ann.call->share_sound(music, "player");
    const auto shared = ben.expect<PeerMusic>();
    EXPECT_TRUE(shared.on);
    EXPECT_EQ(shared.app, "player");
    ben.expect_voices(1);
    ben.expect<Levels>([&](const auto&) { return ears->difference() > 0.3; });
    ben.call->set_sound_volume(ann_id, 0);
    ann.call->share_sound(nullptr);
    EXPECT_FALSE(ben.expect<PeerMusic>().on);
    set_speaker(nullptr);
}

TEST_F(ServerCallTest, TheHostLocksItRemovesPeopleAndEndsIt) {
    Guest ann(pool, server->url(), room, 440, host_proof()), ben(pool, server->url(), room),
        cleo(pool, server->url(), room);
    ann.joined();
    const auto ben_id = ben.joined();
    cleo.joined();
    server->hooks().set_limit("call_people", 3);
    Guest one_too_many(pool, server->url(), room);
    EXPECT_EQ(one_too_many.expect<Refused>().reason, "full");
    ann.call->lock(true);
    EXPECT_TRUE(ann.expect<Locked>().on);
    Guest late(pool, server->url(), room);
    EXPECT_EQ(late.expect<Refused>().reason, "locked");

    ben.call->end_for_everyone(); // without effect
    ann.call->remove(ben_id);
    EXPECT_EQ(ben.expect<Closed>().reason, "removed");
    cleo.expect<PeerLeft>([&](const auto& left) { return left.peer == ben_id; });
    ann.call->end_for_everyone();
    EXPECT_EQ(ann.expect<Closed>().reason, "ended");
    EXPECT_EQ(cleo.expect<Closed>().reason, "ended");

    Guest too_late(pool, server->url(), room);
    EXPECT_EQ(too_late.expect<Refused>().reason, "not_found");
}

TEST_F(ServerCallTest, GoesOnWithoutTheAccountServer) {
    Tunnel way(server->port());
    const auto url = "ws://127.0.0.1:" + std::to_string(way.port()) + "/ws";
    Guest ann(pool, url, room, 440, host_proof()), ben(pool, server->url(), room);
    ann.joined();
    ann.expect_voices(1);
    ben.expect_voices(1);
    way.set_blocked(true);
    way.cut();
    ann.call->lock(true);
    EXPECT_TRUE(hears_on(ann));
    EXPECT_TRUE(hears_on(ben));
    way.set_blocked(false);
    EXPECT_TRUE(ann.expect<Locked>().on) << "once it went out";
    Guest late(pool, server->url(), room);
    EXPECT_EQ(late.expect<Refused>().reason, "locked");
}

TEST_F(ServerCallTest, GoesOnWithoutSignalling) {
    const auto address = [](std::uint16_t port) { return "ws://127.0.0.1:" + std::to_string(port); };
    Tunnel door(server->call_signal_port()), way(server->port());
    way.replace(address(server->call_signal_port()), address(door.port()));
    Guest ann(pool, address(way.port()) + "/ws", room), ben(pool, server->url(), room);
    const auto ann_id = ann.joined();
    ann.expect_voices(1);
    ben.expect_voices(1);
    door.set_blocked(true);
    door.cut();
    EXPECT_TRUE(hears_on(ann));
    EXPECT_TRUE(hears_on(ben));

    // Changes made in the meantime aren't lost.
    ann.media.camera->start(start_test_pattern(*ann.media.camera, 640, 480, 15));
    ann.call->camera_changed();
    door.set_blocked(false);
    colour_of(*ben.call, ann_id, VideoKind::Camera, 640, 480, true);
    EXPECT_TRUE(hears_on(ann));
}

TEST_F(ServerCallTest, EndsWithItsServer) {
    Guest ann(pool, server->url(), room);
    ann.joined();
    const auto port = server->port(), door = server->call_signal_port(), media = server->call_media();
    server.reset();
    server =
        Server::start({.data = folder.path(), .port = port, .call_signal_port = door, .call_media = media})
            .value();
    EXPECT_EQ(ann.expect<Closed>().reason, "disconnected");
}

TEST_F(ServerCallTest, EndsAtAnyMoment) {
    Guest ann(pool, server->url(), room);
    for (int i = 0; i < 20; ++i) {
        Guest ben(pool, server->url(), room);
        if (i % 4 == 1)
            ben.expect<Link>();
        if (i % 4 == 2)
            ben.joined();
        if (i % 4 == 3)
            ben.expect_voices(1);
    }
    Guest cleo(pool, server->url(), room);
    cleo.expect_voices(1); // nobody is left behind
}

/// Such threads would keep the one that reads the network waiting on a busy PC. Only some users may have
/// them.
TEST_F(ServerCallTest, HasNoThreadsInRealTime) {
    Guest ann(pool, server->url(), room), ben(pool, server->url(), room);
    ann.expect_voices(1);
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task"))
        EXPECT_NE(::sched_getscheduler(std::stoi(thread.path().filename())), SCHED_FIFO);
}

} // namespace
} // namespace velmo::rtc
