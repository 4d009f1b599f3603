/*
 * Checks the parts of the call window without a second person on the line. The first tests give
 * plain values to the texts, the tile grid, the zoom and the tiles. The CallWindow tests then put
 * made-up calls into the window: Calls::show() sets the whole state, and tell() sends an event as
 * if the messenger had reported it. The ids tie these together, as an event takes effect on the
 * call whose id it carries. Showing a changed copy with the same id updates the running call
 * instead of starting another.
 */
#include "app/calls/calls.h"

#include "app/calls/call_texts.h"
#include "app/tests/stage.h"
#include "app/tests/test_account.h"
#include "app/ui/theme.h"
#include "messenger/calls/table.h"
#include "messenger/engine/state.h"
#include "platform/sound/player.h"

#include <QDateTime>

#include <gmock/gmock.h>

namespace velmo {
namespace {

using testing::ElementsAre;

// Derives the account from the peer, so members with different peers are different people: "p0"
// belongs to "person-p0".
CallMember member(const std::string& peer, const std::string& name) {
    CallMember member;
    member.peer = peer;
    member.account = "person-" + peer;
    member.name = name;
    return member;
}

/// A call with this many other members that began a minute ago.
Call call_with(int others) {
    // Names that strain a layout: a joined emoji, right-to-left script, one too long for its tile,
    // one with markup and an empty one. After six members they repeat, so "p6" is called Bob Marsh
    // again.
    const std::vector<std::string> names{"Bob Marsh",  "Zoë 👩‍🚀",
                                         "שרה כהן",    "Ünal with a name that is far too long for a tile",
                                         "<b>Eve</b>", ""};
    Call call;
    call.id = "call-1";
    call.own_peer = "me";
    call.link = "https://velmo.example/r/abc#secret";
    call.conversation = "chat-1";
    // Began 65 seconds ago and, with others in it, connected 5 seconds later, which makes a call
    // length of one minute. With no others, connected_at stays unset and the call is still waiting
    // for somebody.
    call.started_at = QDateTime::currentMSecsSinceEpoch() - 65'000;
    for (int i = 0; i < others; ++i)
        call.members.push_back(member("p" + std::to_string(i), names[i % names.size()]));
    if (others > 0)
        call.connected_at = call.started_at + 5'000;
    return call;
}

// A window with a direct chat, "chat-1", and a group, "chat-2". Sounds aren't played but written
// to heard, in order, so that tests can compare them.
struct CallWindow : testing::Test {
    Account account;
    std::vector<std::string> heard;

