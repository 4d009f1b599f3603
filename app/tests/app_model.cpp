#include "app/model/app_model.h"

#include "app/content/transfer_progress.h"
#include "app/model/window_thread.h"
#include "app/tests/test_account.h"
#include "core/try.h"
#include "messenger/engine/state.h"

#include <QCoreApplication>
#include <gtest/gtest.h>

#include <thread>

namespace velmo {
namespace {

/// Processes everything that is due on the window's thread.
void settle() {
    for (int i = 0; i < 3; ++i)
        QCoreApplication::processEvents();
}

} // namespace

TEST(WhenDone, ACallbackRunsOnTheWindowsThreadAndNotAfterItsReceiver) {
    const auto window_thread = std::this_thread::get_id();
    auto closed = std::make_unique<QObject>();
    QObject open;
    std::vector<std::string> log;
    Operation<int>::Promise first;
    Operation<int>::Promise second;
    Operation<int>::Promise third;
    const auto note = [&](const std::string& name) {
        return [&, name](Result<int> result) {
            EXPECT_EQ(std::this_thread::get_id(), window_thread);
            log.push_back(name + (result ? std::to_string(*result) : result.error().message()));
        };
    };
    when_done(first.operation(), &open, note("first "));
    when_done(second.operation(), closed.get(), note("second "));
    when_done(third.operation(), &open, note("third "));
    std::thread([&] {
        first.finish(1);
        second.finish(2);
        const Operation<int>::Promise dropped = std::move(third);
    }).join();
    EXPECT_TRUE(log.empty());
    closed.reset();
    settle();
    EXPECT_EQ(log, (std::vector<std::string>{"first 1", "third the messenger has stopped"}));
}

TEST(AppModel, ListsStayAsTheyAreIfTheyCantBeRead) {
    Account account;
    account.add_chat({.name = "Bob"});
    account.add_person("Zoë", ContactState::Request);
    account.open();
    account.write([](sqlite::Connection& db) -> sqlite::Result<void> {
        TRY(db.run("ALTER TABLE conversation RENAME TO elsewhere"));
        TRY(db.run("ALTER TABLE contact RENAME TO elsewhere2"));
        return {};
    });
    auto& engine = account.app().messenger().state();
    engine.emit(events::ConversationChanged{"chat-1"});
    settle();
    engine.emit(events::Refresh{});
    settle();
    EXPECT_EQ(account.app().chats().size(), 1);
    EXPECT_EQ(account.app().requests().size(), 1);
}

TEST(AppModel, TheWindowsTitleTellsNothingOfMutedAndSecretChats) {
    Account account;
    account.add_chat({.name = "Bob", .unread = 1});
    account.add_chat({.name = "Ann", .unread = 2, .muted = true});
    account.add_chat({.name = "Eve", .unread = 4, .kind = ChatKind::Secret});
    account.open();
    EXPECT_EQ(account.home().title(), "velmo (1)");
}

TEST(AppModel, ManyEventsLeaveTheWindowTimeForOtherThings) {
    Account account;
    account.open();
    settle();
    std::vector<std::string> taken;
    account.app().follow(&account.app(),
                         [&](const events::MessagesChanged& event) { taken.push_back(event.conversation); });
    std::vector<std::string> sent;
    for (int i = 0; i < 1000; ++i)
        account.app().messenger().state().emit(events::MessagesChanged{sent.emplace_back(std::to_string(i))});
    QCoreApplication::sendPostedEvents();
    EXPECT_LT(taken.size(), sent.size());
    for (int i = 0; i < 100 && taken.size() < sent.size(); ++i)
        QCoreApplication::sendPostedEvents();
    EXPECT_EQ(taken, sent);
}

TEST(AppModel, TellsInWordsHowSomebodyIs) {
    Account account;
    account.open();
    auto& presence = account.app().messenger().state().presence;
    EXPECT_EQ(account.app().presenceLine("bob"), "");
    presence.watch({"bob"});
    presence.come("bob");
    EXPECT_EQ(account.app().presenceLine("bob"), "Online");
    using enum StatusState;
    const std::pair<PeerStatus, const char*> cases[] = {
        {{Dnd, {}, {}, {}}, "Do Not Disturb"},   {{Idle, "Lunch", "🍕", {}}, "Idle · 🍕 Lunch"},
        {{Online, {}, "🍕", {}}, "Online · 🍕"}, {{Online, "Lunch", {}, 1}, "Online"},
        {{Invisible, "Lunch", {}, {}}, ""},
    };
    for (const auto& [status, words] : cases) {
        presence.publish("bob", status);
        EXPECT_EQ(account.app().presenceLine("bob"), QString(words));
    }
}

TEST(AppModel, ATransferShowsTheProgressOfItsOwnFile) {
    Account account;
    account.open();
    TransferProgress transfer;
    transfer.setProperty("app", QVariant::fromValue(&account.app()));
    transfer.set_file("mine");
    static_cast<QQmlParserStatus&>(transfer).componentComplete();
    auto& engine = account.app().messenger().state();
    engine.emit(events::FileProgress{.conversation = {}, .file = "mine", .fraction = 0.5, .receiving = true});
    engine.emit(
        events::FileProgress{.conversation = {}, .file = "other", .fraction = 0.7, .receiving = true});
    settle();
    EXPECT_EQ(transfer.fraction(), 0.5);
    transfer.set_file("another");
    EXPECT_EQ(transfer.fraction(), 0) << "its row shows another message now";
}

} // namespace velmo
