#include "messenger/messenger.h"

#include "core/envelope.h"
#include "core/ids.h"
#include "messenger/contacts.h"
#include "messenger/engine/operate.h"
#include "messenger/tests/user.h"
#include "server/server.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>

namespace velmo {
namespace {

using namespace std::chrono_literals;

struct MessengerTest : testing::Test {
    TemporaryFolder folder;
    std::unique_ptr<Server> server = Server::start({.data = folder.path()}).value();

    static void set(Store& store, std::string_view key, ByteView value) {
        ASSERT_TRUE(store.write([&](sqlite::Connection& db) { return Store::set_meta(db, key, value); }));
    }
    static bool is_online(const events::LinkState& event) { return event.state == LinkState::Online; }
};

TEST_F(MessengerTest, OpensTheSameAccountAgainAndRefusesADamagedKey) {
    User ada;
    const auto account = ada.account();
    ada.open();
    EXPECT_EQ(ada.account(), account);
    ada.close();

    // A damaged key is an error, not a reason to create another account.
    set(*ada.open_store(), "ik", Bytes(31));
    auto damaged = Messenger::open(ada.open_store(), "ws://127.0.0.1:9/ws");
    ASSERT_FALSE(damaged);
    EXPECT_EQ(damaged.error().kind(), MessengerError::Store);
    auto kept = ada.open_store()->read([](sqlite::Connection& db) { return Store::get_meta(db, "ik"); });
    EXPECT_EQ(kept.value()->size(), 31);
}

TEST_F(MessengerTest, StartsAndStops) {
    User ada(server->url());
    User ben(server->url());
    introduce(ada, ben);
    for (int round = 0; round < 2; ++round) {
        ada->start();
        ada->start();
        ada.expect<events::LinkState>(is_online);
        ben->start();
        ben.expect<events::LinkState>(is_online);
        ada.expect<events::Presence>(
            [&](auto& event) { return event.online && event.account == ben.account(); });
        EXPECT_TRUE(views::is_online(ada, ben.account()));

        ben->stop();
        ben.expect<events::LinkState>([](auto& event) { return event.state == LinkState::Offline; });
        ada.expect<events::Presence>([](auto& event) { return !event.online; });
        ada->stop();
        EXPECT_FALSE(views::is_online(ada, ben.account()));
    }
}

TEST_F(MessengerTest, OperationsTakeTurnsInTheOrderOfTheirCalls) {
    User ada;
    std::vector<int> order;
    std::vector<Operation<int>> operations;
    operations.reserve(200);
    for (int i = 0; i < 200; ++i) {
        operations.push_back(in_turn(ada->state(), [&order, i](MessengerState&) -> Result<int> {
            if (i == 50)
                throw std::runtime_error("a fault");
            order.push_back(i);
            return i;
        }));
    }
    for (int i = 0; i < 200; ++i) {
        auto result = std::move(operations[i]).wait();
        if (i == 50)
            EXPECT_EQ(result.error(), MessengerError::Stopped);
        else
            EXPECT_EQ(result, i);
    }
    EXPECT_EQ(order.size(), 199);
    EXPECT_TRUE(std::ranges::is_sorted(order));
}

TEST_F(MessengerTest, EveryEnvelopeHasATimeOfItsOwn) {
    User ada;
    auto& state = ada->state();
    const auto ahead = now_ms() + 60'000;
    EXPECT_EQ(state.timestamp(ahead), ahead);
    EXPECT_EQ(state.timestamp(ahead), ahead + 1);
    EXPECT_EQ(state.envelope(EnvelopeType::Text).ts, ahead + 2);

    // This also applies to the next start, even if the clock was set back in the meantime.
    const MessageRow last{.id = "m",
                          .conv = "c",
                          .author = {},
                          .ts = ahead,
                          .type = MessageKind::Text,
                          .status = MessageStatus::Sent};
    ASSERT_TRUE(state.store->write([&](sqlite::Connection& db) { return last.insert(db); }));
    ada.open();
    EXPECT_EQ(ada->state().envelope(EnvelopeType::Text).ts, ahead + 1);

    // If the clock was days ahead, that is forgotten once it is right: others would reject the user's
    // changes.
    ada->state().timestamp(now_ms() + 100'000'000);
    EXPECT_LE(ada->state().envelope(EnvelopeType::Text).ts, now_ms());
}

TEST_F(MessengerTest, EndsBehindTheOperationsThatWereCalled) {
    User ada(server->url());
    ada->start();
    ada.expect<events::LinkState>(is_online);

    std::promise<void> begun;
    auto running = in_turn(ada->state(), [&](MessengerState& state) -> Result<> {
        begun.set_value();
        std::this_thread::sleep_for(100ms);
        // The account's data still works.
        TRY(state.store->write(
            [](sqlite::Connection& db) { return Store::set_meta(db, "name", bytes_of("Ada")); }));
        return {};
    });
    auto waiting = in_turn(ada->state(), [](MessengerState&) -> Result<> { return {}; });
    begun.get_future().wait();
    ada.close();
    EXPECT_TRUE(std::move(running).wait());
    EXPECT_TRUE(std::move(waiting).wait());
}

TEST_F(MessengerTest, TellsWhenItsDataIsReallyClosed) {
    const auto is_open = [](const std::filesystem::path& database) {
        std::error_code gone;
        return std::ranges::any_of(std::filesystem::directory_iterator("/proc/self/fd"), [&](auto& file) {
            return std::filesystem::read_symlink(file, gone).native().starts_with(database.native());
        });
    };
    User ada;
    ada.close();
    auto messenger = Messenger::open(ada.open_store(), "ws://127.0.0.1:9/ws").value();
    EXPECT_TRUE(is_open(ada.folder() / "velmo.db"));
    // Something that can't be interrupted is still using it.
    std::promise<void> begun;
    std::thread user([&begun, state = messenger->state().shared_from_this()] {
        begun.set_value();
        std::this_thread::sleep_for(200ms);
    });
    begun.get_future().wait();
    Messenger::close(std::move(messenger));
    EXPECT_FALSE(is_open(ada.folder() / "velmo.db"));
    user.join();
}

TEST_F(MessengerTest, AnAccountIsNeverOpenTwice) {
    User ada;
    ada.close();
    auto old = Messenger::open(ada.open_store(), "ws://127.0.0.1:9/ws").value();
    std::promise<void> released;
    std::atomic<bool> ended = false;
    // A messenger that is released on one of its own threads can't wait there; the next one waits instead.
    in_turn(old->state(), [&](MessengerState&) -> Result<> {
        old.reset();
        released.set_value();
        std::this_thread::sleep_for(100ms);
        ended = true;
        return {};
    });
    released.get_future().wait();
    ada.open();
    EXPECT_TRUE(ended);
}

} // namespace
} // namespace velmo
