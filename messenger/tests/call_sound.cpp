/*
 * Runs calls and voice channels against test sound servers and a test camera, and checks what is
 * heard, recorded, shared and reported when devices are missing, muted or lost. Where sound must
 * really travel between two people, one user is closed here and reopened by a second run of this
 * same program, which gets its folder, key, server and group through environment variables. Sound
 * is then followed from a beeping speaker through the call to a recording of the far speaker,
 * where the pitch is measured. Changes arrive from other threads or processes, so the tests poll
 * for most results.
 */
#include "platform/sound/call_sound.h"

#include "core/base64url.h"
#include "messenger/calls/own_media.h"
#include "messenger/tests/call_test.h"
#include "messenger/tests/group_test.h"
#include "platform/sound/tests/test_sound_server.h"
#include "platform/sound/tests/test_sounds.h"
#include "rtc/tests/grey_camera.h"

/// Calls with sound devices that are as real as they can be on a computer without any.
namespace velmo {
namespace {

/// Plays beeps that the microphone can hear.
class Beeper {
public:
    explicit Beeper(const std::string& speaker)
        : m_speaker(call_sound().open_speaker(speaker, {}).value()),
          m_thread([this](const std::stop_token& stop) {
              while (!stop.stop_requested())
                  m_speaker->play(next());
          }) {}

private:
    /// 700 Hz, on and off: a steady tone would be filtered out as the noise of a fan.
    std::span<const std::int16_t> next() {
        constexpr std::size_t length = sound_rate / 100;
        // A piece lasts 10 ms, so this gives 250 ms of tone and then 250 ms of silence: pieces 0
        // to 24 sound, 25 to 49 are silent, and piece 60 (60 % 50 = 10) sounds again.
        const bool is_on = m_pieces % 50 < 25;
        for (std::size_t i = 0; i < length; ++i) {
            // Time counts on across pieces, silent ones included, so the wave has no jump where
            // two pieces meet: piece 3 begins at 0.03 s.
            const double moment = double(m_pieces * length + i) / sound_rate;
            // Left and right samples alternate and are equal. The peak of 12000 stays well inside
            // the 16-bit range.
            m_piece[2 * i] = m_piece[2 * i + 1] =
                is_on ? static_cast<std::int16_t>(12000 * std::sin(2 * std::numbers::pi * 700 * moment)) : 0;
        }
        ++m_pieces;
        // The caller gets a view of m_piece, which the next call overwrites.
        return m_piece;
    }

