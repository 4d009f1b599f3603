#include "core/base64url.h"
#include "messenger/chats.h"
#include "messenger/messages.h"
#include "messenger/tests/chat_test.h"

#include <csignal>
#include <cstdio>
#include <random>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

/// Two people write for a while, each in a process of their own that may be killed at any moment, over a
/// server that refuses, delays, repeats and forgets. Once the storm is over, both must have the same chat.
///
///     VELMO_STORM_SECONDS=300 VELMO_STORM_SEED=17 build/messenger/messenger-tests --gtest_filter='Storm*'
namespace velmo {
namespace {

using namespace std::chrono_literals;

class Dice {
public:
    explicit Dice(std::uint64_t seed) : m_engine(seed) {}
    /// From 0 to below that number.
    int below(int end) { return std::uniform_int_distribution(0, end - 1)(m_engine); }
    template <class List> auto one_of(const List& list) {
        return list[below(static_cast<int>(std::size(list)))];
    }

private:
    std::mt19937_64 m_engine;
};

std::string environment(const char* name, const std::string& otherwise = {}) {
    const char* value = std::getenv(name);
    return value ? value : otherwise;
}

/// Grows from message to message, also across processes.
std::string writing_time() {
    return std::to_string(std::chrono::steady_clock::now().time_since_epoch().count());
}

constexpr std::array emojis{"👍", "🎉", "😮"};

/// It may fail: the message can be gone already.
void attempt(auto operation) { std::ignore = std::move(operation).wait(); }

/// One thing that people do in a chat.
void act(Messenger& messenger, const std::string& chat, Dice& dice) {
    const auto page = views::message_page(messenger, chat, 20).value();
    const auto message = page.empty() ? std::nullopt : std::optional(dice.one_of(page));
    const auto what = dice.below(12);
    if (!message || what < 4) {
        attempt(operations::send_text(messenger, chat, {.text = writing_time()}));
    } else if (what == 4) {
        const auto rest = std::string(3000, '.') + "\n"; // two of these don't fit into one message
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
    } else {
        attempt(operations::react(messenger, message->id, dice.one_of(emojis), dice.below(3) > 0));
    }
}

/// What a player's process runs, until it is killed.
TEST(StormPlayer, DISABLED_WritesForEver) {
    const auto key = Secret<32>::from(b64url_decode(environment("VELMO_STORM_KEY")).value()).value();
    const std::filesystem::path folder = environment("VELMO_STORM_FOLDER");
    auto messenger =
        Messenger::open(Store::open(folder / "velmo.db", key).value(), environment("VELMO_STORM_SERVER"))
            .value();
    Dice dice(std::stoull(environment("VELMO_STORM_SEED")));
    messenger->start();
    for (;;) {
        act(*messenger, environment("VELMO_STORM_CHAT"), dice);
        std::this_thread::sleep_for(std::chrono::milliseconds(dice.below(40)));
    }
}

/// Somebody whose velmo runs in another process.
class Player {
public:
    Player(const User& user, const std::string& server, const std::string& chat)
        : m_environment{"VELMO_STORM_KEY=" + b64url(user.key().view()),
                        "VELMO_STORM_FOLDER=" + user.folder().string(), "VELMO_STORM_SERVER=" + server,
                        "VELMO_STORM_CHAT=" + chat} {}
    Player(const Player&) = delete;
    Player& operator=(const Player&) = delete;
    ~Player() { kill(); }

    void start(int seed) {
        auto environment = m_environment;
        environment.push_back("VELMO_STORM_SEED=" + std::to_string(seed));
        std::vector<char*> variables;
        variables.reserve(environment.size() + 1);
        for (auto& variable : environment)
            variables.push_back(variable.data());
        variables.push_back(nullptr);
        const char* const arguments[] = {"messenger-tests", "--gtest_filter=StormPlayer.*",
                                         "--gtest_also_run_disabled_tests", "--gtest_brief=1", nullptr};
        const auto parent = ::getpid();
        m_process = ::fork();
        if (m_process != 0)
            return;
        ::prctl(PR_SET_PDEATHSIG, SIGKILL);
        if (::getppid() == parent)
            ::execve("/proc/self/exe", const_cast<char**>(arguments), variables.data());
        ::_exit(1);
    }
    void kill() {
        if (m_process <= 0)
            return;
        ::kill(m_process, SIGKILL);
        int status = 0;
        ::waitpid(std::exchange(m_process, 0), &status, 0);
        EXPECT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL) << "a player ended by itself";
    }

private:
    std::vector<std::string> m_environment;
    pid_t m_process = 0;
};

struct StormTest : ChatTest {
    void trouble(Dice& dice, std::array<Player*, 2> players) {
        auto& hooks = server->hooks();
        const auto victim = dice.one_of(std::array{ada_account, ben_account});
        switch (dice.below(9)) {
        case 0:
            return hooks.refuse("send", 1 + dice.below(5),
                                dice.one_of(std::array{"rate", "limit", "too_big"}));
        case 1:
            return hooks.delay_frames(std::chrono::milliseconds(dice.below(60)));
        case 2:
            return hooks.ignore_acks(dice.below(2) == 0);
        case 3:
            hooks.deliver_again(victim);
            return;
        case 4:
            hooks.drop(victim, ServerHooks::Ending::Abandon);
            return;
        case 5:
        case 6:
            hooks.drop(victim, dice.one_of(std::array{ServerHooks::Ending::Close, ServerHooks::Ending::Cut}));
            return;
        default:
            auto* player = dice.one_of(players);
            player->kill();
            std::this_thread::sleep_for(std::chrono::milliseconds(dice.below(300)));
            player->start(dice.below(1'000'000));
        }
    }

    /// Every message with its author, its time and its reactions.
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
    bool is_calm() const {
        return waiting_of(ada).empty() && waiting_of(ben).empty() && server->hooks().stored().empty();
    }

    const AccountId ada_account = ada.account();
    const AccountId ben_account = ben.account();
};

TEST_F(StormTest, LosesAndDoublesNothing) {
    const auto seed = std::stoull(environment("VELMO_STORM_SEED", std::to_string(std::random_device()())));
    const auto seconds = std::stoi(environment("VELMO_STORM_SECONDS", "10"));
    std::printf("VELMO_STORM_SEED=%llu VELMO_STORM_SECONDS=%d\n", seed, seconds);
    server->hooks().set_limit("offline_per_day", 1'000'000);
    ada.close();
    ben.close();
    {
        Dice dice(seed);
        Player ada_plays(ada, server->url(), chat);
        Player ben_plays(ben, server->url(), chat);
        ada_plays.start(dice.below(1'000'000));
        ben_plays.start(dice.below(1'000'000));
        for (const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
             std::chrono::steady_clock::now() < end;) {
            std::this_thread::sleep_for(std::chrono::milliseconds(dice.below(400)));
            trouble(dice, {&ada_plays, &ben_plays});
        }
    }
    server->hooks().refuse("send", 0, "");
    server->hooks().delay_frames(0ms);
    server->hooks().ignore_acks(false);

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
    EXPECT_GT(chat_of_ada.size(), 5 * seconds);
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