    void SetUp() override {
        // The callback holds a pointer to this fixture, while the player outlives it. TearDown()
        // must replace it before the fixture is destroyed.
        sound_player().play_silently([this](const std::string& what) { heard.push_back(what); });
        account.add_chat({.name = "Bob Marsh", .preview = "See you at eight"});
        account.add_chat({.name = "Family", .kind = ChatKind::Group});
        account.open();
        // The chat that call_with() and ringing() name as theirs, so their calls belong to the
        // open chat.
        account.home().openChat("chat-1");
    }
    void TearDown() override { sound_player().play_silently({}); }
    Calls& calls() { return *account.home().calls(); }
    Stage show() { return account.show(); }
    // Emits the app's signal directly, so the slots connected to it run as they would for a real
    // event.
    template <class Event> void tell(Event event) { Q_EMIT account.app().happened(std::move(event)); }
    // Ends the call that call_with() makes. A call with another id would need its own event.
    void end(events::CallEnded::Reason reason, const std::string& word = "") {
        tell(events::CallEnded{"call-1", reason, word});
    }
};

// The id differs from that of call_with(), so this call can ring beside a running one.
RingingCall ringing(const std::string& id = "call-2") {
    return {.id = id, .conversation = "chat-1", .caller = "person-1", .caller_name = "Bob Marsh"};
}

} // namespace

// The same reason reads differently depending on the call: on whether it ever connected, and on
// whether the user was its host.
TEST(CallTexts, TellWhyACallEnded) {
    using Reason = events::CallEnded::Reason;
    Call outgoing;
    outgoing.outgoing = true;
    Call host = outgoing;
    host.host = true;
    // Any time other than zero marks the call as connected. Being declined then is no end worth
    // telling, hence the empty text in the second case.
    host.connected_at = 1;
    // The word from the other side is compared exactly. "ended" means that the host ended the
    // call, while "Ended" isn't known and gets the general text. In the same way "locked" has a
    // text of its own, and "auth" falls back to one for all refusals.
    const struct {
        const Call& call;
        Reason reason;
        std::string word;
        QString text;
    } cases[] = {
        {outgoing, Reason::Declined, "", "They declined the call."},
        {host, Reason::Declined, "", ""},
        {outgoing, Reason::Withdrawn, "", ""},
        {host, Reason::Closed, "ended", "You ended the call for everyone."},
        {outgoing, Reason::Closed, "ended", "The host ended the call."},
        {outgoing, Reason::Closed, "Ended", "The call ended."},
        {outgoing, Reason::Refused, "locked", "This call is locked by the host."},
        {outgoing, Reason::Refused, "auth", "Couldn't join the call."},
    };
    for (const auto& [call, reason, word, text] : cases)
        EXPECT_EQ(call_texts::end_of(call, {"", reason, word}), text) << word;
}

TEST(CallTexts, WriteTimesAndRates) {
    // Times are cut, not rounded: 59,999 ms are still 0:59. Negative ones count as zero, which can
    // happen when clocks differ. Hours don't turn into days: 90,061 seconds are 25 hours and 61
    // seconds, so 25:01:01.
    const std::pair<std::int64_t, QString> lengths[] = {{-5, "0:00"},
                                                        {59'999, "0:59"},
                                                        {3'599'999, "59:59"},
                                                        {3'600'000, "1:00:00"},
                                                        {90'061'000, "25:01:01"}};
    for (const auto& [time, text] : lengths)
        EXPECT_EQ(call_texts::length(time), text);
    // The rate isn't in proportion to the frames. Half as many at a width of 1280 need 1.5 instead
    // of 2.8 Mbit/s, more than half. A width of 1920 gets 5.5 even at 5 frames, as still text has
    // to be sharp.
    const std::pair<ScreenQuality, QString> rates[] = {{{1280, 30}, "up to 2.8 Mbit/s"},
                                                       {{1280, 15}, "up to 1.5 Mbit/s"},
                                                       {{3840, 60}, "up to 25 Mbit/s"},
                                                       {{1920, 5}, "up to 5.5 Mbit/s"}};
    for (const auto& [quality, text] : rates)
        EXPECT_EQ(call_texts::bit_rate(quality), text);
}

TEST(CallTexts, BeginWithWhatIsKnownOfACamera) {
    const auto failure = [](const char* text) {
        return call_texts::camera_failure({MessengerError::Unsupported, text});
    };
    // Only the device in front is cut off. The later ": busy" has to stay, so the text can't
    // simply be cut at its last colon.
    EXPECT_EQ(failure("/dev/video0: Another app is using the camera: busy"),
              "Another app is using the camera: busy");
    // A technical message without a known sentence in it is replaced as a whole.
    EXPECT_EQ(failure("no formats"), "No camera could be opened.");
}

TEST(TileGrid, GivesEachTileAsMuchAsFits) {
    // The gaps between tiles are 12 wide. Two wide tiles in 968 get (968 - 12) / 2 = 478 each and,
    // at 16:9, a height of 268.875. Two rows in a height of 132 leave (132 - 12) / 2 = 60 for
    // each, and small upright tiles are 3:4, so 45 wide. In 200 × 90, twenty tiles can't all fit:
    // four columns of 41 fill the width, and their five rows are higher than the room.
    const struct {
        QSizeF room;
        int count;
        bool upright;
        int columns;
        QSizeF tile;
    } cases[] = {
        {{968, 452}, 1, true, 1, {254.25, 452}},  {{968, 456}, 2, false, 2, {478, 268.875}},
        {{968, 132}, 20, true, 10, {45, 60}},     {{200, 90}, 20, true, 4, {41, 54.666666666666664}},
        {{300, 900}, 3, false, 1, {300, 168.75}},
    };
    for (const auto& [room, count, upright, columns, tile] : cases) {
        const TileGrid grid = TileGrid::fit(room, count, upright);
        EXPECT_EQ(grid.columns, columns) << count;
        EXPECT_DOUBLE_EQ(grid.tile.width(), tile.width()) << count;
        EXPECT_DOUBLE_EQ(grid.tile.height(), tile.height()) << count;
    }
    // An incomplete last row is centred.
    const QSizeF room(500, 500);
    EXPECT_DOUBLE_EQ(TileGrid::fit(room, 3, false).place(2, room, 3).center().x(), 250);
}

// The factor is relative to the fitted size, where the whole video is visible: 1 fits it, and 8 is
// the most.
TEST(ScreenZoom, KeepsWhatIsUnderThePointer) {
    ScreenZoom zoom;
    zoom.setProperty("video", QSizeF(1920, 1080));
    zoom.setProperty("view", QSizeF(960, 720));
    // A video of 1920 × 1080 fits a width of 960 at half its size, 960 × 540. The remaining height
    // of 720 - 540 = 180 is split into 90 above and 90 below.
    EXPECT_EQ(zoom.place(), QRectF(0, 90, 960, 540));
    const QPointF anchor(200, 300);
    // The point of the video below the anchor, as a fraction of its width and height. At first it
    // is 200 / 960 across and 210 / 540 down, and zooming must keep both.
    const auto under_pointer = [&] {
        return QPointF((anchor.x() - zoom.place().x()) / zoom.place().width(),
                       (anchor.y() - zoom.place().y()) / zoom.place().height());
    };
    const QPointF before = under_pointer();
    // At factor 4 the video is 3840 × 2160. To keep the point in place, its corner has to move to
    // (-600, -540). The comparison leaves room for rounding.
    zoom.zoomTo(4, anchor);
    EXPECT_LT((under_pointer() - before).manhattanLength(), 1e-9);
    // Far more than the video can move. It stops when its top left corner reaches that of the
    // view.
    zoom.moveBy(10'000, 10'000);
    EXPECT_EQ(zoom.place().topLeft(), QPointF(0, 0)) << "it can't be moved out of view";
    // One pixel of the video for one of the view: 1920 / 960 is a factor of 2.
    zoom.step(ScreenZoom::ActualSize);
    EXPECT_EQ(zoom.factor(), 2);
    // Factors outside the range are moved to its ends. 0.1 becomes 1, which also centres the video
    // again, and 1000 becomes 8.
    zoom.zoomTo(0.1, anchor);
    EXPECT_EQ(zoom.place(), QRectF(0, 90, 960, 540));
    zoom.zoomTo(1000, anchor);
    EXPECT_EQ(zoom.factor(), 8);
}

// Levels rise at once and sink step by step, so that tiles don't flicker between words.
TEST(CallTiles, ShowVoicesThatFadeAndTheEndOfLongCaptions) {
    CallTiles tiles("me", "Ada");
    Call call = call_with(1);
    call.members[0].speaking = true;
    tiles.show_call(call);
    const auto hear = [&](float level) { tiles.on(events::Levels{{0, {{"p0", level}}}, "call-1"}); };
    const auto level = [&] { return tiles.find("p0")->level; };
    hear(0);
    EXPECT_EQ(level(), 0.25) << "somebody who speaks is never quite silent";
    hear(1);
    // This has to come before the silence. While the member counts as speaking, the level wouldn't
    // sink below 0.25.
    tiles.on(events::Speaking{{"p0", false}, "call-1"});
    hear(0);
    // The first silent report takes the level from 1 to 0.7, not to 0.
    EXPECT_DOUBLE_EQ(level(), 0.7);
    for (int i = 0; i < 10; ++i)
        hear(0);
    // After ten more it must be exactly 0, not just small, so a fading voice does come to rest.
    EXPECT_EQ(level(), 0);

    std::string text;
    for (int i = 0; i < 500; ++i)
        text += "🎉";
    // 500 characters are cut to 300, counted as whole characters. Each 🎉 takes two units in a
    // QString, so a cut by units could leave half of one at the start, which the check of left(2)
    // would notice.
    tiles.on(events::Caption{{"p0", text, 1, false}, "call-1"});
    EXPECT_EQ(tiles.find("p0")->caption.toUcs4().size(), 300);
    EXPECT_EQ(tiles.find("p0")->caption.left(2), "🎉");
    call.members[0].mic = false;
    // The microphone goes off, and what was last said goes with it.
    tiles.show_call(call);
    EXPECT_EQ(tiles.find("p0")->caption, "");
}

// Goes through the states of a call in both themes and several window sizes. The order counts,
// because each step changes what the step before has left on the screen.
TEST_F(CallWindow, IsPicturedAndAccessible) {
    Stage stage = show();
    // The suffix keeps the dark pictures apart from the light ones of the same name.
    const auto look = [&](const QString& name) {
        stage.picture(name + (theme().is_dark() ? "-dark" : ""));
        stage.expect_accessible();
    };
    RingingCall family_rings = ringing();
    family_rings.conversation = "chat-2";
    for (const bool dark : {false, true}) {
        theme().set_dark(dark);
        calls().show(std::optional(ringing()));
        look("call-rings");
        Call alone = call_with(0);
        alone.outgoing = true;
        // The incoming call still rings, so this one is a second call beside it.
        calls().show(std::optional(alone));
        look("call-second-rings");
        calls().show(std::optional(family_rings));
        stage.window().resize(725, 460);
        look("call-group-rings-small");
        calls().set_shown(true);
        look("call-waits-small");
        calls().set_shown(false);
        stage.window().resize(1000, 680);
        // An empty optional takes the ringing call away. Its type has to be written out, as it
        // selects the show() for ringing calls rather than the one for running calls.
        calls().show(std::optional<RingingCall>());
        calls().set_shown(true);
        look("call-waits");
        // With the user, these are calls of 2, 4, 9 and 20, as the names of the pictures say. The
        // larger two run through a server, and in the largest the user is the host.
        for (const int others : {1, 3, 8, 19}) {
            Call call = call_with(others);
            call.server = others > 3;
            call.host = others == 19;
            call.members[0].mic = false;
            call.members[0].speaking = true;
            calls().show(std::optional(call));
            // In the call of two there is no "p1", so a level for an unknown member must do no
            // harm.
            tell(events::Levels{{0.3F, {{"p0", 0.5F}, {"p1", 0.8F}}}, "call-1"});
            stage.window().resize(1000, 680);
            look(QString("call-%1").arg(others + 1));
            calls().call()->stage()->set_expanded(true);
            look(QString("call-%1-whole").arg(others + 1));
            stage.window().resize(720, 460);
            look(QString("call-%1-small-whole").arg(others + 1));
            calls().call()->stage()->set_expanded(false);
            look(QString("call-%1-small").arg(others + 1));
        }
        stage.window().resize(1000, 680);
        end(events::CallEnded::Reason::NoAnswer);
        look("call-ended");
        // Removes the bar that tells of the end, so that the second round begins like the first.
        calls().closeEnd();
    }
    // The theme is shared by the whole program, and later tests expect the light one.
    theme().set_dark(false);
}

// Which screen is on the stage depends on who began last, on what the user closed and on who still
// shares.
TEST_F(CallWindow, ShowsWhatIsShared) {
    Call call = call_with(3);
    call.members[0].screen = true;
    call.members[1].screen = true;
    call.members[2].sound = true;
    call.members[2].sound_app = "Music 🎵";
    call.shared_screen = "window:12";
    call.sound = true;
    calls().show(std::optional(call));
    calls().set_shown(true);
    Stage stage = show();
    // Stays valid to the end of the test, because showing a call with the same id keeps its
    // objects.
    CallStage& shown = *calls().call()->stage();
    EXPECT_EQ(shown.screen(), "p1") << "the last of them, when nobody knows who began last";
    // Now the order is known: p0 began after p1, so p0 goes first although p1 comes later in the
    // list.
    shown.on(events::MediaChanged{{"p1", VideoKind::Screen, true}, "call-1"});
    shown.on(events::MediaChanged{{"p0", VideoKind::Screen, true}, "call-1"});
    EXPECT_EQ(shown.screen(), "p0");
    // This event only says that no pictures arrive. Whether somebody shares is told by the
    // member's screen flag, which is still set.
    shown.on(events::MediaChanged{{"p0", VideoKind::Screen, false}, "call-1"});
    EXPECT_EQ(shown.screen(), "p0") << "without new pictures, but still shared";
    shown.set_expanded(true);
    stage.picture("call-shares");
    stage.expect_accessible();
    // The stage moves on to the other screen. p0 keeps sharing, so its tile offers to watch it
    // again.
    stage.click("screen-close-p0");
    EXPECT_EQ(shown.screen(), "p1");
    stage.picture("call-closed-screen");
    stage.click("watch-p0");
    EXPECT_EQ(shown.screen(), "p0");

    shown.set_expanded(false);
    stage.picture("call-shares-low");
    // Enlarging a screen also expands the stage, which was not expanded before. When p0 stops
    // sharing below, both must be undone, or the user would be left with an empty large view.
    shown.enlarge("p0", true);
    EXPECT_TRUE(shown.expanded());
    stage.picture("call-large-screen");
    stage.expect_accessible();
    // When someone stops sharing, their screen disappears.
    call.members[0].screen = false;
    calls().show(std::optional(call));
    EXPECT_EQ(shown.large_peer(), "");
    EXPECT_FALSE(shown.expanded());
    EXPECT_EQ(shown.closed(), QStringList());
}

// A tile that were built anew would lose its video, focus and animation, so its item must survive
// a changed list of members.
TEST_F(CallWindow, TilesStayTheSameWhilePeopleJoinAndSpeak) {
    calls().show(std::optional(call_with(2)));
    calls().set_shown(true);
    Stage stage = show();
    // The address of the item is compared, as a new tile would have the same name.
    const QQuickItem* tile = &stage.element("tile-p1");
    Call call = call_with(3);
    // p0 leaves and p2 joins in one update. p1 moves from second to first place, so members[0]
    // below is p1.
    call.members.erase(call.members.begin());
    call.members[0].speaking = true;
    calls().show(std::optional(call));
    tell(events::Levels{{0, {{"p1", 0.5F}}}, "call-1"});
    EXPECT_EQ(&stage.element("tile-p1"), tile);
    // Enlarges the person, not a screen. The other tiles go away until Escape brings them back.
    calls().call()->stage()->enlarge("p1", false);
    EXPECT_EQ(&stage.element("tile-p1"), tile);
    EXPECT_FALSE(stage.shows("tile-me"));
    stage.hand().press_key(Qt::Key_Escape);
    EXPECT_TRUE(stage.shows("tile-me"));
}

// The names share the width of the bar, so a long one may take all of it, but only while its owner
// is there.
TEST_F(CallWindow, ItsBarNamesThoseWhoStayWhenSomebodyWithALongNameLeaves) {
    Call call = call_with(2);
    call.members[0].name = std::string(200, 'm');
    calls().show(std::optional(call));
    Stage stage = show();
    stage.picture("call-long-name");
    // 200 wide letters leave no room for the second name. Once p0 has left, the same item must
    // grow again.
    EXPECT_LE(stage.element("present-p1").width(), 1);
    call.members.erase(call.members.begin());
    calls().show(std::optional(call));
    stage.picture("call-short-name");
    EXPECT_GT(stage.element("present-p1").width(), 10);
}

// One sound at most goes on at a time. An incoming call takes over from the calling tone, which
// resumes when the other stops ringing.
TEST_F(CallWindow, RingsUntilSomebodyAnswers) {
    Call call = call_with(0);
    call.outgoing = true;
    calls().show(std::optional(call));
    // The same call again must not start the tone anew, so heard gets one entry for both.
    calls().show(std::optional(call));
    calls().show(std::optional(ringing()));
    calls().show(std::optional<RingingCall>());
    call.members.push_back(member("p0", "Bob"));
    calls().show(std::optional(call));
    // Four entries for six calls of show(): the repeated one adds nothing, and the tone ends when
    // Bob joins.
    EXPECT_THAT(heard, ElementsAre("calling (over and over)", "incoming call (over and over)",
                                   "calling (over and over)", "calling: stopped"));
    heard.clear();
    // Without members the call waits again, so the tone starts once more. When Bob declines, it
    // stops before the sound for the end is played.
    call.members.clear();
    calls().show(std::optional(call));
    end(events::CallEnded::Reason::Declined);
    EXPECT_THAT(heard, ElementsAre("calling (over and over)", "calling: stopped", "declined"));
    EXPECT_EQ(calls().end_text(), "They declined the call.");
    EXPECT_EQ(calls().call(), nullptr);
}

// The bar above the chat moves the buttons below it when it closes. While the pointer is on one of
// them the bar stays, or a click could hit something else.
TEST_F(CallWindow, ButtonsBelowTheBarDontMoveAwayFromThePointerWhenItCloses) {
    Stage stage = show();
    calls().show(std::optional(call_with(1)));
    end(events::CallEnded::Reason::Left);
    ASSERT_TRUE(stage.shows("call-close"));
    const auto stays = [&] { return calls().property("endStays").toBool(); };
    stage.hand().move_to(middle_of(stage.element("call-voice")));
    stage.wait_until(stays);
    // The pointer has left the buttons, so the bar is free to close.
    stage.hand().move_to(middle_of(stage.element("composer")));
    stage.wait_until([&] { return !stays(); });
}

TEST_F(CallWindow, SaysWhyItCantBeAnswered) {
    ::setenv("PULSE_SERVER", "unix:/nonexistent/velmo", 1);
    // show() only fills the window, while answering goes through the messenger. Its table needs an
    // offer with the same id for the attempt to get as far as the sound devices.
    account.app().messenger().state().calls->with([](calls::Table& table) {
        table.ringing = calls::Offer{.id = "call-2",
                                     .conversation = "chat-1",
                                     .caller = "person-1",
                                     .room = Room::generate(false),
                                     .since = QDateTime::currentMSecsSinceEpoch()};
    });
    calls().show(std::optional(ringing()));
    QString told;
    QObject::connect(&calls(), &Calls::failed,
                     [&](const QString& chat, const QString& text) { told = chat + ": " + text; });
    Stage stage = show();
    stage.click("call-accept");
    stage.wait_until([&] { return !told.isEmpty(); });
    EXPECT_EQ(told, "chat-1: Couldn't join the call: this PC has no speaker or headphones.");
    EXPECT_TRUE(calls().rings()) << "they may plug in a headset";
}

// Controls that went away while the mouse rested must return once the focus is on one of them, or
// keyboard users would press what they can't see.
TEST_F(CallWindow, HiddenControlsReappearForTheKeyboard) {
    Call call = call_with(1);
    call.members[0].screen = true;
    calls().show(std::optional(call));
    calls().set_shown(true);
    Stage stage = show();
    const auto rests = [&] { return stage.value("running-call", "resting").toBool(); };
    EXPECT_FALSE(rests());
    // Calls the function of the item directly instead of waiting until the controls hide by
    // themselves.
    QMetaObject::invokeMethod(&stage.element("running-call"), "rest");
    EXPECT_TRUE(rests());
    QStringList reached;
    // The limit ends the loop when the last control can't be reached. As it stops at
    // "screen-leave", the others in the list below must come before it.
    while (!reached.contains("screen-leave") && reached.size() < 60) {
        stage.hand().press_key(Qt::Key_Tab);
        reached += stage.focus();
        if (reached.back() == "screen-mic")
            EXPECT_FALSE(rests());
    }
    for (const char* control : {"call-mic", "screen-close-p0", "call-whole", "screen-mic", "screen-devices",
                                "screen-camera", "call-chat", "screen-leave"})
        EXPECT_TRUE(reached.contains(control)) << control;
}

// Each press changes what is on the screen, and the focus must land somewhere useful each time
// instead of getting lost.
TEST_F(CallWindow, KeepsTheKeyboardFocusWhateverChanges) {
    Stage stage = show();
    Call call = call_with(3);
    call.members[0].screen = call.members[1].screen = true;
    calls().show(std::optional(call));
    // Presses Tab until the button has the focus, at most 60 times, so that a missing one fails
    // the test instead of hanging it.
    const auto go_to = [&](const QString& button) {
        for (int i = 0; i < 60 && stage.focus() != button; ++i)
            stage.hand().press_key(Qt::Key_Tab);
        EXPECT_EQ(stage.focus(), button);
    };
    // Each pair is a button to press and what has the focus afterwards. A button that stays keeps
    // it; one that disappears passes it on, as from the close button of p1 to that of p0. The
    // order is fixed: "max-min" exists only after "screen-max-p1", and "watch-p1" only after that
    // screen was closed.
    const std::pair<QString, QString> presses[] = {
        {"call-size", "call-size"},
        {"call-whole", "call-whole"},
        {"screen-max-p1", "max-min"},
        {"max-min", "call-whole"},
        {"screen-close-p1", "screen-close-p0"},
        {"watch-p1", "call-whole"},
        {"call-chat", "call-chat-input"},
        {"call-chat-close", "call-whole"},
        {"screen-camera", "screen-camera"},
    };
    for (const auto& [button, next] : presses) {
        go_to(button);
        stage.hand().press_key(Qt::Key_Return);
        stage.wait_until([&] { return stage.focus() == next; });
    }
    // The keyboard focus also moves on when the focused item disappears by itself.
    go_to("tile-p2");
    // p2 is the last member, so its focused tile is the one that goes.
    call.members.pop_back();
    calls().show(std::optional(call));
    stage.wait_until([&] { return stage.focus() == "call-whole"; });
    end(events::CallEnded::Reason::Ended);
    stage.wait_until([&] { return stage.focus() == "composer"; });
}

TEST_F(CallWindow, NobodyWritesInAChatBehindTheCall) {
    Stage stage = show();
    ASSERT_EQ(stage.focus(), "composer");
    calls().show(std::optional(call_with(1)));
    calls().set_shown(true);
    // Here the chat is still visible beside the call, so writing in it goes on.
    EXPECT_EQ(stage.focus(), "composer");
    stage.click("call-whole");
    stage.wait_until([&] { return stage.focus() == "running-call"; });
    // A page that closes gives the focus back. It must return to the call and not to the composer,
    // which is hidden.
    account.home().openPage(Home::CallLink);
    account.home().closePage();
    stage.wait_until([&] { return stage.focus() == "running-call"; });
    stage.hand().type("unseen");
    stage.click("call-whole");
    stage.wait_until([&] { return stage.focus() == "composer"; });
    // The text typed during the call must not turn up in the chat.
    EXPECT_EQ(stage.value("composer", "text"), "");
}

TEST_F(CallWindow, TellsWhatWentWrongAlsoWhereTheChatTakesItsRoom) {
    Stage stage = show();
    // Too small for the call and its chat side by side, so the open chat takes the place of the
    // call.
    stage.window().resize(720, 460);
    calls().show(std::optional(call_with(1)));
    calls().set_shown(true);
    stage.click("call-chat");
    EXPECT_FALSE(stage.shows("running-call"));
    // Any folder would do, as a call takes only files. The notice has to appear in the chat first,
    // then in the call once the chat is closed.
    calls().call()->chat()->sendFiles({QUrl::fromLocalFile("/usr")});
    EXPECT_EQ(stage.value("call-notice", "text"), calls().call()->notice());
    EXPECT_TRUE(calls().call()->notice().contains("send folders in a chat"));
    stage.picture("call-chat-notice");
    stage.click("call-chat-close");
    EXPECT_TRUE(stage.shows("call-notice"));
}

TEST_F(CallWindow, OneClickBringsItBackOverAnOpenPage) {
    Stage stage = show();
    calls().show(std::optional(call_with(1)));
    calls().set_shown(true);
    // The page covers the call, yet the call still counts as shown. The first click must therefore
    // bring it back rather than switch it off, and the second one hides it.
    account.home().openPage(Home::Settings);
    EXPECT_FALSE(stage.shows("running-call"));
    stage.click("call-size");
    EXPECT_TRUE(stage.shows("running-call"));
    stage.click("call-size");
    EXPECT_FALSE(stage.shows("running-call"));
}

/// While the user looks at one account, the calls of the other stay visible.
TEST(CallBars, ShowTheOtherAccountsCalls) {
    const std::string pin = "135790", secret_pin = "246802";
    Account account;
    account.set_pin(pin);
    account.add_secret_account(secret_pin, pin);
    account.open();
    account.unlock(secret_pin);
    // Back to the first account, while the secret one stays unlocked in the background.
    account.shell().show_account(false);
    Home* secret = account.shell().secret_home();
    // The test would prove nothing if the window already showed the account that is called.
    ASSERT_NE(account.shell().home(), secret);
    Stage stage = account.show();
    // The call is given to the hidden account, yet the bar has to appear in the window.
    secret->calls()->show(ringing());
    stage.wait_until([&] { return stage.shows("incoming-call"); });
    secret->calls()->show(std::optional<RingingCall>());
    secret->calls()->show(call_with(1));
    stage.wait_until([&] { return !stage.shows("incoming-call") && stage.shows("call-mic"); });
    stage.picture("call-bar-of-other-account");
    stage.click("call-bar-text");
    // A click on the bar's text leads to the account that has the call.
    stage.wait_until([&] { return account.shell().home() == secret; });
}

TEST_F(CallWindow, ThePageForLinksBeginsWithTheOneThatWasOpened) {
    Stage stage = show();
    // The second argument is the link to begin with, and the field takes it unchanged.
    account.home().openPage(Home::CallLink, "https://velmo.example/r/abc#secret");
    EXPECT_EQ(stage.value("call-link", "text"), "https://velmo.example/r/abc#secret");
}

// Return is tried three times on the same ringing call. A field has the focus first, then the
// window isn't watched, and at last nothing stands in the way.
TEST_F(CallWindow, EnterAnswersOnlyWhenNothingElseTakesIt) {
    Stage stage = show();
    account.home().set_watched(true);
    calls().show(std::optional(ringing()));
    account.home().openPage(Home::CallLink);
    stage.click("call-link");
    stage.hand().type("no link");
    stage.hand().press_key(Qt::Key_Return);
    EXPECT_TRUE(calls().rings()) << "that was meant for the field";
    account.home().closePage();
    account.home().set_watched(false);
    stage.hand().press_key(Qt::Key_Return);
    EXPECT_TRUE(calls().rings()) << "the user looks elsewhere";
    account.home().set_watched(true);
    stage.hand().press_key(Qt::Key_Return);
    EXPECT_FALSE(calls().rings());
}

} // namespace velmo
