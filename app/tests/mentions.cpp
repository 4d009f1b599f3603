#include "app/chat/mentions.h"

#include "app/chat/composer.h"
#include "app/tests/group_meeting.h"

#include <QInputMethodEvent>

namespace velmo {
namespace {

struct MentionsInGroup : GroupMeeting {
    std::string group;
    std::unique_ptr<Stage> stage;

    void SetUp() override {
        GroupMeeting::SetUp();
        group = form_group();
        stage.reset(new Stage(show()));
    }
    Mentions& mentions() { return *chat_of(*stage).composer()->mentions(); }
    /// The names suggested after `text`, separated by spaces.
    std::string suggested(const QString& text) {
        chat_of(*stage).composer()->set_text(text);
        QStringList names;
        for (const QVariant& row : mentions().suggestions())
            names += row.value<MentionRow>().name;
        return names.join(" ").toStdString();
    }
    MessageEntry newest_of_ben() {
        std::optional<MessageEntry> newest;
        EXPECT_TRUE(eventually_here([&] {
            const auto page = views::message_page(ben.messenger(), group, 1).value();
            if (!page.empty() && page[0].kind == MessageKind::Text)
                newest = page[0];
            return newest.has_value();
        }));
        return newest.value_or(MessageEntry());
    }
};

} // namespace

TEST_F(MentionsInGroup, SuggestWhomTheTextMayMean) {
    ASSERT_TRUE(operations::set_alias(here(), cleo.account(), "Old Benny").wait());
    ASSERT_TRUE(eventually_here([&] { return suggested("@o") == "Old Benny everyone"; }));
    const std::pair<const char*, const char*> cases[] = {
        {"@", "Ben Old Benny everyone"},
        {"hello @BE", "Ben Old Benny"},
        {"@cle", "Old Benny"},
        {"@every", "everyone"},
        {"@ada", ""},
        {"mail@be", ""},
        {"@be\nn", ""},
        {"@old b", "Old Benny"},
        {"@old b n", ""},
        {"no", ""},
    };
    for (const auto& [text, names] : cases)
        EXPECT_EQ(suggested(text), names) << text;
}

TEST_F(MentionsInGroup, ReachWhoWasPickedByKeyboard) {
    stage->click("composer");
    stage->hand().type("Hi @");
    stage->picture("mentions");
    stage->expect_accessible();
    stage->hand().press_key(Qt::Key_Up);
    EXPECT_EQ(mentions().current(), 2);
    stage->hand().press_key(Qt::Key_Down);
    stage->hand().press_key(Qt::Key_Return);
    EXPECT_EQ(stage->value("composer", "text"), "Hi @Ben ");
    stage->hand().type("and @Cleo");
    stage->hand().press_key(Qt::Key_Escape);
    stage->hand().press_key(Qt::Key_Return);
    const auto message = newest_of_ben();
    EXPECT_EQ(message.text, "Hi @Ben and @Cleo");
    EXPECT_EQ(message.mentions, std::vector{ben.account()}) << "a typed name mentions nobody";
    EXPECT_TRUE(message.mentions_me);
    stage->picture();
    stage->picture("mentioned");

    // Editing a message keeps its mentions. The unfinished message comes back afterwards, with its own
    // mentions.
    stage->hand().type("@cl");
    stage->hand().press_key(Qt::Key_Tab);
    ChatItem sent;
    sent.message = std::make_shared<MessageEntry>(views::message(here(), message.id).value());
    chat_of(*stage).composer()->edit(sent);
    stage->hand().type("!");
    stage->hand().press_key(Qt::Key_Return);
    ASSERT_TRUE(eventually_here([&] { return newest_of_ben().text == "Hi @Ben and @Cleo!"; }));
    EXPECT_EQ(newest_of_ben().mentions, std::vector{ben.account()});
    EXPECT_EQ(stage->value("composer", "text"), "@Cleo ");
    stage->hand().press_key(Qt::Key_Return);
    ASSERT_TRUE(eventually_here([&] { return newest_of_ben().text == "@Cleo"; }));
    EXPECT_EQ(newest_of_ben().mentions, std::vector{cleo.account()});
}

TEST_F(MentionsInGroup, OfferNobodyElseOnceSomebodyIsPicked) {
    ASSERT_TRUE(operations::set_alias(here(), cleo.account(), "Big Ben Smith").wait());
    ASSERT_TRUE(eventually_here([&] { return suggested("@be") == "Ben Big Ben Smith"; }));
    stage->click("composer");
    stage->hand().press_key(Qt::Key_Return);
    EXPECT_EQ(stage->value("composer", "text"), "@Ben ");
    // A look at another chat doesn't change that.
    ada.home().openChat({});
    ada.home().openChat(QString::fromStdString(group));
    stage->click("composer");
    stage->hand().press_key(Qt::Key_Return);
    const auto message = newest_of_ben();
    EXPECT_EQ(message.text, "@Ben");
    EXPECT_EQ(message.mentions, std::vector{ben.account()});
}

/// Clicking makes the input method commit its text. That mustn't change which suggestion is under the
/// pointer.
TEST_F(MentionsInGroup, ReachWhoWasPickedWhileComposing) {
    stage->click("composer");
    stage->hand().type("@");
    QInputMethodEvent composing("e", {});
    QCoreApplication::sendEvent(&stage->element("composer"), &composing);
    ASSERT_EQ(mentions().suggestions().size(), 3);
    const auto row = mentions().suggestions().at(1).value<MentionRow>();
    stage->click("mention-1");
    EXPECT_EQ(stage->value("composer", "text"), "@" + row.written + " ");
}

TEST_F(MentionsInGroup, AReplyCanBeCancelledWhileNamesAreSuggested) {
    const auto message = operations::send_text(here(), group, {.text = "Well?"}).wait().value();
    ChatItem sent;
    sent.message = std::make_shared<MessageEntry>(views::message(here(), message).value());
    Composer& composer = *chat_of(*stage).composer();
    composer.reply(sent);
    EXPECT_EQ(suggested("@b"), "Ben");
    stage->click("cancel-reply");
    EXPECT_EQ(composer.task(), Composer::Writing);
}

/// The user's own messages show the faces of their readers, and everybody's names after a click.
TEST_F(MentionsInGroup, OwnMessagesShowWhoHasReadThem) {
    const auto message = operations::send_text(here(), group, {.text = "Who reads this?"}).wait().value();
    const auto faces = "faces-" + QString::fromStdString(message);
    stage->wait_until([&] { return stage->shows(faces); });
    ASSERT_TRUE(operations::mark_read(ben, group).wait());
    stage->wait_until([&] { return stage->value(faces, "text").toString().startsWith("Read: Ben"); });
    stage->click(faces);
    stage->picture();
    stage->picture("readers");
    stage->expect_accessible();
}

} // namespace velmo
