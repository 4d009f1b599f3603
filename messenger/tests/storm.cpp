#include "messenger/tests/storm.h"

#include "messenger/chats.h"
#include "messenger/messages.h"
#include "messenger/storage_limit.h"
#include "messenger/tests/chat_test.h"

/// Two people write for a while, each in a separate process that can be killed at any moment, over a server
/// that rejects, delays, repeats and forgets messages. After the storm, both must have the same chat.
///
///     VELMO_STORM_SECONDS=300 VELMO_STORM_SEED=17 build/messenger/messenger-tests --gtest_filter='Storm*'
namespace velmo {
namespace {

using namespace std::chrono_literals;

constexpr std::array emojis{"👍", "🎉", "😮"};

/// One action in a chat.
void act(Messenger& messenger, const std::string& chat, Dice& dice) {
    const auto page = views::message_page(messenger, chat, 20).value();
    const auto message = page.empty() ? std::nullopt : std::optional(dice.one_of(page));
    const auto what = dice.below(13);
    if (!message || what < 4) {
        attempt(operations::send_text(messenger, chat, {.text = writing_time()}));
    } else if (what == 4) {
        const auto rest = std::string(3000, '.') + "\n"; // two of these are too long for one message
        attempt(
            operations::send_text(messenger, chat, {.text = writing_time() + rest + writing_time() + rest}));
    } else if (what == 5) {
        attempt(operations::send_text(messenger, chat, {.text = writing_time(), .reply = message->id}));
    } else if (what == 6 && message->mine) {
        const auto written = message->text->substr(0, message->text->find(' '));
        attempt(operations::edit_message(messenger, message->id,
                                         {.text = written + " edited " + writing_time()}));
    } else if (what == 7 && message->mine) {
        attempt(operations::delete_for_everyone(messenger, {message->id}));
    } else if (what == 8 && message->status == MessageStatus::Failed) {
        attempt(operations::retry_message(messenger, message->id));
    } else if (what == 9) {
        attempt(operations::mark_read(messenger, chat));
    } else if (what == 10 && dice.below(4) == 0) {
        attempt(operations::limit_storage(messenger, 0)); // the drive is full
        std::this_thread::sleep_for(std::chrono::milliseconds(dice.below(500)));
        attempt(operations::limit_storage(messenger, std::nullopt));
    } else {
        attempt(operations::react(messenger, message->id, dice.one_of(emojis), dice.below(3) > 0));
    }
}

/// What a player's process runs until it is killed.
TEST(StormPlayer, DISABLED_WritesForEver) {
    play([](Messenger& messenger, const std::string& chat, Dice& dice) { act(messenger, chat, dice); });
}

struct StormTest : ChatTest {
    /// All messages with their authors, times and reactions.
    static std::vector<std::string> chat_of(const User& user) {
        return user.find<std::string>(R"(
            SELECT CASE author WHEN '' THEN ?1 ELSE author END || ' ' || id || ' ' || ts || ' ' ||
                   substr(text, 1, 40) || coalesce(' answers ' || replyTo, '') || coalesce(
                       (SELECT group_concat(emoji || ' ' || person) FROM
                           (SELECT emoji, CASE author WHEN '' THEN ?1 ELSE author END AS person
                            FROM reaction WHERE msg = message.id ORDER BY 1, 2)), '') AS line
            FROM message ORDER BY line)",
                                      user.account());
    }
    static void retry_all(const User& user) {
        for (const auto& message : user.find<std::string>("SELECT id FROM message WHERE status = 'failed'"))
            attempt(operations::retry_message(user, message));
    }
    void restart_server() {
        const ServerOptions options{
            .data = folder.path(), .port = server->port(), .limits = {.offline_per_day = 1'000'000}};
        server.reset();
        ASSERT_TRUE(eventually([&] { // its port may still be taken for a moment
            server = Server::start(options).value_or(nullptr);
            return server != nullptr;
        }));
    }
    bool is_calm() const {
        return waiting_of(ada).empty() && waiting_of(ben).empty() && server->hooks().stored().empty();
    }
};

TEST_F(StormTest, LosesAndDoublesNothing) {
    const auto [seed, seconds] = storm_settings();
    restart_server();
    {
        Dice dice(seed);
        Player ada_plays(ada, server->url(), chat, "StormPlayer.*");
        Player ben_plays(ben, server->url(), chat, "StormPlayer.*");
        ada.close();
        ben.close();
        ada_plays.start(dice.below(1'000'000));
        ben_plays.start(dice.below(1'000'000));
        for (const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
             std::chrono::steady_clock::now() < end;) {
            std::this_thread::sleep_for(std::chrono::milliseconds(dice.below(400)));
            if (dice.below(10) == 0)
                restart_server();
            else
                make_trouble(*server, dice, {&ada_plays, &ben_plays});
        }
    }
    end_trouble(*server);

    for (auto* user : {&ada, &ben}) {
        user->open();
        start(*user);
    }
    const auto patience = std::chrono::steady_clock::now() + std::chrono::seconds(60 + seconds);
    while (!is_calm() && std::chrono::steady_clock::now() < patience) {
        retry_all(ada);
        retry_all(ben);
        std::this_thread::sleep_for(100ms);
    }
    EXPECT_THAT(waiting_of(ada), testing::IsEmpty());
    EXPECT_THAT(waiting_of(ben), testing::IsEmpty());
    const auto chat_of_ada = chat_of(ada);
    const auto chat_of_ben = chat_of(ben);
    EXPECT_GT(chat_of_ada.size(), seconds);
    std::vector<std::string> differences;
    std::ranges::set_symmetric_difference(chat_of_ada, chat_of_ben, std::back_inserter(differences));
    EXPECT_THAT(differences, testing::IsEmpty());
    for (const std::string author : {"author = ''", "author <> ''"}) {
        const auto written =
            ada.find<std::string>("SELECT text FROM message WHERE " + author + " ORDER BY ts, id");
        EXPECT_TRUE(std::ranges::is_sorted(written));
    }
}

} // namespace
} // namespace velmo
