#include "app/chat/chat_find.h"
#include "app/chat/chat_history.h"
#include "app/script/step.h"
#include "core/json_write.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cmath>

namespace velmo {
namespace {

using Clock = std::chrono::steady_clock;

double milliseconds_since(Clock::time_point start) {
    return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

/// Rounds to one decimal place or none, and writes the number as JSON.
std::string rounded(double value, int places) {
    const double scale = places == 0 ? 1 : 10;
    std::string text;
    json::append_double(text, std::round(value * scale) / scale);
    return text;
}

/// The number of messages that the open chat has loaded.
int loaded_rows(const Actor& actor) { return actor.chat() ? actor.chat()->messages()->rowCount() : 0; }

/// Prints one measurement together with something it counted.
void print_measured(std::string_view what, double milliseconds, std::string_view counted, int count) {
    print_line(fmt::format(R"({{"perf":{{"what":"{}","ms":{},"{}":{}}}}})", what, rounded(milliseconds, 1),
                           counted, count));
}

/// How often and how far to scroll, read from "N|DISTANCE|side". Every part is optional.
struct Samples {
    std::uint64_t count = 30;
    double distance = 600;
    bool in_sidebar = false;
};
Samples read_samples(std::string_view argument) {
    Samples samples;
    const auto [count, rest] = split(argument, '|').value_or(std::pair(std::string(argument), ""));
    const auto [distance, side] = split(rest, '|').value_or(std::pair(rest, ""));
    samples.count = read_count(count).value_or(samples.count);
    samples.distance = read_number(distance).value_or(samples.distance);
    samples.in_sidebar = side.substr(0, side.find('|')) == "side";
    return samples;
}

double percentile(const std::vector<double>& sorted, double share) {
    if (sorted.empty())
        return 0;
    return sorted[static_cast<std::size_t>(std::round(share * static_cast<double>(sorted.size() - 1)))];
}

/// Times an action repeatedly and prints the median, 95th percentile and maximum.
StepResult measure(const Actor& actor, std::string_view what, std::uint64_t count,
                   const std::function<void()>& action) {
    std::vector<double> samples;
    const auto start = Clock::now();
    for (std::uint64_t i = 0; i < count; ++i) {
        const auto begin = Clock::now();
        action();
        samples.push_back(milliseconds_since(begin));
    }
    const double total = milliseconds_since(start);
    std::ranges::sort(samples);
    print_line(fmt::format(R"({{"perf":{{"what":"{}","n":{},"median_ms":{},"p95_ms":{},"max_ms":{},)"
                           R"("total_ms":{},"rows":{}}}}})",
                           what, count, rounded(percentile(samples, 0.5), 1),
                           rounded(percentile(samples, 0.95), 1), rounded(percentile(samples, 1), 1),
                           rounded(total, 0), loaded_rows(actor)));
    return {};
}

/// Scrolls the open chat or the chat list.
Routine<StepResult> scroll(Actor& actor, std::string argument) {
    const Samples samples = read_samples(argument);
    const QSizeF window = actor.window().size();
    const double sidebar = actor.home().sidebar_width();
    const QPointF place(samples.in_sidebar ? sidebar / 2 : (sidebar + window.width()) / 2,
                        window.height() / 2);
    co_return measure(actor, "perf-scroll", samples.count,
                      [&] { actor.hand().scroll(place, samples.distance); });
}

/// Measures the overhead of measuring.
Routine<StepResult> do_nothing(Actor& actor, std::string argument) {
    co_return measure(actor, "perf-frames", read_samples(argument).count, [] {});
}

Routine<StepResult> open_chat(Actor& actor, std::string title) {
    const ChatEntry* chat = chat_called(actor, title);
    if (!chat)
        co_return std::unexpected("no such chat");
    const auto row = "conv-" + QString::fromStdString(chat->id);
    co_await actor.clear_the_way();
    if (!co_await actor.reveal_row("chats", row))
        co_return std::unexpected("no such chat");
    const QPointF place = middle_of(*find_element(actor.window(), row));
    const auto start = Clock::now();
    actor.hand().click(place);
    print_measured("open", milliseconds_since(start), "rows", loaded_rows(actor));
    co_return {};
}

/// Types in the find bar, and prints how long that took and how many messages were found by then.
Routine<StepResult> find(Actor& actor, std::string text) {
    co_await actor.clear_the_way();
    co_await actor.close_page();
    const auto start = Clock::now();
    if (actor.chat()) {
        if (!text.empty())
            print_next_search(actor);
        actor.hand().press_key(Qt::Key_F, Qt::ControlModifier);
        actor.hand().press_key(Qt::Key_Delete);
        actor.hand().type(QString::fromStdString(text));
    }
    const double taken = milliseconds_since(start);
    print_measured("find", taken, "found", actor.chat() ? actor.chat()->find()->count() : 0);
    co_return {};
}

/// Reloads the open chat, as happens after lost events.
Routine<StepResult> reload(Actor& actor, std::string) {
    const auto start = Clock::now();
    if (actor.chat())
        actor.chat()->messages()->reload({});
    print_measured("reload", milliseconds_since(start), "rows", loaded_rows(actor));
    co_return {};
}

/// Scrolls up until the whole chat is loaded.
Routine<StepResult> scroll_to_beginning(Actor& actor, std::string) {
    co_await actor.clear_the_way();
    co_await actor.close_page();
    const auto start = Clock::now();
    int pages = 0;
    for (int rows = loaded_rows(actor); actor.chat() && actor.chat()->messages()->has_older();) {
        constexpr qreal to_the_top = 1e7;
        actor.hand().scroll(middle_of(*find_element(actor.window(), "messages")), to_the_top);
        co_await actor.pause(std::chrono::milliseconds(0));
        pages += std::exchange(rows, loaded_rows(actor)) != rows;
    }
    print_line(fmt::format(R"({{"perf":{{"what":"top","ms":{},"pages":{},"rows":{}}}}})",
                           rounded(milliseconds_since(start), 0), pages, loaded_rows(actor)));
    co_return {};
}

} // namespace

void print_next_search(Actor& actor) {
    QObject::connect(
        actor.chat()->find(), &ChatFind::searched, &actor,
        [](double time, int found) { print_measured("find-index", time, "found", found); },
        Qt::SingleShotConnection);
}

std::span<const Step> measuring_steps() {
    static constexpr Step steps[] = {
        {"perf-scroll", scroll, false}, {"perf-frames", do_nothing, false},
        {"perf-open", open_chat},       {"perf-find", find},
        {"perf-reload", reload},        {"perf-top", scroll_to_beginning},
    };
    return steps;
}

} // namespace velmo