    std::array<std::int16_t, 2 * sound_rate / 100> m_piece{};
    std::size_t m_pieces = 0;
    const std::unique_ptr<OpenSpeaker> m_speaker;
    // Must stay the last member: the thread uses all the others as soon as it starts, and being
    // destroyed first, it is stopped and joined while the speaker still exists.
    const std::jthread m_thread;
};

/// How strong a frequency is in the loudest tenth of a second.
double strength(const Samples& sound, double pitch) {
    constexpr std::size_t window = sound_rate / 10;
    double strongest = 0;
    // Windows don't overlap, and a shorter rest at the end is ignored, so a recording under a
    // tenth of a second gives 0. A beep of 250 ms always covers at least one whole window of 100
    // ms, wherever it begins.
    for (std::size_t at = 0; at + window <= sound.size(); at += window)
        strongest = std::max(strongest, share_of(pitch, std::span(sound).subspan(at, window)));
    return strongest;
}

bool is_heard_at(const std::string& speaker) {
    TestRecording recording;
    // Declared after the recording it writes to, so that listening ends before the recording is
    // destroyed.
    const auto ear = listen(speaker + "-heard", recording.listener());
    return ear && soon([&] {
               const auto sound = recording.sound();
               // Loudness alone could be noise, so 700 Hz must also stand out from 500 Hz:
               // strengths of 900 and 400 fail, because 900 is not above 1200.
               return strength(sound, 700) > 500 && strength(sound, 700) > 3 * strength(sound, 500);
           });
}

constexpr auto other_folder = "VELMO_TEST_FOLDER", other_key = "VELMO_TEST_KEY",
               other_server = "VELMO_TEST_SERVER", other_group = "VELMO_TEST_GROUP";

/// The other side, which runs as this test in a separate process. It answers and never hangs up.
TEST(OtherPerson, DISABLED_Answers) {
    // Without the variables from move_out() there is nobody to open, for example when someone runs
    // all disabled tests by hand.
    if (!std::getenv(other_folder))
        GTEST_SKIP();
    auto store = Store::open(std::filesystem::path(std::getenv(other_folder)) / "velmo.db",
                             *Secret<32>::from(*b64url_decode(std::getenv(other_key))));
    const auto ben = Messenger::open(std::move(store.value()), std::getenv(other_server)).value();
    ASSERT_TRUE(operations::choose_speaker(*ben, "ear").wait());
    ASSERT_TRUE(operations::choose_microphone(*ben, "mike").wait());
    ben->start();
    // The group decides the role: with it this side joins a voice channel, without it this side
    // waits for a call to answer.
    if (const char* group = std::getenv(other_group)) {
        use_test_tone(440);
        ASSERT_TRUE(operations::join_voice_channel(*ben, group).wait());
    } else {
        while (!views::ringing_call(*ben))
            std::this_thread::sleep_for(1ms);
        ASSERT_TRUE(operations::answer_call(*ben, views::ringing_call(*ben)->id).wait());
    }
    // Keeps the messenger alive for the parent, but a forgotten process still ends after ten
    // minutes.
    std::this_thread::sleep_for(10min);
}

/// Closes somebody here and opens them in a separate process.
ChildProcess move_out(User& user, const Server& server) {
    // Comes first because the new process opens the same database. The variables must be set
    // before the process starts, since it inherits them then.
    user.close();
    ::setenv(other_folder, user.folder().c_str(), 1);
    ::setenv(other_key, b64url(user.key().view()).c_str(), 1);
    ::setenv(other_server, server.url().c_str(), 1);
    return ChildProcess({"/proc/self/exe", "--gtest_also_run_disabled_tests", "--gtest_filter=OtherPerson.*"},
                        "");
}

TEST_F(ChatTest, RealSoundGoesFromMicrophoneToSpeaker) {
    TestSoundServer sound;
    for (const auto* speaker : {"mouth", "ear", "other"})
        sound.add_speaker(speaker);
    const auto other = move_out(ben, *server);
    ASSERT_TRUE(operations::choose_microphone(ada, "mouth-heard").wait());
    // Ada's own output goes to a different speaker than Ben's, so it can't be mistaken for the
    // sound arriving at "ear".
    ASSERT_TRUE(operations::choose_speaker(ada, "other").wait());
    start(ada);
    ASSERT_TRUE(soon([&] { return ada->state().presence.is_online(ben.account()); }));
    ASSERT_TRUE(operations::start_call(ada, chat).wait());
    ada.expect<events::CallConnected>();

    const Beeper beeper("mouth");
    EXPECT_TRUE(is_heard_at("ear"));
    // After this speaker is gone, the desktop decides where the sound goes.
    sound.remove_speaker("ear");
    // The second place is tried only after waiting in vain at the first.
    EXPECT_TRUE(is_heard_at("air") || is_heard_at("other"));
}

TEST_F(ChatTest, NobodyCallsWithoutASpeaker) {
    use_no_sound_server();
    const auto started = operations::start_call(ada, chat).wait();
    EXPECT_EQ(started.error(), MessengerError(MessengerError::Failed, "webrtc: no audio device"));
    EXPECT_FALSE(views::call(ada));

    // Without a microphone it is still possible to listen.
    TestSoundServer sound;
    sound.unplug_microphone();
    EXPECT_TRUE(operations::start_call(ada, chat).wait());
    // Reads the call afresh on each poll. As value() needs a call, this also proves that the call
    // outlives the loss of the microphone and of the sound server.
    const auto lacks_microphone = [&] { return views::call(ada).value().lacks_microphone; };
    EXPECT_TRUE(soon(lacks_microphone));
    sound.plug_in_microphone();
    EXPECT_TRUE(soon([&] { return !lacks_microphone(); }));
    sound.stop();
    EXPECT_TRUE(soon(lacks_microphone));
}

TEST_F(ChatTest, NobodyIsRecordedWhoIsMuted) {
    const TestSoundServer sound;
    ASSERT_TRUE(operations::start_call(ada, chat).wait());
    for (const bool on : {true, false, true}) {
        ASSERT_TRUE(operations::set_microphone(ada, on).wait());
        EXPECT_TRUE(soon([&] { return sound.is_recording() == on; })) << on;
    }
    // The loop ended with the microphone on, so it is leaving that has to stop the recording.
    ASSERT_TRUE(operations::leave_call(ada).wait());
    EXPECT_TRUE(soon([&] { return !sound.is_recording(); }));
}

TEST_F(ChatTest, SharingAWindowNeverSharesTheSoundOfOthers) {
    const TestSoundServer sound;
    ASSERT_TRUE(operations::start_call(ada, chat).wait());
    // Pretends that a window is shared: the state gets its name here, and the test pattern below
    // makes the screen track run.
    const auto media = ada->state().calls->with([](calls::Table& table) {
        table.current->shown.shared_screen = "window:12345678"; // there is no such window
        return table.current->media;
    });
    auto& screen = *media->tracks.screen;
    screen.start(rtc::start_test_pattern(screen, 64, 36, 5));
    EXPECT_EQ(operations::share_sound(ada).wait().error().kind(), MessengerError::Unsupported);
    EXPECT_FALSE(views::call(ada)->sound);

    // Sharing a screen earlier makes no difference.
    screen.stop();
    // The test leaves the window's name in shared_screen, so a name without a running track must
    // not block the sound.
    EXPECT_TRUE(operations::share_sound(ada).wait());
    EXPECT_TRUE(views::call(ada)->sound);
}

TEST_F(ChatTest, ALostCameraIsTold) {
    TestSoundServer sound;
    rtc::GreyCamera camera;
    EXPECT_EQ(views::call_devices(ada).wait()->cameras.at(0).name, "Grey");
    ASSERT_TRUE(operations::start_call(ada, chat).wait());
    ASSERT_TRUE(operations::set_camera(ada, true).wait());
    EXPECT_TRUE(views::call(ada)->camera);
    camera.refusal = ENODEV;
    EXPECT_EQ(ada.expect<events::CallNotice>().reason, "camera_lost");
    EXPECT_FALSE(views::call(ada)->camera);
    // The camera now refuses as busy rather than as gone, which must fail the request with a
    // readable reason but leave the call running.
    camera.refusal = EBUSY;
    const auto again = operations::set_camera(ada, true).wait();
    EXPECT_EQ(again.error().kind(), MessengerError::Unsupported);
    EXPECT_THAT(again.error().message(), testing::HasSubstr("Another app is using the camera"));
    EXPECT_TRUE(views::call(ada));
}

TEST_F(GroupTest, NobodyEntersAVoiceChannelWithoutASpeaker) {
    use_no_sound_server();
    start_all();
    const auto group = form_group({&ben});
    ASSERT_TRUE(eventually([&] { return ben->state().presence.is_online(ada.account()); }));
    ASSERT_TRUE(
        operations::join_voice_channel(ben, group).wait()); // alone there, he doesn't need a speaker yet
    // Ada has to see Ben in the channel first; otherwise she would join as if alone, and need no
    // speaker either.
    ASSERT_TRUE(eventually([&] { return views::voice_channel(ada, group).members.size() == 1; }));
    EXPECT_EQ(operations::join_voice_channel(ada, group).wait().error(),
              MessengerError(MessengerError::Failed, "webrtc: no audio device"));
    EXPECT_FALSE(views::current_voice_channel(ada));
    // Ben drops out too, although his own joining had succeeded.
    EXPECT_TRUE(eventually([&] { return views::voice_channel(ben, group).members.empty(); }));
}

struct LostMemberTest : GroupTest {
    const TestDevices devices;
};

// Ada is in the channel first and hears the other process before the inner block ends it.
// Afterwards the call must go while her place in the channel stays. The group variable is removed
// at the end, or a later move_out() would join this channel instead of answering a call.
TEST_F(LostMemberTest, NobodyTalksToAMemberWhoseProgramWasKilled) {
    start_all();
    const auto group = form_group({&ben});
    ASSERT_TRUE(operations::join_voice_channel(ada, group).wait());
    ::setenv(other_group, group.c_str(), 1);
    {
        const auto other = move_out(ben, *server);
        ASSERT_TRUE(eventually([&] { return hears(ada, 1); }));
    }
    EXPECT_TRUE(eventually([&] { return !views::call(ada); }));
    EXPECT_TRUE(views::voice_channel(ada, group).joined);
    ::unsetenv(other_group);
}

} // namespace
} // namespace velmo
