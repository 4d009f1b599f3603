#include "messenger/call_media.h"
#include "messenger/tests/files_test.h"
#include "messenger/voice.h"
#include "platform/sound/microphone.h"
#include "platform/sound/tests/test_sound_server.h"

#include <future>

namespace velmo {
namespace {

/// Replaces the microphone with a tone.
struct VoiceNotesTest : FilesTest {
    VoiceNotesTest() { use_test_tone(440); }
    ~VoiceNotesTest() override { use_test_tone(0); }

    void record(double seconds, std::string conversation) {
        ASSERT_TRUE(operations::record_voice_note(ada, std::move(conversation)).wait());
        ASSERT_TRUE(eventually([&] { return views::voice_recording(ada)->seconds >= seconds; }));
    }
};

TEST_F(VoiceNotesTest, AreHeardByTheOtherPerson) {
    start_both();
    const auto question = send(ada, "Can you hear me?");
    record(0.6, chat);
    EXPECT_EQ(views::voice_recording(ada)->conversation, chat);
    ASSERT_TRUE(operations::send_voice_note(ada, question).wait().value());
    EXPECT_FALSE(views::voice_recording(ada));
    EXPECT_EQ(operations::send_voice_note(ada).wait().error(), MessengerError::NotHere);

    const auto find = [&](const User& user) {
        return user.find<std::string>("SELECT id FROM message WHERE fileId IS NOT NULL");
    };
    ASSERT_TRUE(eventually([&] { return find(ben).size() == 1; }));
    const auto message = views::message(ben, find(ben).front()).value();
    EXPECT_EQ(message.reply->id, question);
    EXPECT_EQ(message.file->name, "Voice note.m4a");
    EXPECT_EQ(message.file->mime, "audio/mp4");
    EXPECT_EQ(message.file->kind, FileKind::Voice);
    const double length = message.file->duration.value();
    EXPECT_GE(length, 0.6);

    std::optional<Result<VoiceNote>> note;
    ASSERT_TRUE(eventually([&] {
        note = views::voice_note(ben, message.file->id, 0.3).wait();
        return note->has_value();
    }));
    EXPECT_EQ((*note)->position, 0.3);
    EXPECT_NEAR((*note)->length, length, 0.06);
    Samples sound;
    while ((*note)->sound->read(sound)) {
    }
    EXPECT_NEAR(static_cast<double>(sound.size()) / sound_rate, length - 0.3, 0.08);
    // A note that was stopped just before its end starts from the beginning.
    EXPECT_EQ(views::voice_note(ben, message.file->id, (*note)->length - 0.01).wait()->position, 0);
}

TEST_F(VoiceNotesTest, ShortOnesAreDropped) {
    ASSERT_TRUE(operations::record_voice_note(ada, chat).wait());
    EXPECT_EQ(operations::send_voice_note(ada).wait(), false);
    EXPECT_FALSE(views::voice_recording(ada));
    EXPECT_TRUE(ada.find<std::string>("SELECT id FROM file").empty());
}

TEST_F(VoiceNotesTest, ARecordingThatCantBeSentIsKept) {
    record(0.6, "d:nobody");
    operations::stop_listening(ada);
    ASSERT_TRUE(eventually([&] { return !views::voice_recording(ada)->listening; }));
    const double seconds = views::voice_recording(ada)->seconds;
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(operations::send_voice_note(ada).wait().error(), MessengerError::UnknownConversation);
    ASSERT_TRUE(views::voice_recording(ada));
    EXPECT_EQ(views::voice_recording(ada)->seconds, seconds);

    // A new recording replaces the previous one, and one that isn't wanted any more never starts.
    record(0.1, chat);
    EXPECT_EQ(views::voice_recording(ada)->conversation, chat);
    auto begun = operations::record_voice_note(ada, chat);
    operations::discard_voice_note(ada);
    std::ignore = std::move(begun).wait();
    EXPECT_FALSE(views::voice_recording(ada));
}

TEST_F(VoiceNotesTest, AreSpokenIntoTheMicrophoneOfCalls) {
    use_test_tone(0);
    TestSoundServer sound;
    sound.add_speaker("desk");
    ASSERT_TRUE(operations::choose_microphone(ada, "desk-heard").wait());
    std::promise<void> stopped;
    ASSERT_TRUE(operations::record_voice_note(ada, chat, [&] { stopped.set_value(); }).wait());
    EXPECT_TRUE(views::voice_recording(ada)->listening);
    // Along with the microphone in front of it, but not the system's default one.
    sound.remove_speaker("desk");
    ASSERT_EQ(stopped.get_future().wait_for(std::chrono::seconds(60)), std::future_status::ready);
    EXPECT_FALSE(views::voice_recording(ada)->listening);
}

TEST_F(VoiceNotesTest, NobodyPlaysWhatIsNoSound) {
    start(ada);
    const auto file = send_file(ada, chat, content_of(5000));
    ASSERT_TRUE(becomes(ada, file, FileState::Complete));
    EXPECT_EQ(views::voice_note(ada, file, 0).wait().error().kind(), MessengerError::Unsupported);
    EXPECT_FALSE(views::voice_note(ada, "none", 0).wait());
}

} // namespace
} // namespace velmo
