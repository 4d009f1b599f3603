#include "app/home/chat_rows.h"
#include "app/script/script.h"
#include "app/tests/conversation.h"
#include "app/tests/screen_reader.h"
#include "app/ui/theme.h"
#include "core/ids.h"
#include "core/room.h"
#include "messenger/chats.h"
#include "messenger/messages.h"

#include <QClipboard>
#include <QGuiApplication>

#include <gmock/gmock.h>

/// Tests the open chat by mouse and keyboard.
namespace velmo {
namespace {

using testing::MatchesRegex;

QString named(const char* kind, const std::string& message) { return kind + QString::fromStdString(message); }

struct ChatTest : testing::Test, Conversation {
    /// Sends a message that the server refuses, and waits until it has failed. Returns its id.
    std::string fail_to_say(const std::string& text) {
        server().hooks().refuse("send", 100, "offline");
        const auto message = say(text);
        stage().wait_until([&] { return stage().shows(named("retry-", message)); });
        server().hooks().refuse("send", 0, "offline");
        return message;
    }
};

} // namespace

TEST_F(ChatTest, ShowsHowFarAMessageGot) {
    const auto said = say("Hello Ben");
    const auto progress = [&] { return row(said).property("item").value<ChatItem>(); };
    stage().wait_until([&] { return progress().progress() == "circle-check"; });
    operations::mark_read(ben(), chat());
    stage().wait_until([&] { return progress().is_read(); });

    // Messages that arrive while the user is looking elsewhere stay unread.
    const auto heard = hear("Hello Ada");
    const auto is_read = [&](const std::string& message) {
        return bens(message)->status == MessageStatus::Read;
    };
    stage().wait_until([&] { return is_read(heard); });
    view().home().set_watched(false);
    const auto missed = hear("Are you there?");
    const auto missed_too = hear("Hello?");
    EXPECT_FALSE(is_read(missed));
    view().home().set_watched(true);
    stage().wait_until([&] { return is_read(missed) && is_read(missed_too); });
}

TEST_F(ChatTest, ReactsByToolbarChipAndMenu) {
    const auto heard = hear("Shall we?");
    const auto reactions = [&] { return bens(heard)->reactions.size(); };
    const QString chip = named("re-", heard) + "-✅";

    hand().move_to(middle_of(row(heard)));
    stage().click(named("hr-", heard));
    stage().click(named("se-", heard) + "-✅");
    stage().wait_until([&] { return stage().shows(chip); });
    EXPECT_TRUE(eventually([&] { return reactions() == 1; }));
    stage().click(chip);
    stage().wait_until([&] { return !stage().shows(chip); });
    EXPECT_TRUE(eventually([&] { return reactions() == 0; }));

    stage().click(named("msg-", heard), Qt::RightButton);
    stage().click("me-1");
    stage().wait_until([&] { return stage().shows(named("re-", heard) + "-❤️"); });
    EXPECT_FALSE(stage().shows("menu-reply"));
}

TEST_F(ChatTest, ReactsInTheMiddleOfALongMessage) {
    std::string lines;
    for (int i = 0; i < 60; ++i)
        lines += "Line " + std::to_string(i) + "\n";
    const auto heard = hear(lines);
    ASSERT_LT(row(heard).y(), -100);
    hand().move_to(middle_of(list()));
    stage().picture("long-message");
    stage().click(named("hr-", heard));
    stage().picture("long-message-reactions");
    stage().click(named("se-", heard) + "-✅");
    EXPECT_TRUE(eventually([&] { return bens(heard)->reactions.size() == 1; }));
}

TEST_F(ChatTest, ScreenReadersReadTheMessageThatTheKeysReachAndWhatArrives) {
    const ScreenReader reader;
    hear("First");
    const auto said = say("Second");
    stage().wait_until(
        [&] { return row(said).property("item").value<ChatItem>().progress() == "circle-check"; });
    list().forceActiveFocus(Qt::TabFocusReason);
    EXPECT_THAT(reader.latest().toStdString(), MatchesRegex(".*Ada.*: Second, .*, delivered"));
    hand().press_key(Qt::Key_Up);
    EXPECT_THAT(reader.latest().toStdString(), MatchesRegex("Today, .*Ben.*: First, .*"));

    hear("Third");
    stage().wait_until([&] { return reader.latest().endsWith("Third"); });
    EXPECT_THAT(reader.latest().toStdString(), MatchesRegex(".*Ben.*: Third"));
}

TEST_F(ChatTest, WorksByKeyboardAlone) {
    hear("First");
    row(hear("Second"));
    const auto press = [&](std::initializer_list<Qt::Key> keys) {
        for (const Qt::Key key : keys)
            hand().press_key(key);
    };
    const auto open_menu = [&](Qt::Key key, Qt::KeyboardModifiers modifiers = {}) {
        hand().press_key(key, modifiers);
        stage().wait_until([&] { return stage().shows("menu-copy"); });
    };
    list().forceActiveFocus(Qt::TabFocusReason);
    press({Qt::Key_Up});
    open_menu(Qt::Key_Return);
    // The menu begins with the reactions, followed by reply, forward, copy, to-do and select.
    press({Qt::Key_Down, Qt::Key_Down, Qt::Key_Down, Qt::Key_Down, Qt::Key_Return});
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "First");

