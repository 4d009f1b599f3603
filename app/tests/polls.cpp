#include "app/chat/poll_form.h"
#include "app/tests/group_meeting.h"
#include "app/ui/theme.h"

#include <QInputMethodEvent>

namespace velmo {
namespace {

using Choices = std::vector<std::int64_t>;

PollView poll_with(bool multi, const Choices& mine) {
    PollView poll;
    poll.options.resize(4);
    poll.multi = multi;
    for (const auto place : mine)
        poll.options.at(place).mine = true;
    return poll;
}

struct Polls : GroupMeeting {
    std::string newest(const User& user, const std::string& chat) {
        std::string id;
        EXPECT_TRUE(eventually_here([&] {
            const auto page = views::message_page(user.messenger(), chat, 1).value();
            id = page.empty() || !page[0].poll ? "" : page[0].id;
            return !id.empty();
        }));
        return id;
    }
};

} // namespace

TEST(ChatPoll, AClickAddsReplacesOrTakesBack) {
    const std::tuple<bool, Choices, int, Choices> cases[] = {
        {true, {0, 2}, 1, {0, 1, 2}}, {true, {0, 2}, 2, {0}}, {true, {}, 3, {3}},
        {false, {1}, 1, {}},          {false, {1}, 3, {3}},   {false, {}, 0, {0}},
    };
    for (const auto& [multi, mine, clicked, expected] : cases)
        EXPECT_EQ(choices_after_click(poll_with(multi, mine), clicked), expected) << clicked;
}

TEST(ChatPoll, SharesAreOfTheVotersAndTheBestStandOut) {
    PollView poll = poll_with(true, {});
    const std::vector<AccountId> people{"a", "b", "c"};
    poll.options[0].voters = people;
    poll.options[1].voters = {"a", "b"};
    poll.voters = 3;
    const auto shown = [&](int place) {
        auto message = std::make_shared<MessageEntry>();
        message->poll = poll;
        return ChatPoll{message}.options().at(place).value<ChatPollOption>();
    };
    EXPECT_EQ(shown(0).percent, 100);
    EXPECT_EQ(shown(1).percent, 67);
    EXPECT_FALSE(shown(0).stands_out) << "while it is open, only what the user chose does";
    poll.closed_at = 1;
    EXPECT_TRUE(shown(0).stands_out);
    EXPECT_FALSE(shown(1).stands_out);
}

TEST_F(Polls, AreWrittenByKeyboardAndAnsweredByAClick) {
    const auto group = form_group();
    Stage stage = show();
    const auto advice = [&] { return stage.value("poll-advice", "text").toString().toStdString(); };
    const auto write = [&](const char* text, Qt::Key next = Qt::Key_Return) {
        stage.hand().type(text);
        stage.hand().press_key(next);
        stage.picture();
    };
    stage.click("attach");
    stage.click("attach-poll");
    stage.picture();
    ASSERT_EQ(stage.focus(), "poll-question");
    EXPECT_EQ(advice(), "Ask a question.");
    write("Where do we eat on Friday? שלום 🍕");
    EXPECT_EQ(advice(), "Add at least two options.");
    write("Pizza");
    QInputMethodEvent composing("Sou", {});
    QCoreApplication::sendEvent(&stage.element("poll-option-1"), &composing);
    EXPECT_EQ(advice(), "Up to 12 options.") << "also while the last option is still being composed";
    QInputMethodEvent cleared;
    QCoreApplication::sendEvent(&stage.element("poll-option-1"), &cleared);
    write(" pizza ", Qt::Key_Tab);
    EXPECT_EQ(advice(), "Each option only once.");
    ASSERT_EQ(stage.focus(), "poll-option-2") << "there is always one more place";
    write("Soup");
    for (int more = 3; more < 12; ++more)
        write(QByteArray::number(more).constData(), Qt::Key_Tab);
    EXPECT_EQ(stage.focus(), "poll-multi") << "past what removes the last one";
    for (int more = 11; more >= 3; --more)
        stage.click("remove-option-" + QString::number(more));
    stage.click("remove-option-1");
    EXPECT_EQ(advice(), "Up to 12 options.");
    stage.picture("poll-form");
    stage.expect_accessible();
    stage.click("poll-send");
    const auto poll = newest(ben, group);
    EXPECT_EQ(views::message(ben.messenger(), poll)->poll->options.size(), 2);

    ASSERT_TRUE(operations::vote(ben, poll, {0}).wait());
    const auto option = "opt-" + QString::fromStdString(poll) + "-1";
    stage.wait_until([&] { return stage.shows(option); });
    stage.wait_until(
        [&] { return stage.focus() == "composer"; }); // The poll may appear before its form closes.
    stage.picture();
    stage.element(option).forceActiveFocus(Qt::TabFocusReason);
    stage.hand().press_key(Qt::Key_Space);
    const auto voters = [&] { return views::message(here(), poll)->poll->voters; };
    stage.wait_until([&] { return voters() == 2; });
    const auto button = "voters-" + QString::fromStdString(poll);
    stage.wait_until([&] { return stage.shows(button); });
    EXPECT_EQ(stage.focus(), option) << "the keyboard stays at the answer";
    stage.click(button);
    for (const bool dark : {false, true}) {
        theme().set_dark(dark);
        stage.picture();
        stage.picture(dark ? "poll-dark" : "poll-light");
    }
    theme().set_dark(false);
    stage.expect_accessible();
    stage.hand().press_key(Qt::Key_F, Qt::ControlModifier);
    stage.hand().type("eat");
    stage.wait_until([&] { return stage.value("text-" + QString::fromStdString(poll), "query") == "eat"; });
    stage.picture("poll-found");
    stage.hand().press_key(Qt::Key_Escape);

    stage.click("end-" + QString::fromStdString(poll));
    stage.click("dialog-confirm");
    ASSERT_TRUE(
        eventually_here([&] { return views::message(ben.messenger(), poll)->poll->closed_at.has_value(); }));
}

/// A poll that can't be sent stays in its form, so that the user loses nothing.
TEST_F(Polls, StayInTheirFormWhenTheyCannotBeSent) {
    form_group();
    Stage stage = show();
    ada.write([](sqlite::Connection& db) -> sqlite::Result<void> {
        const auto made =
            db.run("CREATE TRIGGER refuse BEFORE INSERT ON poll BEGIN SELECT RAISE(ABORT, 'refused'); END");
        return made ? sqlite::Result<void>() : std::unexpected(made.error());
    });
    ChatView& view = chat_of(stage);
    view.openPollForm();
    PollForm& form = *view.poll_form();
    form.setProperty("question", "Lunch?");
    form.setOption(0, "Pizza");
    form.setOption(1, "Soup");
    form.send();
    stage.wait_until([&] { return !form.busy(); });
    ASSERT_EQ(view.poll_form(), &form);
    EXPECT_EQ(stage.value("poll-advice", "text"), "Couldn't send the poll.");
    EXPECT_TRUE(form.can_send());
}

} // namespace velmo
