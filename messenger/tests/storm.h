#pragma once
#include "core/base64url.h"
#include "messenger/tests/user.h"
#include "server/server.h"

#include <csignal>
#include <cstdio>
#include <random>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

/// People write for a while, each in a separate process that can be killed at any moment, over a server that
/// rejects, delays, repeats and forgets messages.
///
///     VELMO_STORM_SECONDS=300 VELMO_STORM_SEED=17 build/messenger/messenger-tests --gtest_filter='Storm*'
namespace velmo {

class Dice {
public:
    explicit Dice(std::uint64_t seed) : m_engine(seed) {}
    /// From 0 up to, but not including, that number.
    int below(int end) { return std::uniform_int_distribution(0, end - 1)(m_engine); }
    template <class List> auto one_of(const List& list) {
        return list[below(static_cast<int>(std::size(list)))];
    }

private:
    std::mt19937_64 m_engine;
};

inline std::string environment(const char* name, const std::string& otherwise = {}) {
    const char* value = std::getenv(name);
    return value ? value : otherwise;
}

/// Increases from message to message, across processes.
inline std::string writing_time() {
    return std::to_string(std::chrono::steady_clock::now().time_since_epoch().count());
}

/// The operation may fail, for example because the message is already gone.
inline void attempt(auto operation) { std::ignore = std::move(operation).wait(); }

struct StormSettings {
    std::uint64_t seed;
    int seconds;
};
inline StormSettings storm_settings() {
    const StormSettings settings{
        .seed = std::stoull(environment("VELMO_STORM_SEED", std::to_string(std::random_device()()))),
        .seconds = std::stoi(environment("VELMO_STORM_SECONDS", "10"))};
    std::printf("VELMO_STORM_SEED=%lu VELMO_STORM_SECONDS=%d\n", settings.seed, settings.seconds);
    return settings;
}

/// Starts velmo in a player's process.
inline std::unique_ptr<Messenger> start_player() {
    const auto key = Secret<32>::from(b64url_decode(environment("VELMO_STORM_KEY")).value()).value();
    const std::filesystem::path folder = environment("VELMO_STORM_FOLDER");
    auto messenger =
        Messenger::open(Store::open(folder / "velmo.db", key).value(), environment("VELMO_STORM_SERVER"))
            .value();
    messenger->start();
    return messenger;
}

/// Performs actions in a player's process, forever.
inline void play(const std::function<void(Messenger&, const std::string& chat, Dice&)>& act) {
    const auto messenger = start_player();
    Dice dice(std::stoull(environment("VELMO_STORM_SEED")));
    for (;;) {
        act(*messenger, environment("VELMO_STORM_CHAT"), dice);
        std::this_thread::sleep_for(std::chrono::milliseconds(dice.below(40)));
    }
}

/// A person whose velmo runs in another process.
class Player {
public:
    /// The test that runs in their process calls play().
    Player(const User& user, const std::string& server, const std::string& chat, std::string_view test)
        : m_account(user.account()), m_test(fmt::format("--gtest_filter={}", test)),
          m_environment{"VELMO_STORM_KEY=" + b64url(user.key().view()),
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
        const char* const arguments[] = {"messenger-tests", m_test.c_str(), "--gtest_also_run_disabled_tests",
                                         "--gtest_brief=1", nullptr};
        const auto parent = ::getpid();
        m_process = ::fork();
        if (m_process != 0)
            return;
        ::prctl(PR_SET_PDEATHSIG, SIGKILL);
        ::close_range(3, ~0U, 0); // otherwise the server's sockets would stay open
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

    const AccountId& account() const { return m_account; }

private:
    AccountId m_account;
    std::string m_test;
    std::vector<std::string> m_environment;
    pid_t m_process = 0;
};

/// Causes one problem: at the server, on the way, or on somebody's computer.
inline void make_trouble(Server& server, Dice& dice, const std::vector<Player*>& players,
                         std::chrono::milliseconds longest_absence = std::chrono::milliseconds(300)) {
    auto& hooks = server.hooks();
    auto* victim = dice.one_of(players);
    switch (dice.below(9)) {
    case 0:
        return hooks.refuse("send", 1 + dice.below(5), dice.one_of(std::array{"rate", "limit", "too_big"}));
    case 1:
        return hooks.delay_frames(std::chrono::milliseconds(dice.below(60)));
    case 2:
        return hooks.ignore_acks(dice.below(2) == 0);
    case 3:
        hooks.deliver_again(victim->account());
        return;
    case 4:
        hooks.drop(victim->account(), ServerHooks::Ending::Abandon);
        return;
    case 5:
    case 6:
        hooks.drop(victim->account(),
                   dice.one_of(std::array{ServerHooks::Ending::Close, ServerHooks::Ending::Cut}));
        return;
    default:
        victim->kill();
        std::this_thread::sleep_for(std::chrono::milliseconds(dice.below(longest_absence.count())));
        victim->start(dice.below(1'000'000));
    }
}

inline void end_trouble(Server& server) {
    server.hooks().refuse("send", 0, "");
    server.hooks().delay_frames(std::chrono::milliseconds(0));
    server.hooks().ignore_acks(false);
}

} // namespace velmo