    open_menu(Qt::Key_Menu);
    press({Qt::Key_Down, Qt::Key_Right, Qt::Key_Return});
    stage().wait_until([&] { return view().messages()->items()[0].reactions().size() == 1; });
    EXPECT_EQ(view().messages()->items()[0].message->reactions[0].emoji, "❤️");

    // The Tab key also reaches the buttons that appear on hover, and the focus returns to them after use.
    while (!stage().focus().startsWith("hr-"))
        press({Qt::Key_Tab});
    press({Qt::Key_Return});
    stage().wait_until([&] { return stage().focus().isEmpty(); });
    press({Qt::Key_Right, Qt::Key_Right, Qt::Key_Return});
    stage().wait_until([&] { return view().messages()->items()[0].reactions().size() == 2; });
    stage().wait_until([&] { return stage().focus().startsWith("hr-"); });
    press({Qt::Key_Up});
    EXPECT_EQ(stage().focus(), "messages");

    open_menu(Qt::Key_F10, Qt::ShiftModifier);
    press(
        {Qt::Key_Down, Qt::Key_Down, Qt::Key_Down, Qt::Key_Down, Qt::Key_Down, Qt::Key_Down, Qt::Key_Return});
    press({Qt::Key_Down, Qt::Key_Space});
    EXPECT_EQ(view().selection()->messages().size(), 2);
    press({Qt::Key_Escape});
    EXPECT_FALSE(view().selection()->is_active());
    EXPECT_EQ(stage().focus(), "composer");
}

TEST_F(ChatTest, KeepsTheKeyboardWhereItIsExpected) {
    stage().click("composer");
    hand().press_key(Qt::Key_Backtab, Qt::ShiftModifier);
    ASSERT_EQ(stage().focus(), "attach");
    hand().press_key(Qt::Key_Space);
    stage().wait_until([&] { return stage().shows("attach-files"); });
    stage().picture();
    EXPECT_LT(middle_of(stage().element("attach-poll")).y(), stage().element("attach").mapToScene({}).y())
        << "the button stays in view, also the first time";
    hand().press_key(Qt::Key_Escape);
    stage().wait_until([&] { return stage().focus() == "attach"; });
    EXPECT_EQ(stage().value("attach", "visualFocus"), true) << "the menu gives back what it was lent";

    stage().click("chat-info");
    stage().wait_until([&] { return stage().shows("info-page"); });
    hand().press_key(Qt::Key_Escape);
    EXPECT_EQ(stage().focus(), "composer") << "a word that begins now must not press a button";
}

