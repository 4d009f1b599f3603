#include "app/locale/dates.h"
#include "app/tests/conversation.h"
#include "app/tests/sample_files.h"
#include "messenger/engine/state.h"
#include "messenger/messages.h"
#include "store/rows.h"

#include <QCoreApplication>

#include <gmock/gmock.h>
#include <random>

/// Tests what the open chat has loaded while messages are added, removed and changed around it.
namespace velmo {
namespace {

struct ChatHistoryTest : testing::Test, Conversation {
    std::mt19937 random{7};
    int written = 0;

    int any(int from, int to) { return std::uniform_int_distribution(from, to)(random); }

    FileState any_state() { return static_cast<FileState>(any(0, static_cast<int>(FileState::Failed))); }

    /// Adds `count` messages from Ben at once, some of them files and pictures.
    void arrive(int count) {
        const auto write = [&](sqlite::Connection& db) -> sqlite::Result<void> {
            for (int i = 0; i < count; ++i) {
                MessageRow row{.id = "m" + std::to_string(++written),
                               .conv = chat(),
                               .author = ben().account(),
                               .ts = locale::current_time() - 1'000'000 + std::int64_t{100} * written,
                               .type = MessageKind::Text,
                               .text = std::string(any(1, 400), 'a' + written % 26),
                               .status = MessageStatus::Seen};
                if (any(0, 4) == 0) {
                    const auto file = sample_file(row.id, any(0, 1) == 0 ? "a.jpg" : "a.pdf", any_state());
                    row.type = MessageKind::File;
                    row.file_id = file.id;
                    TRY(file.insert(db));
                }
                TRY(row.insert(db));
            }
            return {};
        };
        ada().state().store->write(write).value();
        ada().state().emit(events::MessagesChanged{chat()});
        settle();
    }

    /// Puts the message's file into a random state.
    void change_file(const std::string& message) {
        const std::string file = "file-of-" + message;
        ada()
            .state()
            .store
            ->write([&](sqlite::Connection& db) {
                return db.run("UPDATE file SET state = ? WHERE id = ?", word_of(any_state()), file);
            })
            .value();
        ada().state().emit(events::FileDone{.conversation = chat(), .file = file});
    }

    /// Lets the window read, load pages and draw until nothing changes any more.
    void settle() {
        for (int i = 0; i < 4; ++i)
            stage().picture();
    }

