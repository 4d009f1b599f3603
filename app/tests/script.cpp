/*
 * Drives the app by written steps such as "open:settings" and checks what they print and what they
 * change. A fixture shows Ada's window on a stage; its run() wraps that window in a new main
 * window and a script, handles events until the steps are done, and returns the captured output as
 * one string. The stage and the people outlive a run, so pages, chats and messages carry over to
 * the next run() of the same test, and later runs build on earlier ones. Effects that arrive after
 * the steps are awaited, either by run()'s condition or by the stage. Two tests without a fixture
 * cover the reading of keystrokes and typing into a field.
 */
#include "app/script/script.h"

#include "app/chat/chat_find.h"
#include "app/chat/voice_input.h"
#include "app/script/keystroke.h"
#include "app/tests/group_meeting.h"
#include "app/tests/sample_files.h"
#include "messenger/chats.h"
#include "messenger/messages.h"
#include "platform/file_io.h"

#include <QFocusEvent>
#include <QRegularExpression>

#include <gmock/gmock.h>

namespace velmo {

using testing::HasSubstr;
using testing::internal::CaptureStderr;
using testing::internal::CaptureStdout;
using testing::internal::GetCapturedStderr;
using testing::internal::GetCapturedStdout;

namespace {

// Place is the base fixture and must offer show() and ada. Taking it as a parameter lets one run()
// serve both a talk between two people and a group.
template <class Place> struct ScriptIn : Place {
    // A pointer, since the stage can't be made with the fixture object: it needs the window from
    // show(), which is called after the base's set-up. As a member of the derived struct it is
    // destroyed before the members of Place.
    std::unique_ptr<Stage> stage;

    void SetUp() override {
        Place::SetUp();
        // Place is a template parameter, so its members are found only through this->.
        stage.reset(new Stage(this->show()));
    }
    /// Runs the steps until they are done and the condition holds. Returns what they print, first the answers
    /// and then the errors, without the lines about the tray and the log's complaints about a slow machine.
    std::string
    run(std::vector<std::string> steps, const std::function<bool()>& condition = [] { return true; }) {
        // Capturing starts before the window and the script exist, so what they print while being
        // built counts too. GoogleTest allows one capture per stream at a time, so both must be
        // fetched before the next run().
        CaptureStdout();
        CaptureStderr();
        MainWindow window(stage->window(), this->ada.shell(), this->ada.settings(), true);
        Script script(window, std::move(steps), std::chrono::milliseconds(10));
        script.start();
        // Pending Qt events are handled before each look at the script. The condition isn't asked
        // until the steps are done, so it may rely on what they set up. A timeout is recorded as a
        // failure but doesn't leave the function, so the captures are still ended below.
        EXPECT_TRUE(eventually([&] {
            QCoreApplication::processEvents();
            return script.is_done() && condition();
        }));
        // Fetching ends the capture. The window and the script are destroyed later, on return, so
        // what they print while closing is not in the result.
        auto answers = QString::fromStdString(GetCapturedStdout());
        auto errors = QString::fromStdString(GetCapturedStderr());
        // The dot doesn't match a line break, so the greedy .* stays within its own line and the
        // answers on the lines after it survive.
        static const QRegularExpression tray_lines("{\"tray\":.*}\n");
        // Would match "velmo_store: x kept the database for 120 ms". Such lines come and go with
        // the load of the machine and would break the exact comparisons in the tests.
        static const QRegularExpression slowness("velmo_store: .* kept the database for \\d+ ms\n");
        // The order between the two streams is lost: an error printed before an answer still comes
        // after it here.
        return (answers.remove(tray_lines) + errors.remove(slowness)).toStdString();
    }
};
struct ScriptTest : ScriptIn<Meeting> {};
struct GroupScript : ScriptIn<GroupMeeting> {};

} // namespace

TEST(Keystroke, IsReadAsItIsWritten) {
    // The last column is the text that the key writes: "a" with Shift gives "A", with Control
    // nothing. In "ctrl--" the first dash divides and the second is the key. Qt reports Shift with
    // Tab as Key_Backtab, so that key is expected, with Shift still among the modifiers.
    const std::tuple<const char*, Qt::Key, Qt::KeyboardModifiers, const char*> cases[] = {
        {"ctrl-k", Qt::Key_K, Qt::ControlModifier, ""},
        {"ctrl-shift-g", Qt::Key_G, Qt::ControlModifier | Qt::ShiftModifier, ""},
        {"a", Qt::Key_A, {}, "a"},
        {"shift-a", Qt::Key_A, Qt::ShiftModifier, "A"},
        {"-", Qt::Key_Minus, {}, "-"},
        {"ctrl--", Qt::Key_Minus, Qt::ControlModifier, ""},
        {"shift-tab", Qt::Key_Backtab, Qt::ShiftModifier, ""},
        {"enter", Qt::Key_Return, {}, ""},
        {"space", Qt::Key_Space, {}, " "},
    };
    for (const auto& [text, key, modifiers, writes] : cases) {
        const auto keystroke = parse_keystroke(text);
        // Ends the test here, since the lines below dereference the result.
        ASSERT_TRUE(keystroke) << text;
        EXPECT_EQ(keystroke->key, key) << text;
        EXPECT_EQ(keystroke->modifiers, modifiers) << text;
        EXPECT_EQ(keystroke->text, writes) << text;
    }
    // Refused are an empty text, a modifier without a key, an unknown modifier and two letters at
    // once. Case matters in names: "enter" is a key above, "Enter" is none.
    for (const char* text : {"", "ctrl-", "ctrl", "strg-k", "ctrl-kk", "Enter"})
        EXPECT_FALSE(parse_keystroke(text)) << text;
}

TEST(Hand, WritesWhetherOrNotTheWindowIsInFront) {
    Stage stage(R"(TextField { objectName: "field"; focus: true })");
    // Mixes an emoji joined from several code points, Hebrew with a right-to-left mark, and a
    // keycap. If typing split, reordered or dropped a code unit, the comparison at the end would
    // fail.
    const QString text = "Ünal 👩‍🚀 שרה\u200f 1️⃣";
    // Tells the window that it lost the focus to another window, without needing a second one.
    QFocusEvent left(QEvent::FocusOut, Qt::ActiveWindowFocusReason);
    QCoreApplication::sendEvent(&stage.window(), &left);
    stage.hand().type(text);
    EXPECT_EQ(stage.value("field", "text"), text);
}

TEST_F(ScriptTest, RefusesWhatCannotBeDone) {
    // Pairs a step with the reason it must print. A malformed argument is answered with the
    // expected form or the part that is wrong: "window:wide,600" gives "W". A well-formed step in
    // the wrong place is answered with what is missing, which works here because Ada has no chat
    // yet.
    const std::pair<const char*, const char*> cases[] = {
        {"nosuch", "unknown step"},
        {"Mark:x", "unknown step"},
        {"open:Settings", "open what?"},
        {"window:800", "window:W,H"},
        {"window:wide,600", "W"},
        {"window:800,tall", "H"},
        {"sidebar:abc", "sidebar:WIDTH"},
        {"click:10", "click:X,Y"},
        {"click:a,10", "X"},
        {"click:10,b", "Y"},
        {"drop:10,10", "drop:X,Y|PATH"},
        {"drop:10|a", "drop:X,Y|PATH"},
        {"key:ctrl-", "\"ctrl-\" is no key"},
        {"onboard:Ann", "not on the first run"},
        {"chat:zz", "no such chat"},
        {"menu-row:zz", "no such chat"},
        {"type:hello", "no chat"},
        {"mute:on", "no chat"},
        {"edit:x", "no message of ours"},
        {"reply", "no message"},
        {"hover", "no such message"},
        {"select-last:two", "select-last:N"},
        {"retry-last", "nothing failed"},
        {"record", "no chat"},
        {"voice", "no voice note"},
        {"accept", "no requests"},
        {"pick:ann", "no contact picker"},
        {"pick-done", "no picker"},
        {"open:add-members", "no group Info"},
        {"files", "no group Info"},
        {"join", "no invites"},
        {"timer:60", "no chat"},
        {"poll:Lunch?|Pizza|Soup", "no poll card"},
        {"vote:1", "no poll"},
        {"votes", "no poll"},
        {"end-poll", "no poll"},
        {"receipts", "no receipts"},
        {"caption:x", "no send box"},
        {"paste-image:/no/such/picture", "No such file or directory"},
        {"picture", "no picture"},
        {"zoom:2", "no picture open"},
        {"export:a", "no file"},
        {"print-files", "no chat"},
        {"limit-storage:much", "limit-storage:BYTES|none"},
        {"fw-pick:ann", "no forward picker"},
        {"open:forward", "no message"},
        {"delete-contact:zz", "nobody by that name"},
        {"contacts-rename:Ann", "contacts-rename:WHO|NAME"},
        {"contacts-rename:Ann|B", "no contacts screen"},
        {"print-pass", "no Add Contact"},
        {"switcher-type:a", "no switcher"},
        {"settings-bottom", "no Settings"},
        {"run-selftest", "no Settings"},
        {"snapshot:/no/such/folder/a.png", "can't write the picture"},
    };
    // The whole output is compared, so "click:10" must print exactly "step click:10: click:X,Y"
    // and a line break, with no answer beside it.
    for (const auto& [step, reason] : cases)
        EXPECT_EQ(run({step}), std::string("step ") + step + ": " + reason + "\n");
}

TEST_F(ScriptTest, AnswersInTheGivenForm) {
    // The name of a step ends at the first colon, so "mark:a:b" has the argument "a:b", and a bare
    // "mark" has an empty one. "wait:0" prints nothing.
    EXPECT_EQ(run({"mark:a:b", "mark", "wait:0"}), "{\"mark\":\"a:b\"}\n{\"mark\":\"\"}\n");
    EXPECT_EQ(run({"keep-running:off", "window-close"}), "{\"window-close\":\"quits\"}\n");
    // Without an argument "keep-running" counts as on, so closing hides the window instead of
    // quitting. The lines about hiding and locking come before the answer of "window-close"
    // itself.
    EXPECT_EQ(run({"keep-running", "window-close", "tray:open"}),
              "{\"window\":\"hidden\"}\n"
              "{\"auto-lock\":\"Hidden\",\"pin\":false,\"setting\":\"windows-locks\"}\n"
              "{\"window-close\":\"hides\"}\n{\"window\":\"shown\"}\n");
    EXPECT_EQ(run({"print-link"}), "{\"account\":\"" + ada_account() + "\",\"link\":\"" + link_of_ada() +
                                       "\",\"name\":\"Ada\"}\n");
    // With no frames to measure, the median and the other figures are 0.0, so the line keeps its
    // full form.
    EXPECT_EQ(run({"perf-frames:0"}), "{\"perf\":{\"what\":\"perf-frames\",\"n\":0,\"median_ms\":0.0,"
                                      "\"p95_ms\":0.0,\"max_ms\":0.0,\"total_ms\":0.0,\"rows\":0}}\n");
    // Real timings differ from run to run, so just the fixed beginning is compared.
    EXPECT_THAT(run({"perf-scroll:2|-300|side"}), HasSubstr("{\"perf\":{\"what\":\"perf-scroll\",\"n\":2,"));
}

TEST_F(ScriptTest, FindsItsWayToEveryPage) {
    const std::pair<const char*, Home::Page> pages[] = {
        {"settings", Home::Settings},
        {"contacts", Home::Contacts},
        {"requests", Home::Requests},
        {"new-chat", Home::NewChat},
        {"add-contact", Home::AddContact},
        {"new-group", Home::NewGroup},
        {"new-secret", Home::NewSecretChat},
        {"todos", Home::Todos},
        {"call", Home::CallLink},
    };
    for (const auto& [name, page] : pages) {
        // Opening a page works from any other page, and from the page itself.
        EXPECT_EQ(run({std::string("open:") + name, "key:ctrl-k", std::string("open:") + name}), "");
        // The page is kept by ada.home(), so it can be read after run() has destroyed its window.
        EXPECT_EQ(ada.home().page(), page) << name;
    }
    EXPECT_EQ(run({"close"}), "");
    EXPECT_EQ(ada.home().page(), Home::NoPage);
    // The width is held between 230 and 520: 9999 becomes 520, and 100 below becomes 230.
    run({"sidebar:9999"});
    EXPECT_EQ(ada.home().sidebar_width(), 520);
    run({"sidebar:100", "status:dnd"});
    EXPECT_EQ(ada.home().sidebar_width(), 230);
    stage->wait_until([&] { return ada.app().my_state() == PresenceDot::DoNotDisturb; });
}

TEST_F(ScriptTest, SetsAPin) {
    // The form has to be open before it is filled, and filled before it is saved. Saving shows its
    // effect later, so the next line waits for the element "pin-off".
    run({"pin-form", "pin-fill:,135790", "pin-save"});
    stage->wait_until([&] { return stage->shows("pin-off"); });
}

TEST_F(ScriptTest, LetsTwoPeopleMeetAndTalk) {
    ben_asks();
    // "accept" answers "no requests" until Ben's request has arrived.
    stage->wait_until([&] { return !ada.app().requests().empty(); });
    run({"accept"}); // may also print the notification
    // Both sides must have caught up: Ada needs the chat for the steps, and Ben must know he is
    // accepted before he writes to her below.
    stage->wait_until([&] { return !ada.app().chats().empty() && ben_is_accepted(); });
    EXPECT_EQ(ada.home().page(), Home::NoPage);

    const auto chat = operations::direct_chat(ben, ada_account()).wait().value();
    ASSERT_TRUE(operations::send_text(ben, chat, {.text = "hello from Ben"}).wait());
    // The unread count shows that the message has reached Ada; searching, reacting and replying
    // below all need it.
    stage->wait_until([&] { return ada.app().chats().front().unread == 1; });
    // Reads the store anew at each call, so it can be used in waits. at(0) throws on an empty
    // page, so the chat must hold a message.
    const auto newest = [&] { return views::message_page(ada.app().messenger(), chat, 1).value().at(0); };

    run({"chat:ben"}); // may also print the notification
    auto* const find = stage->value("chat", "view").value<ChatView*>()->find();
    // The search may end after its step does. Waiting for the signal keeps the capture open until
    // the figures are printed.
    bool searched = false;
    QObject::connect(find, &ChatFind::searched, find, [&] { searched = true; });
    const auto found = run({"perf-find:hello from Ben"}, [&] { return searched; });
    EXPECT_THAT(found, HasSubstr("\"what\":\"find\""));
    EXPECT_THAT(found, HasSubstr("\"what\":\"find-index\""));
    EXPECT_THAT(found, HasSubstr("\"found\":1}}\n"));
    EXPECT_EQ(run({"react:👀"}), "");
    stage->wait_until([&] { return !newest().reactions.empty(); });
    // In the step, \n is a backslash and a letter, which "type" turns into a line break. "reply"
    // names no message and takes the newest, Ben's.
    EXPECT_EQ(run({"reply", "type:one\\ntwo", "enter"}), "");
    stage->wait_until([&] { return newest().text == "one\ntwo"; });
    EXPECT_EQ(newest().reply->text, "hello from Ben");

    const auto* const voice = stage->value("chat", "view").value<ChatView*>()->voice_input();
    // The microphone may start after the step is done, so the state is part of the condition.
    EXPECT_EQ(run({"record"}, [&] { return voice->state() == VoiceInput::Recording; }), "");
    // The tooltip of the button under the pointer is in nobody's way.
    stage->wait_until([&] { return stage->shows("tooltip-text"); });
    // Opening and closing the notes must leave the recording running.
    EXPECT_EQ(run({"notes", "notes:close"}), "");
    EXPECT_EQ(voice->state(), VoiceInput::Recording);
    // The microphone is reported as ended twice but told about once: the second report finds the
    // recording already stopped.
    EXPECT_EQ(run({"record:ended", "record:ended"}), "{\"voice-note\":\"microphone stopped\"}\n");
    EXPECT_EQ(run({"record:cancel"}), "");
    EXPECT_EQ(voice->state(), VoiceInput::Idle);

    // The steps also work while a page covers the chat.
    EXPECT_EQ(run({"open:settings", "edit:three", "send"}), "");
    stage->wait_until([&] { return newest().text == "three"; });
    EXPECT_EQ(run({"select-last:2"}), "");
    EXPECT_EQ(stage->value("sel-count", "text"), "2 selected");
    EXPECT_EQ(run({"delete"}), "");
    stage->wait_until([&] { return newest().text == "hello from Ben"; });

    // The muting is read back from Ada's list of chats, which may follow the step with a delay.
    EXPECT_EQ(run({"mute:on"}), "");
    stage->wait_until([&] { return ada.app().chats().front().muted; });
    EXPECT_EQ(run({"open:contacts", "contacts-rename:Ben|Benny", "contacts-rename-save"}), "");
    stage->wait_until([&] { return ada.app().chats().front().title == "Benny"; });
    // The name is matched without regard to case, and "BEN" still finds the contact now titled
    // "Benny". Deleting the contact also takes the chat from the list.
    EXPECT_EQ(run({"delete-contact:BEN"}), "");
    stage->wait_until([&] { return ada.app().chats().empty(); });
}

TEST_F(ScriptTest, SendsShowsAndForwardsFiles) {
    ben_asks();
    stage->wait_until([&] { return !ada.app().requests().empty(); });
    run({"accept"});
    stage->wait_until([&] { return !ada.app().chats().empty(); });
    const auto chat = ada.app().chats().front().id;
    // One page of up to 9 messages is enough, as this test ends with 3.
    const auto messages = [&] { return views::message_page(ada.app().messenger(), chat, 9).value(); };

    const TemporaryFolder folder;
    const auto photo = folder.path() / "sunset.jpg";
    ASSERT_TRUE(files::replace(photo, sample_photo({400, 300})));
    // The list of paths ends with an empty one.
    run({"chat:ben", "attach:" + photo.native() + ",", "caption:Look", "box-send"},
        [&] { return messages().size() == 1 && messages().front().file; });
    EXPECT_EQ(messages().front().text, "Look");
    // "print-files" below prints the status at that moment, so the delivery must come first.
    stage->wait_until([&] { return messages().front().status == MessageStatus::Delivered; });
    const auto printed = run({"print-files"});
    EXPECT_THAT(printed, HasSubstr("{\"files\":[{\"name\":\"sunset.jpg\""));
    EXPECT_THAT(printed, HasSubstr("\"status\":\"Delivered\""));

    const auto icon = folder.path() / "icon.ico";
    // Four bytes under the name of an icon are enough for "paste-image" to open the send box.
    // Cancelling it sends nothing, so the chat still has one message.
    ASSERT_TRUE(files::replace(icon, Bytes{0, 0, 1, 0}));
    EXPECT_EQ(run({"paste-image:" + icon.native()}, [&] { return stage->shows("send-card"); }), "");
    EXPECT_EQ(run({"box-cancel"}), "");

    // "zoom" needs the picture that "picture" opens; alone it answers "no picture open".
    EXPECT_EQ(run({"picture", "zoom:2"}), "");
    EXPECT_TRUE(stage->shows("lightbox"));
    EXPECT_EQ(run({"close"}), "");
    EXPECT_FALSE(stage->shows("lightbox"));

    // The export is compared byte for byte, so the file must be complete before it is copied.
    stage->wait_until([&] { return messages().front().file->state == FileState::Complete; });
    const auto copy = folder.path() / "copy.jpg";
    run({"export:" + copy.native()}, [&] { return std::filesystem::exists(copy); });
    EXPECT_EQ(files::read(copy).value(), files::read(photo).value());
    // The search for "nobody" doesn't keep "fw-pick" from finding Ben. The forwarded file and its
    // comment are two messages, which with the photo make 3.
    run({"open:forward", "fw-search:nobody", "fw-pick:ben", "fw-comment:Again", "fw-send"},
        [&] { return messages().size() == 3; });
}

TEST_F(GroupScript, MakesAGroupAndAsksIt) {
    // An unknown name is passed over without an error and a repeated one counts once, so the group
    // has 2 members: Ada and Ben.
    EXPECT_EQ(run({"new-group:Club:ben,nobody,ben"}), "");
    // The group must be the open chat as well as first in the list, because its id is read from
    // the open chat next.
    stage->wait_until(
        [&] { return ada.app().chats().front().title == "Club" && !ada.home().chat().isEmpty(); });
    const std::string group = ada.home().chat().toStdString();
    const auto summary = [&] { return views::group_summary(here(), group).value(); };
    const auto newest = [&] { return views::message_page(here(), group, 1).value().at(0); };
    EXPECT_EQ(summary().member_count, 2);
    // "open:add-members" works from the group's Info, so "open:info" comes first. Cleo makes it 3
    // members.
    EXPECT_EQ(run({"open:info", "open:add-members", "pick:cleo", "pick-done"}), "");
    stage->wait_until([&] { return summary().member_count == 3; });

    const TemporaryFolder folder;
    const auto plan = folder.path() / "plan.txt";
    ASSERT_TRUE(files::replace(plan, Bytes(3000, 'a')));
    run({"attach:" + plan.native(), "box-send"}, [&] { return newest().file.has_value(); });
    const auto file = QString::fromStdString(newest().file->id);
    // The store knows the file before the window shows it, and "deliveries" needs what is shown.
    stage->wait_until([&] { return stage->shows("deliv-" + file); });
    // Asking twice leaves the list open: the second step doesn't fold it up again, as the check
    // below shows.
    EXPECT_EQ(run({"deliveries", "deliveries"}), "");
    EXPECT_TRUE(stage->shows("holder-" + file + "-0"));
    EXPECT_EQ(run({"open:info", "files"}), "");
    EXPECT_TRUE(stage->shows("group-files-page"));

    EXPECT_EQ(run({"timer:3600"}), "");
    stage->wait_until([&] { return summary().timer == 3600; });
    EXPECT_EQ(run({"timer:60"}), "");
    stage->wait_until([&] { return summary().timer == 60; });
    // A refused value prints the expected form.
    EXPECT_EQ(run({"timer:soon"}), "step timer:soon: timer:SECONDS\n");

    EXPECT_EQ(run({"open:poll", "close"}), "");
    EXPECT_FALSE(stage->shows("poll-composer"));
    // The parts are the question and its options; the last one, "multi", is read as a switch and
    // not as a third option.
    EXPECT_EQ(run({"poll:Lunch?|Pizza|Soup|multi"}), "");
    stage->wait_until([&] { return newest().poll.has_value(); });
    EXPECT_TRUE(newest().poll->multi);
    stage->wait_until([&] { return stage->shows("opt-" + QString::fromStdString(newest().id) + "-1"); });
    // Options count from 0, so this votes for options[1], "Soup". The plus sign is accepted.
    EXPECT_EQ(run({"vote:+1"}), "");
    stage->wait_until([&] { return newest().poll->options[1].mine; });
    // A refused step doesn't stop the ones after it: "end-poll" still runs and closes the poll.
    EXPECT_EQ(run({"vote:x", "votes", "receipts", "end-poll"}), "step vote:x: vote:N\n");
    stage->wait_until([&] { return newest().poll->closed_at.has_value(); });
}

} // namespace velmo