TEST_F(ChatTest, SelectingMessagesLeavesTheListWhereItIs) {
    const auto first = say("Here we go");
    for (int i = 0; i < 20; ++i)
        say(std::string(300, 'a' + i) + " goes on");
    const auto top = [&] { return row(first).y(); };
    const auto select = [&](const std::string& message) {
        stage().click(named("msg-", message), Qt::RightButton);
        stage().click("menu-select");
        stage().picture();
    };
    list().goTo(20); // the row that last had the keyboard focus
    stage().picture();
    list().scrollBy(100'000);
    const auto before = top();
    select(first);
    EXPECT_EQ(top(), before);
    hand().press_key(Qt::Key_Escape);

    list().scrollToEnd();
    select(say("The end"));
    hand().press_key(Qt::Key_Escape);
    stage().picture();
    EXPECT_TRUE(list().at_end()) << "though every row has changed its height";
}

TEST_F(ChatTest, CopiesWhatTheMouseSelects) {
    const auto heard = hear("Follow the white rabbit");
    row(heard);
    const QQuickItem& text = stage().element(named("text-", heard));
    const auto copied = [&] {
        hand().press_key(Qt::Key_C, Qt::ControlModifier);
        return QGuiApplication::clipboard()->text();
    };
    hand().type("Hm");
    hand().drag(text.mapToScene({1, 9}), text.mapToScene({300, 9}));
    EXPECT_EQ(copied(), "Follow the white rabbit");
    EXPECT_EQ(stage().focus(), "composer");
    hand().press_key(Qt::Key_A, Qt::ControlModifier);
    EXPECT_EQ(copied(), "Hm") << "it was selected later";

    hand().drag(text.mapToScene({1, 9}), text.mapToScene({300, 9}));
    EXPECT_EQ(copied(), "Follow the white rabbit");
    hand().click(list().mapToScene({300, 5}));
    EXPECT_EQ(stage().value(named("text-", heard), "selectedText"), "");
}

TEST_F(ChatTest, AScriptOpensTheMenuOfTheNewestMessage) {
    say("Mine");
    hear("Yours");
    MainWindow window(stage().window(), shell(), settings(), true);
    Script script(window, {"menu:mine"});
    script.start();
    stage().wait_until([&] { return stage().shows("menu-delete-for-everyone"); });
}

TEST_F(ChatTest, OpensACallsLinkInTheWindow) {
    const auto link = Room::generate(true).url("velmo.example");
    hear("We're here: " + link);
    Home& home = view().home();
    stage().click("link-0");
    EXPECT_EQ(home.page(), Home::CallLink);
    EXPECT_EQ(home.page_text().toStdString(), link);
}

TEST_F(ChatTest, OpensAnInvitationInTheWindow) {
    hear("Here I am: https://velmo.example/c#abc.");
    Home& home = view().home();
    stage().click("link-0");
    EXPECT_EQ(home.page(), Home::AddContact);
    EXPECT_EQ(home.page_text(), "https://velmo.example/c#abc");

    home.closePage();
    list().forceActiveFocus(Qt::TabFocusReason);
    hand().press_key(Qt::Key_Tab);
    EXPECT_EQ(stage().focus(), "link-0");
    hand().press_key(Qt::Key_Return);
    EXPECT_EQ(home.page(), Home::AddContact);

    // When the focused row leaves the view, the list takes the focus.
    home.closePage();
    list().forceActiveFocus(Qt::TabFocusReason);
    hand().press_key(Qt::Key_Tab);
    hear("Far" + std::string(100, '\n') + "below");
    stage().wait_until([&] { return stage().focus() == "messages"; });
}

TEST_F(ChatTest, CountsNothingAsUnreadThatIsReadAsItComes) {
    const Home& home = *shell().home();
    std::vector<std::string> titles;
    std::vector<int> badges;
    QObject::connect(&home, &Home::titleChanged, &stage().window(),
                     [&] { titles.push_back(home.title().toStdString()); });
    QObject::connect(home.chat_rows(), &QAbstractItemModel::dataChanged, &stage().window(),
                     [&] { badges.push_back(home.chat_rows()->rows().front().unread); });
    for (const char* text : {"One", "Two", "Three"})
        hear(text);
    stage().wait_until(
        [&] { return view().entry()->unread == 0 && home.chat_rows()->rows().front().line == "Three"; });
    EXPECT_THAT(titles, testing::Each("velmo"));
    EXPECT_THAT(badges, testing::AllOf(testing::Not(testing::IsEmpty()), testing::Each(0)));
}

TEST_F(ChatTest, ShowsATextOfInvisibleCharactersAsALine) {
    const auto seen = hear("One");
    const auto unseen = hear("\u200b");
    const auto next = hear("Two");
    EXPECT_EQ(row(unseen).height(), row(next).height());
    EXPECT_TRUE(stage().shows(named("msg-", seen)));
}

TEST(MessageText, UnderlinesAWholeLinkAmongWordsFromRightToLeft) {
    const auto width_in = [](const QString& text) {
        Stage stage("MessageText { width: 600; text: \"" + text + "\" }");
        return stage.element("link-0").width();
    };
    const QString link = "https://example.org/שלום";
    EXPECT_EQ(width_in("ראו " + link + " בבקשה"), width_in(link));
}

TEST(MessageText, UnderlinesLinksAtTheSameHeightBesideEveryScript) {
    const auto top_beside = [](const QString& word) {
        Stage stage("MessageText { width: 600; text: \"" + word + " https://example.org\" }");
        return stage.element("link-0").y();
    };
    const qreal usual = top_beside("See");
    for (const char* word : {"دیکھو یہ", "ดู", "看"})
        EXPECT_NEAR(top_beside(word), usual, 1) << word;
}

TEST_F(ChatTest, DeletesTheSelectedMessages) {
    const auto heard = hear("Keep this");
    const auto one = say("One");
    const auto two = say("Two");
    stage().click(named("msg-", one), Qt::RightButton);
    stage().click("menu-select");
    stage().click(named("pick-", heard));
    stage().click(named("pick-", two));
    EXPECT_EQ(stage().value("sel-count", "text"), "3 selected");
    stage().click("sel-delete");
    EXPECT_FALSE(stage().shows("sel-delete-for-everyone"));
    hand().press_key(Qt::Key_Escape);

    stage().click(named("pick-", heard));
    stage().click("sel-delete");
    stage().click("sel-delete-for-everyone");
    stage().wait_until([&] { return !stage().shows(named("msg-", two)); });
    EXPECT_TRUE(eventually([&] { return !bens(one) && !bens(two); }));
    EXPECT_TRUE(stage().shows(named("msg-", heard)));
    EXPECT_FALSE(stage().shows("sel-cancel"));
}

TEST_F(ChatTest, DeletesALineThatTellsOfACall) {
    const MessageRow call{.id = "call",
                          .conv = chat(),
                          .author = ben().account(),
                          .ts = now_ms(),
                          .type = MessageKind::Call,
                          .text = "Missed voice call",
                          .status = MessageStatus::Seen};
    ada().state().store->write([&](sqlite::Connection& db) { return call.insert(db); }).value();
    ada().state().emit(events::MessagesChanged{chat()});
    row("call");
    stage().click("msg-call", Qt::RightButton);
    EXPECT_FALSE(stage().shows("menu-copy") || stage().shows("menu-todo") || stage().shows("me-1"));
    stage().click("menu-select");
    EXPECT_EQ(stage().value("sel-count", "text"), "1 selected");
    stage().click("sel-cancel");
    stage().click("msg-call", Qt::RightButton);
    stage().click("menu-delete");
    stage().wait_until([&] { return !stage().shows("msg-call"); });
}

TEST_F(ChatTest, SendsAFailedMessageOnceMore) {
    const auto failed = fail_to_say("Are you there?");
    stage().click(named("retry-", failed));
    EXPECT_TRUE(eventually([&] { return bens(failed).has_value(); }));
    stage().wait_until([&] { return !stage().shows(named("retry-", failed)); });

    // If the queued message is gone, a retry sends the text as a new message, which replaces the failed one.
    const auto lost = fail_to_say("Hello?");
    ada().state().store->write([](sqlite::Connection& db) { return db.run("DELETE FROM outbox"); }).value();
    stage().click(named("retry-", lost));
    stage().wait_until([&] { return !view().messages()->row_of(lost); });
    EXPECT_EQ(view().messages()->items().back().text(), "Hello?");
    EXPECT_FALSE(bens(lost));
}

TEST_F(ChatTest, IsPicturedAndAccessibleWithUnusualTexts) {
    std::string long_text;
    while (long_text.size() < 8000)
        long_text += "A text that goes on and on, about https://velmo.example and ❤️. ";
    const auto beginning = hear(long_text);
    hear(std::string(300, 'W') + " is a long word");
    const auto question = hear("<b>Are you there?</b> <img src=x>");
    const auto answer =
        operations::send_text(
            ada(), chat(),
            {.text = "Yes 👩‍🚀 ❤️\nwww.velmo.example, for example", .reply = question})
            .wait()
            .value();
    row(answer);
    hear("שלום, מה שלומך?\nאני כותב לך מכתב ארוך מאוד, כי יש לי הרבה זמן ואין לי מה לעשות היום, ולכן הוא "
         "ממשיך "
         "וממשיך עד השורה הבאה.\nAnd in English.");
    operations::react(ben(), answer, "❤️", true).wait().value();
    operations::react(ada(), answer, "❤️", true).wait().value();
    operations::react(ada(), answer, "✅", true).wait().value();
    operations::edit_message(ada(), answer, {.text = "Yes 👩‍🚀 ❤️\nwww.velmo.example"})
        .wait()
        .value();
    fail_to_say("Earlier");
    fail_to_say("Never sent");

    for (const bool dark : {false, true}) {
        theme().set_dark(dark);
        stage().expect_accessible();
        stage().picture(dark ? "chat-dark" : "chat-light");
    }
    theme().set_dark(false);
    list().scrollToRow(*view().messages()->row_of(beginning), 0);
    stage().picture("chat-long");
}

} // namespace velmo
