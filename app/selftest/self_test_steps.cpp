#include "app/selftest/self_test_steps.h"

#include "app/script/step.h"
#include "app/selftest/self_test.h"
#include "core/print.h"

#include <QDeadlineTimer>

namespace velmo {
namespace {

using namespace std::chrono_literals;

std::chrono::milliseconds time_of(std::string_view argument, std::chrono::milliseconds usual) {
    constexpr std::uint64_t longest = std::numeric_limits<int>::max();
    const auto count = read_count(argument);
    return count ? std::chrono::milliseconds(std::min(*count, longest)) : usual;
}

void wait_until_done(SelfTest& test, QDeadlineTimer deadline, std::function<void()> then) {
    if (test.is_done() || deadline.hasExpired())
        return then();
    QTimer::singleShot(200ms, &test,
                       [&test, deadline, then = std::move(then)] { wait_until_done(test, deadline, then); });
}

} // namespace

void run_self_test_steps(SelfTest& test, std::vector<std::string> steps) {
    if (steps.empty())
        return;
    const auto step = std::move(steps.front());
    steps.erase(steps.begin());
    const auto [name, argument] = split(step, ':').value_or(std::pair(step, std::string()));
    const auto go_on = [&test, steps = std::move(steps)] { run_self_test_steps(test, steps); };

    if (name == "wait-done")
        return wait_until_done(test, QDeadlineTimer(time_of(argument, 60s)), go_on);
    if (name == "wait") {
        QTimer::singleShot(time_of(argument, 300ms), &test, go_on);
        return;
    }
    if (name == "quit")
        return test.close();
    print(stderr, "step {}: not a self-test step\n", step);
    go_on();
}

} // namespace velmo