    struct Seen {
        std::string id;
        qreal top;
        bool operator==(const Seen&) const = default;
    };
    std::vector<Seen> look() {
        std::vector<Seen> seen;
        for (int row = list().first_visible(); row <= list().last_visible(); ++row)
            seen.push_back({view().messages()->items()[row].message->id, list().item_of(row)->y()});
        return seen;
    }
    /// The first row whose top is in view.
    Seen read() {
        const auto seen = look();
        return *std::ranges::find_if(seen, [](const Seen& row) { return row.top >= 0; });
    }
    /// Checks that no message is missing between the loaded ones.
    void expect_whole() {
        const auto& items = view().messages()->items();
        const auto stored =
            views::messages_after(ada(), chat(), items.front().cursor(), items.size() - 1).value();
        ASSERT_EQ(stored.size(), items.size() - 1);
        for (std::size_t i = 0; i < stored.size(); ++i)
            ASSERT_EQ(stored[i].id, items[i + 1].message->id);
    }
};

} // namespace

TEST_F(ChatHistoryTest, KeepsTheReadersPlaceWhateverHappens) {
    arrive(1000);
    list().scrollBy(3000);
    for (int step = 0; step < 150; ++step) {
        SCOPED_TRACE(step);
        list().scrollBy(any(-1500, 1600));
        settle();
        const auto before = read();
        const bool stood_at_end = list().at_end();
        const auto& items = view().messages()->items();
        const auto other = items[any(0, static_cast<int>(items.size()) - 1)].message->id;
        switch (any(0, 5)) {
        case 0:
            arrive(any(0, 3) == 0 ? 300 : 1);
            break;
        case 1:
            operations::react(ada(), other, "👍", any(0, 1) == 0).wait().value();
            break;
        case 2:
            if (other != before.id)
                operations::delete_message(ada(), other).wait().value();
            break;
        case 3:
            for (int row = list().first_visible(); row <= list().last_visible(); ++row)
                change_file(items[row].message->id);
            break;
        case 4:
            stage().window().setHeight(any(460, 900));
            break;
        default:
            stage().window().setWidth(any(720, 1400));
        }
        settle();
        expect_whole();
        if (stood_at_end)
            EXPECT_TRUE(list().at_end());
        else if (!list().at_end() && list().first_visible() > 0)
            EXPECT_THAT(look(), testing::Contains(before));
    }
}

TEST_F(ChatHistoryTest, GoesToAnOldMessageAndBackToTheEnd) {
    arrive(1000);
    view().goTo("m17");
    settle();
    const QQuickItem& sought = stage().element("msg-m17");
    EXPECT_NEAR(sought.y() + sought.height() / 2, list().height() / 2, sought.height());
    EXPECT_EQ(view().sought(), "m17");
    expect_whole();
    view().goTo("unknown");
    EXPECT_EQ(view().notice(), "That message isn't here any more.");

    // A message that arrives meanwhile is added at the end, and stays unread until the reader gets there.
    const auto unread = [&] { return view().entry()->unread; };
    const auto missed = operations::send_text(ben().messenger(), chat(), {.text = "Ada?"}).wait().value();
    stage().wait_until([&] { return unread() == 1; });
    settle();
    EXPECT_EQ(unread(), 1);
    EXPECT_TRUE(stage().shows("msg-m17"));
    list().forceActiveFocus();
    hand().press_key(Qt::Key_End);
    row(missed);
    stage().wait_until([&] { return unread() == 0; });
    expect_whole();

    view().goTo("m17");
    settle();
    list().scrollToPosition(1 - list().page_size());
    row(missed);

    view().goTo("m17");
    settle();
    stage().click("composer");
    hand().press_key(Qt::Key_End, Qt::ControlModifier);
    row(missed);

    // A message that the user sends from elsewhere also takes the reader to the end.
    view().goTo("m17");
    settle();
    row(operations::send_text(ada(), chat(), {.text = "Yes?"}).wait().value());
}

TEST_F(ChatHistoryTest, WhatArrivesBelowStaysUnreadUntilTheReaderGetsThere) {
    arrive(30); // all of them are loaded
    const QString open = QString::fromStdString(chat());
    Home& home = view().home();
    const auto unread = [&] { return home.app()->chat(chat())->unread; };
    const auto miss = [&] {
        operations::send_text(ben().messenger(), chat(), {.text = "Ada?"}).wait().value();
        stage().wait_until([&] { return unread() == 1; });
        settle();
        EXPECT_EQ(unread(), 1);
    };
    list().scrollBy(500);
    settle();
    miss();
    list().scrollBy(-10'000);
    stage().wait_until([&] { return unread() == 0; });

    // Opening the chat leads there, too, unless it is opened at an old message.
    list().scrollBy(500);
    settle();
    miss();
    home.openChat(open);
    stage().wait_until([&] { return unread() == 0; });
    home.openChat({});
    miss();
    home.openChat(open, "m3");
    settle();
    EXPECT_EQ(unread(), 1);
}

TEST_F(ChatHistoryTest, LoadsOlderMessagesAfterNewerOnesDisappeared) {
    arrive(1000);
    list().scrollBy(500);
    settle();
    ASSERT_FALSE(list().at_end());
    const auto oldest = view().messages()->items().front().message->ts;
    const auto disappear = [&](sqlite::Connection& db) {
        return db.run("DELETE FROM message WHERE ts >= ?", oldest);
    };
    ada().state().store->write(disappear).value();
    ada().state().emit(events::MessagesChanged{chat()});
    settle();
    ASSERT_FALSE(view().messages()->items().empty());
    expect_whole();
}

TEST_F(ChatHistoryTest, StaysWhereItIsReadWhenALineComesInOverIt) {
    arrive(200);
    list().scrollBy(2000);
    settle();
    const QQuickItem& row = *list().item_of(list().last_visible() - 1);
    const qreal place = row.mapToScene({}).y();
    const qreal top = list().mapToScene({}).y();
    view().find()->open();
    settle();
    EXPECT_GT(list().mapToScene({}).y(), top);
    EXPECT_EQ(row.mapToScene({}).y(), place);
    view().find()->close();
    settle();
    EXPECT_EQ(row.mapToScene({}).y(), place);
}

TEST_F(ChatHistoryTest, PageKeysScrollWhileTheComposerHasTheFocus) {
    arrive(200);
    stage().click("composer");
    hand().press_key(Qt::Key_PageUp);
    hand().press_key(Qt::Key_PageUp);
    settle();
    EXPECT_FALSE(stage().shows("msg-m199"));
    EXPECT_EQ(stage().focus(), "composer");
    hand().press_key(Qt::Key_PageDown);
    hand().press_key(Qt::Key_PageDown);
    settle();
    EXPECT_TRUE(stage().shows("msg-m199"));
}

TEST_F(ChatHistoryTest, KeepsItsRowsWhenTheyCannotBeRead) {
    arrive(200);
    const auto run = [&](const char* statement) {
        ada().state().store->write([&](sqlite::Connection& db) { return db.execute(statement); }).value();
    };
    list().scrollBy(100'000);
    settle();
    run("ALTER TABLE reaction RENAME TO hidden");
    const auto before = view().messages()->items();
    arrive(1);
    list().scrollBy(100'000);
    settle();
    EXPECT_EQ(view().messages()->items(), before);

    run("ALTER TABLE hidden RENAME TO reaction");
    list().scrollToEnd();
    arrive(1);
    expect_whole();
    EXPECT_TRUE(stage().shows("msg-m202"));
    for (int page = 0; page < 3; ++page) {
        list().scrollBy(100'000);
        settle();
    }
    EXPECT_TRUE(stage().shows("msg-m1"));
}

TEST_F(ChatHistoryTest, SaysWhenAChatCannotBeRead) {
    arrive(1);
    const auto run = [&](const char* statement) {
        ada().state().store->write([&](sqlite::Connection& db) { return db.execute(statement); }).value();
    };
    run("ALTER TABLE reaction RENAME TO hidden");
    view().messages()->open();
    settle();
    EXPECT_TRUE(stage().shows("unreadable"));
    stage().picture("unreadable-chat");
    run("ALTER TABLE hidden RENAME TO reaction");
    arrive(1);
    settle();
    EXPECT_TRUE(stage().shows("msg-m1"));
    EXPECT_FALSE(stage().shows("unreadable"));
}

} // namespace velmo
