#include "messenger/tests/call_test.h"
#include "messenger/tests/group_test.h"
#include "messenger/tests/storm.h"
#include "platform/sound/tests/test_sound_server.h"

#include <fstream>

/// Three people in a call switch everything that can be switched, with a real screen and real sound. Nobody
/// may drop out, and at the end all of them hear each other.
///
///     VELMO_STORM_SECONDS=1800 VELMO_STORM_ROAD=server build/messenger/messenger-tests
///     --gtest_filter='CallStorm*'
namespace velmo {
namespace {

using namespace std::chrono_literals;

/// In megabytes, for the whole program.
std::int64_t memory_in_use() {
    std::int64_t pages = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> pages >> resident;
    return resident * ::sysconf(_SC_PAGESIZE) / 1'000'000;
}

struct CallStorm : GroupTest {
    const TestScreen screen;
    const TestSoundServer sound;

    ~CallStorm() override {
        for (const auto& [user, name] : people)
            user->close(); // before their devices are gone
    }

    /// Switches one thing of somebody's.
    static void act(const User& user, Dice& dice) {
        const auto call = views::call(user).value();
        switch (dice.below(6)) {
        case 0:
            return attempt(operations::set_microphone(user, !call.mic));
        case 1:
            return attempt(operations::set_camera(user, !call.camera));
        case 2:
        case 3: {
            if (call.shared_screen)
                return attempt(operations::stop_sharing_screen(user));
            const auto sources = views::screen_sources(user.messenger(), true).wait().value();
            return attempt(operations::share_screen(user, dice.one_of(sources).id,
                                                    ScreenQuality{dice.one_of(std::array{1280, 1920}), 15}));
        }
        default:
            return attempt(call.sound ? operations::stop_sharing_sound(user) : operations::share_sound(user));
        }
    }
};

TEST_F(CallStorm, NobodyDropsOut) {
    const auto [seed, seconds] = storm_settings();
    const bool is_hosted = environment("VELMO_STORM_ROAD") == "server";
    start_all();
    const auto group = form_group({&ben, &cleo});
    ASSERT_TRUE(operations::start_call(
                    ada, group, is_hosted ? operations::CallRoad::Server : operations::CallRoad::Direct)
                    .wait());
    for (auto* user : {&ben, &cleo})
        ASSERT_TRUE(operations::answer_call(*user, user->expect<events::CallOffered>().call).wait());
    const std::vector<User*> callers{&ada, &ben, &cleo};
    const auto is_with_all = [](const User* user) {
        const auto call = views::call(*user);
        return call && !call->reconnecting && call->members.size() == 2;
    };
    ASSERT_TRUE(eventually([&] { return std::ranges::all_of(callers, is_with_all); }));

    std::atomic<int> changes = 0;
    std::vector<std::jthread> players;
    players.reserve(callers.size());
    for (auto* user : callers)
        players.emplace_back(
            [&, user, dice = Dice(seed + players.size())](const std::stop_token& stop) mutable {
                for (; !stop.stop_requested() && views::call(*user); ++changes) {
                    act(*user, dice);
                    std::this_thread::sleep_for(std::chrono::milliseconds(dice.below(500)));
                }
            });
    const auto start = std::chrono::steady_clock::now();
    for (int second = 0; second < seconds; ++second) {
        std::this_thread::sleep_until(start + std::chrono::seconds(second + 1));
        for (const auto* user : callers)
            ASSERT_TRUE(is_with_all(user)) << "after " << second << " s and " << changes << " changes";
        if (second % 30 == 29)
            std::printf("%d s: %d changes, %ld MB\n", second + 1, changes.load(), memory_in_use());
    }
    players.clear();
    for (const auto* user : callers)
        ASSERT_TRUE(operations::set_microphone(*user, true).wait());
    EXPECT_TRUE(eventually([&] { return std::ranges::all_of(callers, is_with_all); }));
}

} // namespace
} // namespace velmo
