/*
 * Tests the sound of calls on a test sound server, with audio that really flows from a speaker or
 * a program to a recording. Since pieces can get lost on a busy machine, the tests wait for a
 * condition and compare frequencies rather than samples. One test follows a speaker to a
 * microphone until the server stops, the other separates this process's sound from that of other
 * programs.
 */
#include "platform/sound/call_sound.h"

#include "platform/sound/microphone.h"
#include "platform/sound/tests/test_sound_server.h"
#include "platform/sound/tests/test_sounds.h"

#include <gmock/gmock.h>
#include <unistd.h>

namespace velmo {
namespace {

using testing::IsEmpty;

/// Plays a steady tone on a speaker until the condition is met. False when the speaker is gone, or after a
/// minute.
bool play_until(OpenSpeaker& speaker, const std::function<bool()>& condition) {
    constexpr std::size_t length = sound_rate / 100;
    // 10 ms in stereo: 480 frames, so 960 values, with the same sample left and right.
    std::array<std::int16_t, 2 * length> piece{};
    // Five periods in 480 frames are 96 frames each, and 48'000 / 96 is 500 Hz. Whole periods let
    // the piece repeat without a jump.
    for (std::size_t i = 0; i < length; ++i) // 500 Hz: exactly five periods
        piece[2 * i] = piece[2 * i + 1] =
            static_cast<std::int16_t>(9000 * std::sin(2 * std::numbers::pi * 5 * i / length));
    const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    while (!condition())
        if (std::chrono::steady_clock::now() > end || !speaker.play(piece))
            return false;
    return true;
}

/// The left channel of a stereo recording.
Samples left_of(const Samples& stereo) {
    Samples left;
    // An incomplete last frame is left out: {1, 2, 3, 4, 5} gives {1, 3}.
    for (std::size_t i = 0; i + 1 < stereo.size(); i += 2)
        left.push_back(stereo[i]);
    return left;
}

TEST(CallSound, PlaysWhatAMicrophoneHears) {
    TestSoundServer server;
    const auto devices = call_sound().devices({});
    ASSERT_TRUE(devices) << devices.error();
    ASSERT_EQ(devices->speakers.size(), 1);
    EXPECT_EQ(devices->speakers[0].id, "air");
    EXPECT_EQ(devices->speaker, "air");
    EXPECT_EQ(devices->speakers[0].format, SoundFormat(44'100, 2, 16, false)); // PulseAudio's default format
    EXPECT_THAT(devices->server, testing::StartsWith("pulseaudio "));
    ASSERT_EQ(devices->microphones.size(), 1); // the monitor of a speaker isn't a microphone
    EXPECT_EQ(devices->microphone, "mike");

    TestRecording recording;
    const auto microphone = listen({}, recording.listener());
    ASSERT_TRUE(microphone) << microphone.error();
    // An unknown speaker isn't an error; another one is expected to take its place.
    const auto speaker = call_sound().open_speaker("unplugged long ago", {});
    ASSERT_TRUE(speaker) << speaker.error();
    // A busy machine swallows some sound now and then, but not all the time.
    const auto hears_all = [&] {
        auto sound = recording.sound();
        if (sound.size() <= sound_rate)
            return false;
        // Keeps the last 24'000 samples, which hold 250 periods, so that trouble at the beginning
        // doesn't count for long.
        sound.erase(sound.begin(), sound.end() - sound_rate / 2);
        return std::abs(frequency_of(sound) - 500) < 10;
    };
    ASSERT_TRUE(play_until(**speaker, hears_all));

    server.stop();
    // The condition is never met, so this ends when the speaker fails or the minute is over. The
    // next line tells which.
    EXPECT_FALSE(play_until(**speaker, [] { return false; }));
    EXPECT_TRUE((*speaker)->is_gone());
    EXPECT_FALSE(call_sound().open_speaker({}, {}));
    EXPECT_FALSE(call_sound().devices({}));
}

TEST(CallSound, OverhearsTheProgramsThatAreWanted) {
    const TestSoundServer server;
    const auto own = static_cast<std::uint32_t>(::getpid());
    TestRecording ours, others;
    const auto overhear = [](TestRecording& recording, auto is_wanted) {
        return call_sound().overhear(is_wanted, recording.listener(), {}).value();
    };
    // Played by this process, so it belongs to the first recording and must be missing from the
    // second.
    const auto first = sound_server().play(std::make_unique<Tone>(440, 60s, sound_rate));
    const auto us = overhear(ours, [&](std::uint32_t process) { return process == own; });
    const auto them = overhear(others, [&](std::uint32_t process) { return process != own; });
    // On a busy machine, the beginning may have gaps.
    EXPECT_TRUE(soon([&] {
        const auto heard = left_of(ours.sound());
        return heard.size() > sound_rate &&
               std::abs(frequency_of({heard.end() - sound_rate / 2, heard.end()}) - 440) < 10;
    }));
    EXPECT_THAT(others.sound(), IsEmpty());
    // Samples did arrive, so the emptiness above means silence and not a recording that never ran.
    EXPECT_GT(others.size(), sound_rate);
    EXPECT_THAT(call_sound().programs({}).value(), IsEmpty());

    // Another program starts later.
    const ChildProcess player({"sh", "-c", "tr '\\0' '\\20' </dev/zero | exec pacat --raw"}, "");
    // The command turns zero bytes into octal 20, which makes each 16-bit sample 0x1010, or 4112:
    // a constant level that isn't silence.
    ASSERT_TRUE(soon([&] { return others.sound().size() > sound_rate; }));
    const auto programs = call_sound().programs({}).value();
    ASSERT_EQ(programs.size(), 1);
    EXPECT_EQ(programs[0].name, "pacat");
    EXPECT_TRUE(programs[0].playing);
}

} // namespace
} // namespace velmo
