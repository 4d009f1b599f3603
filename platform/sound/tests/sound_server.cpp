/*
 * Tests playing and recording together: what sound_server() plays is heard again through a
 * recording, and its length and frequency are compared. Other tests unplug the microphone, stop
 * the server or replace it with one that doesn't answer, and check that both sides find out. The
 * states change on other threads, so the tests wait for them with soon(). The last two tests are
 * about the synthetic tone that can stand in for a microphone.
 */
#include "platform/sound/microphone.h"
#include "platform/sound/own_sounds.h"
#include "platform/sound/tests/test_sound_server.h"
#include "platform/sound/tests/test_sounds.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <future>
#include <sys/socket.h>
#include <sys/un.h>

namespace velmo {
namespace {

TEST(SoundServer, MicrophoneHearsAllThatPlays) {
    const TestSoundServer server;
    TestRecording recording;
    const auto microphone = listen({}, recording.listener());
    ASSERT_TRUE(microphone) << microphone.error();

    // The second rate differs from the microphone's, so the sound has to be converted on the way.
    // With a wrong rate, its frequency would be off.
    for (const int rate : {sound_rate, 8000}) {
        const auto playback = sound_server().play(std::make_unique<Tone>(440, 700ms, rate));
        ASSERT_TRUE(soon([&] { return playback->state() == Playback::State::Ended; }));
        // After the end, this is exactly what was written: 5'600 samples at 8'000 Hz are 0.7 s.
        EXPECT_NEAR(playback->heard().count(), 0.7, 0.01);
    }
    // Both were played to their end, one after the other.
    ASSERT_TRUE(soon([&] { return recording.sound().size() >= 1.39 * sound_rate; }));
    const Samples sound = recording.sound();
    // The first half second lies within the first tone, and the last half second within the
    // second.
    EXPECT_NEAR(frequency_of({sound.begin(), sound.begin() + sound_rate / 2}), 440, 10);
    EXPECT_NEAR(frequency_of({sound.end() - sound_rate / 2, sound.end()}), 440, 10);
    EXPECT_FALSE(recording.ended);
}

TEST(SoundServer, SoundStopsWhenItsPlaybackIsDestroyed) {
    const TestSoundServer server;
    TestRecording recording;
    const auto microphone = listen({}, recording.listener());
    auto playback = sound_server().play(make_sound(OwnSound::Calling, Repeat::OverAndOver));
    ASSERT_TRUE(
        soon([&] { return playback->state() == Playback::State::Playing && !recording.sound().empty(); }));
    playback.reset();
    const auto heard = recording.size();
    // Waits for another second of recording, in which the sound would go on if destroying the
    // playback didn't stop it.
    ASSERT_TRUE(soon([&] { return recording.size() > heard + sound_rate; }));
    // Silence counts in size() but not in sound(). Up to half a second may still have been on its
    // way.
    EXPECT_LT(recording.sound().size(), heard + sound_rate / 2);
}

TEST(SoundServer, SaysWhenTheMicrophoneIsUnplugged) {
    TestSoundServer server;
    TestRecording recording;
    // The unknown name is answered with the default microphone, so this succeeds.
    auto microphone = listen("no such microphone", recording.listener());
    ASSERT_TRUE(microphone) << microphone.error();
    ASSERT_TRUE(soon([&] { return recording.size() > 0; }));
    server.unplug_microphone();
    EXPECT_TRUE(soon([&] { return recording.ended.load(); }));
    // The monitor of a speaker isn't a microphone.
    EXPECT_EQ(listen({}, recording.listener()).error(), "no microphone");
}

TEST(SoundServer, ReportsThatTheServerHasEnded) {
    TestSoundServer server;
    TestRecording recording;
    const auto microphone = listen({}, recording.listener());
    const auto playback = sound_server().play(make_sound(OwnSound::Calling, Repeat::OverAndOver));
    ASSERT_TRUE(soon([&] { return playback->state() == Playback::State::Playing; }));
    server.stop();
    EXPECT_TRUE(soon([&] { return playback->state() == Playback::State::Failed && recording.ended; }));
    EXPECT_EQ(listen({}, recording.listener()).error(), "no microphone");

    // A new server takes its place.
    const TestSoundServer next;
    // Works without any reset, since each sound makes its own connection.
    const auto heard = sound_server().play(make_sound(OwnSound::Message));
    EXPECT_TRUE(soon([&] { return heard->state() == Playback::State::Ended; }));
}

/// Accepts connections and never responds.
class MuteServer {
public:
    MuteServer() {
        const auto path = m_folder.path() / "mute";
        // The path is filled with zeros, which end the name that is copied into it.
        sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
        std::ranges::copy(path.native(), address.sun_path);
        VERIFY(::bind(m_socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0);
        // The system completes connections to a listening socket by itself, up to its backlog, so
        // clients get through although nothing calls accept().
        VERIFY(::listen(m_socket, 8) == 0);
        ::setenv("PULSE_SERVER", ("unix:" + path.native()).c_str(), 1);
    }
    ~MuteServer() { ::close(m_socket); }
    MuteServer(const MuteServer&) = delete;
    MuteServer& operator=(const MuteServer&) = delete;

private:
    TemporaryFolder m_folder;
    int m_socket = ::socket(AF_UNIX, SOCK_STREAM, 0);
};

TEST(SoundServer, MuteServerHoldsUpNobody) {
    const MuteServer server;
    std::stop_source stop;
    // Runs on its own thread because listen() blocks until the stop below.
    auto attempt = std::async(std::launch::async, [&] {
        TestRecording recording;
        return listen({}, recording.listener(), stop.get_token()).has_value();
    });
    const auto playback = sound_server().play(make_sound(OwnSound::Message));
    EXPECT_EQ(playback->state(), Playback::State::Starting);
    stop.request_stop();
    // The stop ends the wait early, which would otherwise last up to 10 seconds.
    EXPECT_FALSE(attempt.get());
    // Nothing reports this failure. It comes from the 5 seconds after which state() gives up on a
    // silent server.
    EXPECT_TRUE(soon([&] { return playback->state() == Playback::State::Failed; }));
}

TEST(TestTone, FollowsTheEnvironment) {
    struct Case {
        const char* text;
        float frequency;
        float in_scripts;
    };
    // Each text is tried without and with a tone set by use_test_tone(). A usable number wins in
    // both cases. Text that isn't a number or is out of range gives 440 Hz alone and otherwise
    // yields to the tone that was set.
    for (const auto& [text, frequency, in_scripts] : std::initializer_list<Case>{
             {"1", usual_test_tone, usual_test_tone},
             {"880", 880, 880},
             {" 1000\n", 1000, 1000},
             {"8.8e2", 880, 880},
             {"19.9", 440, usual_test_tone},
             {"20000.5", 440, usual_test_tone},
             {"", 440, usual_test_tone},
             {"880 Hz", 440, usual_test_tone},
         }) {
        ::setenv("VELMO_SYNTHETIC_AUDIO", text, 1);
        EXPECT_EQ(test_tone(), frequency) << text;
        use_test_tone(usual_test_tone);
        EXPECT_EQ(test_tone(), in_scripts) << text;
        // Takes the tone back, so that the next case starts with the environment alone.
        use_test_tone(0);
    }
    ::unsetenv("VELMO_SYNTHETIC_AUDIO");
    EXPECT_EQ(test_tone(), std::nullopt);
}

TEST(TestTone, IsHeardInRealTimeAndWithoutGaps) {
    // 480 Hz at 48'000 samples a second makes a period of exactly 100 samples, which the
    // comparison at the end relies on.
    use_test_tone(480);
    TestRecording recording;
    const auto start = std::chrono::steady_clock::now();
    {
        const auto microphone = listen({}, recording.listener());
        // The block turns the microphone off before the recording is examined.
        ASSERT_TRUE(soon([&] { return recording.size() >= sound_rate / 2; }));
    }
    use_test_tone(0);
    // 24'000 samples are 500 ms of sound. Arriving much sooner would mean that they weren't made
    // in real time.
    EXPECT_GE(std::chrono::steady_clock::now() - start, 490ms);
    const Samples sound = recording.sound();
    EXPECT_LE(std::ranges::max(sound), 9830);
    // Compares each sample with the one a period before. A gap or a repeated piece would shift the
    // wave and break the match.
    for (std::size_t i = 100; i < sound.size(); ++i)
        ASSERT_NEAR(sound[i], sound[i - 100], 40) << i;
}

} // namespace
} // namespace velmo
