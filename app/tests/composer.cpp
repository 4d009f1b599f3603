#include "app/chat/composer.h"

#include "app/chat/attachments.h"
#include "app/tests/conversation.h"
#include "app/ui/theme.h"
#include "messenger/chats.h"
#include "messenger/contacts.h"
#include "messenger/files.h"
#include "messenger/messages.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QInputMethodEvent>
#include <QMimeData>

#include <gmock/gmock.h>

namespace velmo {
namespace {

struct ComposerTest : testing::Test, Conversation {
    /// Usable while no chat is open, unlike `view()`.
    ChatView& pane = view();

    QString written() { return stage().value("composer", "text").toString(); }
    void write(const QString& text) { hand().type(text); }
    void enter(Qt::KeyboardModifiers modifiers = {}) { hand().press_key(Qt::Key_Return, modifiers, "\r"); }
    void escape() { hand().press_key(Qt::Key_Escape); }

    bool ben_has(const std::string& text) {
        return eventually([&] { return bens_newest() && bens_newest()->text == text; });
    }
    std::optional<MessageEntry> bens_newest() {
        const auto page = views::message_page(ben().messenger(), chat(), 1).value();
        return page.empty() ? std::nullopt : std::optional(page.front());
    }
    /// Makes the database refuse such changes to messages, as if the disk were full.
    void refuse_to_store(const std::string& change) {
        ada()
            .state()
            .store
            ->write([&](sqlite::Connection& db) {
                return db.run("CREATE TRIGGER full BEFORE " + change +
                              " ON message BEGIN SELECT RAISE(ABORT, 'disk full'); END");
            })
            .value();
    }
    void wait_for_notice(const QString& beginning) {
        stage().wait_until([&] { return pane.notice().startsWith(beginning); });
        EXPECT_TRUE(pane.notice_is_error());
        EXPECT_TRUE(stage().shows("chat-notice"));
    }
};

} // namespace

TEST_F(ComposerTest, SendsWhatIsWritten) {
    write("  Hello 👩‍🚀");
    EXPECT_TRUE(eventually([&] { return !views::typing_in(ben(), chat()).empty(); }));
    enter(Qt::ShiftModifier);
    write("שלום");
    enter();
    EXPECT_EQ(written(), "");
    EXPECT_TRUE(ben_has("Hello 👩‍🚀\nשלום"));

    write("By the button");
    stage().click("send");
    EXPECT_TRUE(ben_has("By the button"));
    EXPECT_EQ(stage().focus(), "composer");

    write("   ");
    enter();
    EXPECT_EQ(written(), "   ");
    EXPECT_TRUE(stage().shows("record"));

    stage().wait_until([&] { return list().last_visible() == 1; });
    for (const char* before : {"attach", "messages"}) {
        hand().press_key(Qt::Key_Backtab, Qt::ShiftModifier);
        EXPECT_EQ(stage().focus(), before);
    }
    // On its way back to the composer, the Tab key passes the message's buttons.
    for (const char* button : {"hr-", "hp-", "attach"}) {
        hand().press_key(Qt::Key_Tab, {}, "\t");
        EXPECT_TRUE(stage().focus().startsWith(button));
    }
    hand().press_key(Qt::Key_Tab, {}, "\t");
    EXPECT_EQ(stage().focus(), "composer");
    EXPECT_EQ(written(), "   ");
}

/// In Korean, for example, the last syllable may still change when the user has finished writing.
TEST_F(ComposerTest, LosesNothingThatIsStillComposed) {
    const auto hand_over = [&](const QString& composed, const QString& written = {}) {
        QInputMethodEvent event(composed, {});
        event.setCommitString(written);
        QCoreApplication::sendEvent(&stage().element("composer"), &event);
    };
    hand_over("네");
    stage().click("send");
    hand_over("", "네"); // commits the syllable that was already sent
    EXPECT_EQ(written(), "");
    EXPECT_TRUE(ben_has("네"));

    hand_over("응");
    stage().click("send");
    hand_over("응");
    hand_over("", "응"); // commits the same syllable, typed again right after sending
    EXPECT_EQ(written(), "응");

    write("안");
    hand_over("녕");
    pane.home().openChat({});
    pane.home().openChat(QString::fromStdString(chat()));
    EXPECT_EQ(written(), "응안녕");

    hand_over("하");
    QFocusEvent to_another_window(QEvent::FocusAboutToChange, Qt::ActiveWindowFocusReason);
    QCoreApplication::sendEvent(&stage().window(), &to_another_window);
    EXPECT_EQ(written(), "응안녕하");
}

TEST_F(ComposerTest, PastesOnlyPlainText) {
    auto* copied = new QMimeData;
    copied->setHtml("<b>bold</b><img src='http://127.0.0.1:9/spy.png'>");
    copied->setText("bold");
    QGuiApplication::clipboard()->setMimeData(copied);
    write("Hello ");
    hand().press_key(Qt::Key_V, Qt::ControlModifier);
    EXPECT_EQ(written(), "Hello bold");
    hand().press_key(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(written(), "Hello ");
    hand().press_key(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(written(), "");
    hand().press_key(Qt::Key_Z, Qt::ControlModifier | Qt::ShiftModifier);
    EXPECT_EQ(written(), "Hello ");
}

TEST_F(ComposerTest, HoldsAsMuchAsAMessage) {
    pane.composer()->set_text(QString(2000, QChar(0x5E9)));
    enter();
    EXPECT_EQ(written(), "");
    EXPECT_TRUE(eventually([&] { return bens_newest() && bens_newest()->text->size() == 4000; }));

    // A longer text would be sent as a file, which an edited message can't become.
    stage().wait_until([&] { return list().last_visible() == 0; });
    hand().press_key(Qt::Key_Up);
    pane.composer()->set_text(QString(2001, QChar(0x5E9)));
    enter();
    wait_for_notice("That's more than a message holds.");
    EXPECT_EQ(written().size(), 2001);
    hand().press_key(Qt::Key_Backspace);
    enter();
    EXPECT_EQ(written(), "");
    EXPECT_EQ(pane.notice(), "");
}

TEST_F(ComposerTest, SaysWhyABlockedPersonGetsNothing) {
    operations::block(ada(), ben().account()).wait().value();
    write("Hello");
    enter();
    wait_for_notice("You blocked them. Unblock them in their Info first.");
}

TEST_F(ComposerTest, LosesNothingThatCannotBeSent) {
    const auto question = hear("Well?");
    refuse_to_store("INSERT");
    stage().click("msg-" + QString::fromStdString(question), Qt::RightButton);
    stage().click("menu-reply");
    write("First");
    enter();
    write("Second");
    wait_for_notice("Couldn't send: ");
    EXPECT_EQ(written(), "First\nSecond");
    EXPECT_EQ(pane.composer()->subject(), "Well?");

    // A text that couldn't be sent returns to the chat it was written in.
    enter();
    pane.home().openChat({});
    stage().wait_until([&] { return !pane.notice().isEmpty(); });
    EXPECT_EQ(pane.composer()->text(), "");
    pane.home().openChat(QString::fromStdString(chat()));
    EXPECT_EQ(written(), "First\nSecond");
}

TEST_F(ComposerTest, EditsTheNewestMessage) {
    const auto said = say("Helo");
    hear("What?");
    hand().press_key(Qt::Key_Up);
    EXPECT_TRUE(stage().shows("cancel-edit"));
    EXPECT_EQ(written(), "Helo");
    write("!");
    escape();
    EXPECT_EQ(written(), "");

    write("A draft");
    stage().click("msg-" + QString::fromStdString(said), Qt::RightButton);
    stage().click("menu-edit");
    write(" there");
    enter();
    EXPECT_EQ(written(), "A draft");
    EXPECT_TRUE(eventually([&] { return bens(said)->text == "Helo there"; }));

    stage().wait_until([&] { return pane.messages()->items().front().text() == "Helo there"; });

    // The text must remain an edit. Otherwise it would be sent as a new message.
    refuse_to_store("UPDATE");
    stage().click("msg-" + QString::fromStdString(said), Qt::RightButton);
    stage().click("menu-edit");
    write("!");
    enter();
    wait_for_notice("Couldn't edit that message.");
    EXPECT_TRUE(stage().shows("cancel-edit"));
    EXPECT_EQ(written(), "Helo there!");
    escape();
    EXPECT_EQ(written(), "A draft");
}

TEST_F(ComposerTest, CanRemoveTheCaptionOfAFile) {
    const auto sent =
        operations::send_file(ada(), chat(),
                              {.content = Bytes(9, 'a'), .message = {.text = "Read this"}, .name = "a.txt"})
            .wait()
            .value();
    stage().wait_until([&] { return bens(sent) && pane.messages()->row_of(sent); });
    hand().press_key(Qt::Key_Up);
    ASSERT_EQ(written(), "Read this");
    hand().press_key(Qt::Key_A, Qt::ControlModifier);
    hand().press_key(Qt::Key_Backspace);
    enter();
    EXPECT_FALSE(stage().shows("cancel-edit"));
    EXPECT_TRUE(eventually([&] { return bens(sent)->text == ""; }));
}

TEST_F(ComposerTest, AnswersAMessage) {
    const auto question = hear("Shall we\nmeet?");
    say("Wait");
    write("Yes");
    hand().press_key(Qt::Key_Home);
    hand().press_key(Qt::Key_Up);
    EXPECT_EQ(pane.composer()->task(), Composer::Writing);
    hand().press_key(Qt::Key_End);
    stage().click("msg-" + QString::fromStdString(question), Qt::RightButton);
    stage().click("menu-reply");
    EXPECT_EQ(stage().value("composer-subject", "text"), "Shall we meet?");
    enter();
    EXPECT_TRUE(ben_has("Yes"));
    EXPECT_EQ(bens_newest()->reply->id, question);
    EXPECT_FALSE(stage().shows("cancel-reply"));
}

TEST_F(ComposerTest, StopsReplyingToADeletedMessage) {
    const auto secret = hear("Nobody reads this tomorrow");
    const QString row = "msg-" + QString::fromStdString(secret);
    stage().click(row, Qt::RightButton);
    stage().click("menu-reply");
    stage().click(row, Qt::RightButton);
    ASSERT_TRUE(stage().shows("menu-reply"));
    ASSERT_TRUE(operations::delete_message(ada(), secret).wait());
    stage().wait_until([&] { return pane.composer()->task() == Composer::Writing; });
    stage().wait_until([&] { return !stage().shows("menu-reply"); });
    EXPECT_EQ(pane.composer()->subject(), "");
}

TEST_F(ComposerTest, KeepsADraftForEachChat) {
    say("Sent");
    write("Not finished");
    const auto leave_and_return = [&] {
        pane.home().openChat({});
        EXPECT_EQ(pane.composer()->text(), "");
        pane.home().openChat(QString::fromStdString(chat()));
    };
    leave_and_return();
    EXPECT_EQ(written(), "Not finished");
    write("!");

    // Text written while editing a message isn't kept as a draft.
    stage().click("msg-" + QString::fromStdString(pane.messages()->items().back().message->id),
                  Qt::RightButton);
    stage().click("menu-edit");
    leave_and_return();
    EXPECT_EQ(written(), "Not finished!");
    EXPECT_FALSE(stage().shows("cancel-edit"));
}

TEST_F(ComposerTest, KeepsTheDraftForASuddenEnd) {
    const auto kept = [&] { return operations::take_drafts(ada()).wait().value()[chat()]; };
    write("Not finished");
    stage().wait_until([&] { return kept() == "Not finished"; });
    enter();
    stage().wait_until([&] { return kept().empty(); });

    write("See this");
    stage().wait_until([&] { return kept() == "See this"; });
    QMimeData copied;
    copied.setText(QString(70'000, 'a'));
    pane.attachments()->paste(copied);
    ASSERT_TRUE(stage().shows("caption"));
    EXPECT_EQ(kept(), "See this");
    stage().click("box-send");
    stage().wait_until([&] { return kept().empty(); });
}

TEST_F(ComposerTest, IsPicturedAndAccessible) {
    say("Hello <b>Ben</b>, this is the message that is about to be answered");
    for (const bool dark : {false, true}) {
        theme().set_dark(dark);
        const QString suffix = dark ? "-dark" : "-light";
        stage().picture("composer-empty" + suffix);
        pane.composer()->reply(ChatItem(pane.messages()->items().back()));
        pane.composer()->set_text("שלום\n❤️ and a line that is long enough to need more room than there is in "
                                  "the composer, whatever the width of the window may be\nthree");
        pane.show_error("Couldn't send: offline.");
        stage().expect_accessible();
        stage().picture("composer-reply" + suffix);
        pane.composer()->edit(ChatItem(pane.messages()->items().back()));
        stage().picture("composer-edit" + suffix);
        pane.composer()->escape();
        pane.composer()->set_text(QString("line\n").repeated(40));
        stage().picture("composer-long" + suffix);
        pane.composer()->set_text({});
    }
    theme().set_dark(false);
}

} // namespace velmo
