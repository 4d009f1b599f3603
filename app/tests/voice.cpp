#include "messenger/voice.h"

#include "app/calls/calls.h"
#include "app/chat/voice_input.h"
#include "app/content/voice_player.h"
#include "app/home/notes_panel.h"
#include "app/locale/texts.h"
#include "app/tests/conversation.h"
#include "messenger/files.h"
#include "platform/sound/microphone.h"
#include "platform/sound/player.h"

#include <cmath>
#include <gmock/gmock.h>

namespace velmo {
namespace {

using testing::ElementsAre;

/// Records a test tone instead of the microphone, and plays everything silently.
struct VoiceTest : testing::Test, Conversation {
    /// Available even while no chat is open.
    ChatView& pane = view();
    VoiceInput& input = *pane.voice_input();
    std::vector<std::string> heard;

    VoiceTest() {
        use_test_tone(440);
        sound_player().play_silently([this](const std::string& what) {
            if (what.starts_with("voice note"))
                heard.push_back(what);
        });
    }
    ~VoiceTest() override {
        use_test_tone(0);
        sound_player().play_silently({});
    }

    void record(double seconds) {
        stage().click("record");
        stage().wait_until([&] { return input.state() == VoiceInput::Recording; });
        stage().wait_until([&] { return views::voice_recording(ada())->seconds >= seconds; });
    }
    std::optional<MessageEntry> newest(const Messenger& messenger) {
        const auto page = views::message_page(messenger, chat(), 1).value();
        return page.empty() ? std::nullopt : std::optional(page.front());
    }
    /// Sends a voice note from Ben and returns the id of its file once it has arrived.
    std::string hear_voice(Bytes content, double seconds) {
        const auto sent = operations::send_file(ben(), chat(),
                                                {.content = std::move(content),
                                                 .name = "Voice note.m4a",
                                                 .kind = FileKind::Voice,
                                                 .duration = seconds})
                              .wait()
                              .value();
        EXPECT_TRUE(eventually([&] {
            const auto message = views::message(ada(), sent);
            return message && ChatFile{std::make_shared<const MessageEntry>(*message)}.is_here();
        }));
        const auto file = views::message(ada(), sent)->file->id;
        stage().wait_until([&] {
            const auto& items = pane.messages()->items();
            return !items.empty() && items.back().message->id == sent &&
                   ChatFile{items.back().message}.is_here() &&
                   stage().shows("voice-" + QString::fromStdString(file));
        });
        return file;
    }
    QString time_of(const std::string& file) {
        return stage().value("voice-time-" + QString::fromStdString(file), "text").toString();
    }
};

} // namespace

TEST_F(VoiceTest, AnswersByKeyboardAlone) {
    const auto question = hear("Can you hear me?");
    pane.composer()->reply(pane.messages()->items().back());
    EXPECT_FALSE(stage().shows("send"));
    record(0.7);
    stage().wait_until([&] { return input.level() > 0.7; });
    stage().expect_accessible();
    stage().picture("voice-recording");
    EXPECT_FALSE(stage().shows("composer"));
    EXPECT_EQ(stage().focus(), "send-voice");
    hand().press_key(Qt::Key_Return, {}, "\r");
    stage().wait_until([&] { return newest(ben().messenger()) && newest(ben().messenger())->file; });
    EXPECT_EQ(newest(ben().messenger())->reply->id, question);
    EXPECT_EQ(stage().focus(), "composer");
    EXPECT_EQ(pane.composer()->task(), Composer::Writing);

    // A cancelled recording leaves nothing behind.
    record(0.1);
    hand().press_key(Qt::Key_Escape);
    EXPECT_EQ(input.state(), VoiceInput::Idle);
    EXPECT_FALSE(views::voice_recording(ada()));
    hand().type("Yes");
    EXPECT_TRUE(stage().shows("send"));
    EXPECT_FALSE(stage().shows("record"));
}

TEST_F(VoiceTest, NoteWaitsInItsChat) {
    record(0.6);
    pane.home().openPage(Home::Contacts);
    pane.home().closePage();
    EXPECT_EQ(input.state(), VoiceInput::Recording);

    pane.home().openChat({});
    EXPECT_EQ(input.state(), VoiceInput::Idle);
    stage().wait_until([&] { return !views::voice_recording(ada())->listening; });
    pane.home().openChat(QString::fromStdString(chat()));
    EXPECT_EQ(input.state(), VoiceInput::Paused);
    EXPECT_EQ(input.time(), format_length(std::floor(views::voice_recording(ada())->seconds)));
    EXPECT_TRUE(stage().shows("recording-stopped"));
    stage().picture("voice-stopped");
    stage().click("send-voice");
    stage().wait_until([&] { return newest(ada()).has_value(); });
    EXPECT_EQ(newest(ada())->file->kind, FileKind::Voice);
}

TEST_F(VoiceTest, ACallPausesTheRecording) {
    record(0.1);
    Call call;
    call.id = "call-1";
    pane.home().calls()->show(call);
    EXPECT_EQ(input.state(), VoiceInput::Paused);
    stage().wait_until([&] { return !views::voice_recording(ada())->listening; });
}

TEST_F(VoiceTest, WhoIsAnsweredWhileTheyRecordTalksIntoNoVoiceNote) {
    Call call;
    call.id = "call-1";
    pane.home().calls()->show(call);
    record(0.1);
    ada().state().emit(events::CallConnected{"call-1"});
    stage().wait_until([&] { return input.state() == VoiceInput::Paused; });
    stage().wait_until([&] { return !views::voice_recording(ada())->listening; });
}

TEST_F(VoiceTest, NoteCanBeCancelledInTheSmallestWindow) {
    stage().window().resize(720, 460);
    record(0.1);
    input.stop();
    stage().picture("voice-small");
    EXPECT_FALSE(stage().value("recording-stopped", "truncated").toBool());
    pane.home().notes()->toggle();
    stage().picture("voice-beside-notes");
    stage().click("recording-cancel");
    EXPECT_EQ(input.state(), VoiceInput::Idle);
    EXPECT_FALSE(newest(ada()));
}

TEST_F(VoiceTest, SaysThatThereIsNoMicrophone) {
    use_test_tone(0);
    ::setenv("PULSE_SERVER", "unix:/nonexistent/velmo", 1);
    stage().click("record");
    stage().wait_until([&] { return !pane.notice().isEmpty(); });
    EXPECT_EQ(pane.notice(), "No voice message can be recorded here: no microphone");
    EXPECT_EQ(input.state(), VoiceInput::Idle);
}

TEST_F(VoiceTest, PlaysAndGoesOnFromWhereItWasStopped) {
    record(1.5);
    stage().click("send-voice");
    stage().wait_until([&] { return newest(ada()) && newest(ada())->file->state == FileState::Complete; });
    const auto own = newest(ada())->file->id;
    const auto file = hear_voice(views::file_content(ada(), own).wait().value(), 75.4);
    EXPECT_EQ(time_of(file), "1:15");
    const QString button = "voice-" + QString::fromStdString(file);

    stage().click(button);
    stage().wait_until([&] { return pane.voice()->position_of(QString::fromStdString(file)) > 0.2; });
    EXPECT_EQ(time_of(file), "0:00 / 1:15");
    stage().picture("voice-playing");
    stage().expect_accessible();
    stage().click(button);
    const auto stopped = pane.voice()->position_of(QString::fromStdString(file));
    EXPECT_EQ(pane.voice()->playing(), "");
    ASSERT_GT(stopped, 0.2);
    stage().click(button);
    stage().wait_until([&] { return !pane.voice()->playing().isEmpty(); });
    ada().state().emit(events::CallConnected{"call-1"});
    stage().wait_until([&] { return pane.voice()->playing().isEmpty(); });
    const auto interrupted = pane.voice()->position_of(QString::fromStdString(file));
    ASSERT_TRUE(interrupted);
    stage().click(button);
    stage().wait_until([&] { return !pane.voice()->playing().isEmpty(); });
    // Let it play to the end.
    stage().wait_until([&] { return pane.voice()->playing().isEmpty(); });
    EXPECT_EQ(time_of(file), "1:15");

    const double length = views::voice_note(ada(), file, 0).wait()->length;
    const auto from = [&](double position) {
        return fmt::format("voice note {} from {:.1f} s of {:.1f} s", file, position, length);
    };
    const auto stop = "voice note " + file + ": stopped";
    EXPECT_THAT(heard, ElementsAre(from(0), stop, from(*stopped), stop, from(*interrupted)));
}

TEST_F(VoiceTest, ManyQuickClicksLeaveNothingPlaying) {
    record(0.6);
    stage().click("send-voice");
    stage().wait_until([&] { return newest(ada()) && newest(ada())->file->state == FileState::Complete; });
    const ChatFile file{std::make_shared<const MessageEntry>(*newest(ada()))};
    pane.voice()->toggle(file);
    pane.voice()->toggle(file);
    pane.voice()->toggle(file);
    pane.home().openChat({});
    // By now, every toggle has got its answer.
    std::ignore = views::voice_note(ada(), file.view().id, 0).wait();
    stage().wait_until([] { return true; });
    EXPECT_EQ(pane.voice()->playing(), "");
    EXPECT_THAT(heard, ElementsAre());
}

TEST_F(VoiceTest, SaysWhatCannotBePlayed) {
    const auto file = hear_voice(Bytes(5000, 'x'), 3);
    stage().click("voice-" + QString::fromStdString(file));
    stage().wait_until([&] { return !pane.notice().isEmpty(); });
    EXPECT_EQ(pane.notice(), "Couldn't play that voice note.");
}

} // namespace velmo
