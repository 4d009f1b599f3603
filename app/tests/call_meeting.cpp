/*
 * Plays whole calls between a window and its remote users, from the first ring to the text that
 * tells how the call ended. Each test opens the window as a Stage and drives one side by clicks,
 * keys or calls(), while Ben acts through operations on his own client. Much of this takes effect
 * later, so a step that builds on the other side first waits: stage.wait_until() for the window,
 * eventually() and eventually_here() for what the clients know. calls().call() is null while no
 * call runs, so a wait for a new call tests the pointer before it looks inside.
 */
#include "app/calls/calls.h"
#include "app/tests/group_meeting.h"
#include "messenger/files.h"
#include "messenger/tests/call_test.h"

#include <fstream>

namespace velmo {
namespace {

/// Ada at her window, with Ben and Cleo as remote users. A test tone replaces all microphones, and a test
/// picture all cameras and screens.
struct CallMeeting : GroupMeeting {
    // As a member it exists before SetUp() runs and outlives TearDown(), so the test devices are
    // in place for every call a test makes.
    const TestDevices devices;
    std::string chat;

    // The base class goes first, because here() and ben are needed to make the chat. Ada's app
    // must then know the chat before her window can open it.
    void SetUp() override {
        GroupMeeting::SetUp();
        chat = operations::direct_chat(here(), ben.account()).wait().value();
        ASSERT_TRUE(eventually_here([&] { return ada.app().chat(chat) != nullptr; }));
        ada.home().openChat(QString::fromStdString(chat));
    }
    // Looks the object up afresh on each use instead of keeping a pointer to it.
    Calls& calls() { return *ada.home().calls(); }
    /// Ada calls Ben. Returns when they hear each other.
    void talk(Stage& stage) {
        // The order matters: Ben's client must have seen the offer before ringing_call(ben) is
        // dereferenced. The last wait covers both directions, as on_air is Ada's view of the call
        // and hears() is Ben's.
        stage.click("call-voice");
        ben.expect<events::CallOffered>();
        ASSERT_TRUE(operations::answer_call(ben, views::ringing_call(ben)->id).wait());
        stage.wait_until([&] { return calls().call() && calls().call()->state().on_air && hears(ben, 1); });
    }
};

} // namespace

// One call from Ben in all its stages: it rings, is answered by keyboard, gets cameras, messages
// and files, and ends when Ada leaves.
TEST_F(CallMeeting, ACallIsTakenSeenAndEndedInTheWindow) {
    Stage stage = show();
    ASSERT_TRUE(operations::start_call(ben, chat).wait());
    stage.wait_until([&] { return stage.shows("call-accept"); });
    stage.picture("meeting-call-rings");
    EXPECT_TRUE(ada.shell().rings());
    // Return answers a call only while the user watches the window, so the key presses below
    // depend on this.
    ada.home().set_watched(true);
    // With text in the composer, the first Return belongs to the message and the call must go on
    // ringing. The second finds nothing left to send and answers.
    stage.hand().type("not yet");
    stage.hand().press_key(Qt::Key_Return);
    EXPECT_TRUE(calls().rings()) << "that sent a message";
    stage.hand().press_key(Qt::Key_Return);
    EXPECT_FALSE(calls().rings());
    stage.wait_until([&] { return calls().call() && calls().call()->state().on_air; });

    stage.click("call-size");
    stage.wait_until([&] { return stage.shows("running-call"); });
    ASSERT_TRUE(operations::set_camera(ben, true).wait());
    stage.click("screen-camera");
    // Two views alone don't prove that there are pictures. Both need a size as well, or the
    // picture taken next could show empty tiles.
    stage.wait_until([&] {
        const auto& views = calls().call()->videos()->views();
        return views.size() == 2 && !views[0]->video_size().isEmpty() && !views[1]->video_size().isEmpty();
    });
    stage.picture("meeting-call-cameras");
    stage.expect_accessible();
    EXPECT_TRUE(eventually([&] { return sees(ben, VideoKind::Camera); }));

    ASSERT_TRUE(operations::write_in_call(ben, "Do you see me?").wait());
    // Ben's message arrives while the chat of the call is closed, which is why it counts as
    // unread.
    stage.wait_until([&] { return stage.shows("call-chat-unread"); });
    stage.click("call-chat");
    // Keys go to whatever has the focus, so typing has to wait until the input has it.
    stage.wait_until([&] { return stage.focus() == "call-chat-input"; });
    stage.hand().type("Yes 👋");
    stage.hand().press_key(Qt::Key_Return);
    EXPECT_TRUE(eventually_here([&] { return views::call_chat(ben).size() == 2; }));
    stage.wait_until([&] { return calls().call()->chat()->rows().size() == 2; });
    // With automatic saving switched off for Ben, his file waits for a click on its save button,
    // which is what the next steps look for.
    ASSERT_TRUE(operations::set_saves_files_of(here(), ben.account(), false).wait());
    // The stream is a temporary that closes at the end of this statement, so the file is complete
    // before it is sent. The tag in its name has to appear as plain text in the window.
    std::ofstream(folder.path() / "notes <b>.txt") << "See you at eight";
    ASSERT_TRUE(operations::send_call_file(ben, folder.path() / "notes <b>.txt").wait());
    ASSERT_TRUE(operations::send_call_file(here(), folder.path() / "notes <b>.txt").wait());
    // Finds the first file that was sent (own) or received (not own). The id is empty until there
    // is such a file, so the wait below also checks that Ada's own has arrived in the list.
    const auto file_of = [&](bool own) {
        const auto& files = calls().call()->chat()->files();
        const auto found = std::ranges::find(files, own, &CallFile::own);
        return found == files.end() ? QString() : QString::fromStdString(found->id);
    };
    stage.wait_until(
        [&] { return stage.shows("call-file-save-" + file_of(false)) && !file_of(true).isEmpty(); });
    // Nobody needs to save a file that they sent themselves.
    EXPECT_FALSE(stage.shows("call-file-save-" + file_of(true)));
    stage.picture("meeting-call-chat");
    stage.expect_accessible();
    // Once saved, the same file offers to be shown instead, under the same id.
    ASSERT_TRUE(operations::save_call_file(here(), file_of(false).toStdString()).wait());
    stage.wait_until([&] { return stage.shows("call-file-show-" + file_of(false)); });

    stage.click("screen-leave");
    // The call object is gone from here on. The reason for the end is therefore read from calls(),
    // not from the call.
    stage.wait_until([&] { return calls().call() == nullptr; });
    EXPECT_EQ(calls().end_text(), "You left the call.");
    stage.picture("meeting-call-ended");
    // With Ada gone, the call between two people has to end for Ben, too.
    EXPECT_TRUE(eventually([&] { return !views::call(ben); }));
}

// Follows a screen in both directions: Ben's is watched, enlarged, closed and watched again, then
// Ada shares hers beside it.
TEST_F(CallMeeting, ScreensAreSharedAndClosed) {
    Stage stage = show();
    talk(stage);
    calls().set_shown(true);
    calls().call()->stage()->set_expanded(true);
    ASSERT_TRUE(operations::share_screen(ben, "test:pattern", ScreenQuality{1280, 15}).wait());
    stage.wait_until([&] { return stage.shows("screen-title"); });
    // The title can appear before it names the size, so this is a wait of its own. A width of 1280
    // gives 1280×720 for the test pattern.
    stage.wait_until([&] { return stage.value("screen-title", "text").toString().contains("1280×720"); });
    stage.picture("meeting-screen");
    // Kept in a variable, because the stage shows another screen or none once this one is closed,
    // and the names of the buttons need the peer.
    const QString peer = calls().call()->stage()->screen();
    stage.click("screen-max-" + peer);
    // One step of the zoom leads from the fitted size to 150%.
    stage.hand().press_key(Qt::Key_Equal, Qt::ControlModifier);
    stage.wait_until([&] { return stage.value("screen-title", "text").toString().endsWith("150%"); });
    stage.picture("meeting-screen-large");
    // Escape leaves the large view, and only then is the close button clicked.
    stage.hand().press_key(Qt::Key_Escape);
    stage.click("screen-close-" + peer);
    EXPECT_FALSE(stage.shows("screen-title"));
    // Closing concerns only Ada's view. Ben goes on sharing, so she can return without any action
    // of his.
    stage.click("watch-" + peer);
    stage.wait_until([&] { return stage.shows("screen-title"); });

    ASSERT_TRUE(operations::share_screen(here(), "test:pattern", {}).wait());
    stage.wait_until([&] { return stage.shows("share-stop"); });
    // The one viewer is Ben. Waiting for him makes sure that the picture shows the list of viewers
    // filled.
    stage.wait_until([&] { return calls().call()->screen_share()->viewers()->rowCount() == 1; });
    stage.picture("meeting-screens");
    stage.expect_accessible();
    stage.click("share-stop");
    EXPECT_TRUE(eventually_here([&] { return !other_in_call(ben).screen; }));
}

// Opens the menus for devices, screens, quality, a person's volume and sound in turn, within one
// call.
TEST_F(CallMeeting, MenusOfACallChooseWhatItUses) {
    Stage stage = show();
    talk(stage);
    calls().set_shown(true);
    calls().call()->stage()->set_expanded(true);
    // Closes the open menu and waits until the given entry of it is gone, so that the next click
    // doesn't land on a menu that is still closing.
    const auto escape = [&](const char* entry) {
        stage.hand().press_key(Qt::Key_Escape);
        stage.wait_until([&] { return !stage.shows(entry); });
    };
    stage.click("screen-devices");
    stage.wait_until([&] { return stage.shows("microphone-0"); });
    stage.picture("meeting-devices");
    // Vertical positions grow downwards, so the microphones have to be listed above the speakers.
    EXPECT_LT(middle_of(stage.element("microphone-0")).y(), middle_of(stage.element("speaker-0")).y());
    stage.expect_accessible();
    escape("microphone-0");

    stage.click("screen-share");
    // The sources arrive some time after the click. There must be at least one before
    // rows().front() may be used.
    stage.wait_until([&] { return calls().call()->screen_share()->sources()->rowCount() > 0; });
    stage.picture("meeting-picker");
    stage.expect_accessible();
    stage.click("share-src-" + calls().call()->screen_share()->sources()->rows().front().id);
    // Both conditions are needed: the sharing has begun, and the picker no longer covers the
    // controls.
    stage.wait_until([&] { return stage.shows("share-stop") && !stage.shows("share-picker-list"); });
    stage.click("share-quality");
    stage.wait_until([&] { return stage.shows("quality-rate-5"); });
    stage.picture("meeting-quality");
    stage.expect_accessible();
    stage.click("quality-rate-5");
    stage.wait_until([&] { return calls().call()->screen_share()->quality() == "Text · 5 fps"; });
    stage.click("share-stop");
    stage.wait_until([&] { return !stage.shows("share-stop"); });

    // In a call of two, the last tile is Ben's. He is also members.front() below, since that list
    // leaves out the user.
    const QString tile = "tile-" + calls().call()->tiles()->rows().back().peer;
    stage.click(tile, Qt::RightButton);
    stage.wait_until([&] { return stage.shows("volume"); });
    stage.picture("meeting-person");
    stage.expect_accessible();
    // The volume can be set by keyboard alone.
    stage.hand().press_key(Qt::Key_Down);
    stage.hand().press_key(Qt::Key_Right);
    // A volume of 1 leaves the voice as it is, so one step to the right must lead above it.
    stage.wait_until([&] { return views::call(here())->members.front().volume > 1; });
    escape("volume");

    stage.click("call-sound");
    stage.wait_until([&] { return stage.shows("sound-all"); });
    stage.picture("meeting-sounds");
    stage.click("sound-all");
    stage.wait_until([&] { return stage.shows("sound-stop"); });
    // The stop button shows that Ada's side has begun. That Ben is told of the sound takes a
    // moment longer.
    EXPECT_TRUE(eventually_here([&] { return other_in_call(ben).sound; }));
    stage.picture("meeting-sound");
}

// Covers both directions of a call that nobody takes: Ben declines Ada's, then gives up his own
// while it still rings.
TEST_F(CallMeeting, MissedAndDeclinedCallsSayWhatBecameOfThem) {
    Stage stage = show();
    stage.click("call-voice");
    const auto call = ben.expect<events::CallOffered>().call;
    // The text for the end depends on the call as well as on the reason, so Ada's window must hold
    // the call before Ben declines.
    stage.wait_until([&] { return calls().call(); });
    ASSERT_TRUE(operations::decline_call(ben, call).wait());
    stage.wait_until([&] { return calls().end_text() == "They declined the call."; });

    ASSERT_TRUE(operations::start_call(ben, chat).wait());
    stage.wait_until([&] { return calls().rings(); });
    ASSERT_TRUE(operations::leave_call(ben).wait());
    stage.wait_until([&] { return !calls().rings(); });
    // The window as a whole keeps its own answer to whether it rings, and that has to follow.
    EXPECT_FALSE(ada.shell().rings());
}

// Ada first sits in the channel alone, mutes herself and leaves. Then Ben opens it, and she joins
// him from the banner.
TEST_F(CallMeeting, PeopleMeetInTheVoiceChannelOfTheirGroup) {
    const auto group = form_group();
    Stage stage = show();
    stage.click("voice-channel");
    stage.wait_until([&] { return stage.shows("voice-bar"); });
    stage.picture("meeting-voice-alone");
    stage.expect_accessible();
    stage.click("voice-mic");
    stage.wait_until([&] { return calls().voice_channel_muted(); });
    stage.click("voice-leave");
    stage.wait_until([&] { return !stage.shows("voice-bar"); });

    ASSERT_TRUE(operations::join_voice_channel(ben, group).wait());
    stage.wait_until([&] { return stage.shows("voice-join"); });
    // The list of chats shows the voice channel, too.
    stage.wait_until([&] { return stage.shows("voice-" + QString::fromStdString(group)); });
    stage.picture("meeting-voice-banner");
    stage.expect_accessible();
    stage.click("voice-join");
    // Unlike the first visit, this one has somebody to connect to, so on_air can be waited for.
    stage.wait_until([&] { return calls().call() && calls().call()->state().on_air; });
    EXPECT_FALSE(stage.shows("voice-join"));
    EXPECT_EQ(calls().call()->state().title, "Club");
    calls().set_shown(true);
    stage.wait_until([&] { return stage.shows("running-call"); });
    EXPECT_FALSE(stage.shows("screen-camera")) << "there are no pictures in a voice channel";
    stage.picture("meeting-voice");
    stage.click("call-leave");
    stage.wait_until([&] { return !calls().call(); });
}

// Declining a group's call must not lose it: as long as Ben stays in it, the chat offers to join.
TEST_F(CallMeeting, AGroupsCallCanBeJoinedLater) {
    const auto group = form_group();
    Stage stage = show();
    ASSERT_TRUE(operations::start_call(ben, group).wait());
    stage.wait_until([&] { return calls().rings() && stage.shows("join-group-call"); });
    EXPECT_EQ(calls().ringing()->rows().front().line, "Incoming voice call · Club");
    stage.picture("meeting-group-rings");
    calls().decline(calls().ringing()->rows().front().call);
    stage.wait_until([&] { return stage.shows("join-group-call"); });
    stage.click("join-group-call");
    stage.wait_until([&] { return calls().call() && calls().call()->state().on_air; });
    stage.wait_until([&] { return !stage.shows("join-group-call"); });

    // The call button joins the running call, too, instead of starting a new one.
    const auto call = calls().call()->call().id;
    calls().call()->leave();
    stage.wait_until([&] { return !calls().call() && stage.shows("join-group-call"); });
    stage.click("call-voice");
    stage.wait_until([&] { return calls().call() && calls().call()->state().on_air; });
    EXPECT_EQ(calls().call()->call().id, call);
}

TEST_F(CallMeeting, ALinkBringsPeopleTogether) {
    Stage stage = show();
    stage.click("call-screen");
    stage.wait_until([&] { return stage.shows("call-link-page"); });
    stage.click("call-link");
    stage.hand().type("no link");
    stage.hand().press_key(Qt::Key_Return);
    stage.picture("meeting-link-page");
    stage.expect_accessible();
    // Return checks the text, and the next typed character takes the message away again.
    EXPECT_EQ(stage.value("call-link-status", "text"), "That isn't a call link.");
    stage.hand().type("!");
    EXPECT_FALSE(stage.shows("call-link-status"));

    stage.click("start-link-call");
    // Starting the call also closes the page, so that the waiting call and its link come into
    // view.
    stage.wait_until([&] { return calls().call() && ada.home().page() == Home::NoPage; });
    stage.wait_until([&] { return stage.shows("copy-call-link"); });
    stage.picture("meeting-link-waits");
    ASSERT_TRUE(operations::join_link_call(ben, calls().call()->state().link.toStdString()).wait());
    stage.wait_until([&] { return calls().call()->state().on_air; });
    ASSERT_TRUE(operations::leave_call(ben).wait());
    // A call by link outlives its guests: Ada stays in it with no others, while a direct call ends
    // when one of the two leaves.
    stage.wait_until([&] { return calls().call()->state().others == 0; });
}

// Ada starts the group's call as its host, locks it and ends it for Ben as well.
TEST_F(CallMeeting, TheHostOfACallThroughTheServerEndsItForEveryone) {
    form_group();
    Stage stage = show();
    stage.click("call-menu");
    stage.click("call-group");
    stage.wait_until([&] { return stage.shows("running-call") && calls().call(); });
    ASSERT_TRUE(calls().call()->state().host);
    const auto call = ben.expect<events::CallOffered>().call;
    ASSERT_TRUE(operations::answer_call(ben, call).wait());
    // Also stops waiting when the call is gone. The assertion below then prints why it ended,
    // which a wait that runs out couldn't tell.
    stage.wait_until([&] { return !calls().call() || calls().call()->state().others == 1; });
    ASSERT_TRUE(calls().call()) << qPrintable(calls().end_text());
    stage.picture("meeting-server-call");
    stage.expect_accessible();
    stage.click("call-lock");
    stage.wait_until([&] { return !calls().call() || calls().call()->state().locked; });
    ASSERT_TRUE(calls().call()) << qPrintable(calls().end_text());
    stage.click("screen-leave");
    // For the host, the leave button doesn't leave at once but first offers to end the call for
    // all.
    stage.wait_until([&] { return stage.shows("call-end-all"); });
    stage.picture("meeting-server-call-end");
    stage.click("call-end-all");
    stage.wait_until([&] { return !calls().call(); });
    EXPECT_EQ(calls().end_text(), "You ended the call for everyone.");
    EXPECT_TRUE(eventually([&] { return !views::call(ben); }));
}

} // namespace velmo
