/*
 * Runs a list of text steps against the window, one after another, and prints notifications,
 * sounds and failures. Each line is split into a name and an argument, the name is looked up in
 * the lists of all step groups, and the step then runs as a coroutine on the window's thread. A
 * failed step is reported and the script goes on with the next. Pauses between steps give the
 * window time to settle.
 */
#include "app/script/script.h"

#include "core/json.h"
#include "core/print.h"
#include "platform/sound/microphone.h"
#include "platform/sound/player.h"

#include <algorithm>
#include <limits>

namespace velmo {
namespace {

using namespace std::chrono_literals;

// Searches the groups in this order and returns the first match, so a name used twice would hide
// the later step. Returns null for an unknown name.
const Step* step_called(std::string_view name) {
    for (const auto steps :
         {pointer_steps(), window_steps(), settings_steps(), page_steps(), people_steps(), group_steps(),
          chat_steps(), file_steps(), voice_steps(), forwarding_steps(), measuring_steps(), notes_steps(),
          sticker_steps(), call_steps(), call_screen_steps()}) {
        const auto found = std::ranges::find(steps, name, &Step::name);
        if (found != steps.end())
            return &*found;
    }
    return nullptr;
}

/// Replaces each backslash followed by "n" with a line break.
std::string with_new_lines(std::string text) {
    // Continues after the inserted line break, so text that has been replaced isn't looked at
    // again.
    for (auto place = text.find("\\n"); place != text.npos; place = text.find("\\n", place + 1))
        text.replace(place, 2, "\n");
    return text;
}

/// `subject` is the JSON key for the place that the notification is about.
auto print_notifications_of(const char* subject) {
    return [subject](const QString& place, const QString& title, const QString& body) {
        print_line(json::write(json::Object{{"notify", json::Object{{subject, place.toStdString()},
                                                                    {"title", title.toStdString()},
                                                                    {"body", body.toStdString()}}}}));
    };
}

void print_failure_of_file(const std::string& reason) {
    print_line(json::write(json::Object{{"file-failed", reason}}));
}

/// Prints a sound as JSON, with double quotes replaced by single ones.
void print_sound(std::string what) {
    std::ranges::replace(what, '"', '\'');
    print_line(json::write(json::Object{{"sound", std::move(what)}}));
}

std::chrono::milliseconds time_of(std::string_view argument) {
    constexpr std::uint64_t longest = std::numeric_limits<int>::max();
    // Without a readable number the wait is 500 ms. Longer times are cut to the largest int.
    return std::chrono::milliseconds(std::min(read_count(argument).value_or(500), longest));
}

} // namespace

// Calling run() here only creates the coroutine, which does nothing until it is started. The
// connections use the actor as their context, so they end when it is destroyed.
Script::Script(MainWindow& window, std::vector<std::string> steps, std::chrono::milliseconds rest)
    : m_actor(window), m_steps(std::move(steps)), m_rest(rest), m_run(run()) {
    const Shell& shell = window.shell();
    QObject::connect(&shell, &Shell::notified, &m_actor, print_notifications_of("conv"));
    QObject::connect(&shell, &Shell::notified_of_file, &m_actor, print_notifications_of("saved"));
    QObject::connect(&shell, &Shell::file_failed, &m_actor, &print_failure_of_file);
    sound_player().play_silently(print_sound);
    use_test_tone(usual_test_tone);
}

Routine<> Script::run() {
    co_await m_actor.pause(m_rest + 50ms);
    for (const std::string& line : m_steps)
        co_await run_step(line);
}

Routine<StepResult> Script::run(const Step* step, std::string argument) {
    // There is no home while the app is locked. Only steps marked for that state may run then, and
    // an unknown name is also reported as "locked".
    const bool locked = !m_actor.shell().home();
    if (locked && !(step && step->while_locked))
        co_return std::unexpected("locked");
    if (!step)
        co_return std::unexpected("unknown step");
    // While locked, the argument is passed on unchanged, so a backslash followed by "n" stays two
    // characters.
    co_return co_await step->run(m_actor, locked ? argument : with_new_lines(argument));
}

Routine<> Script::run_step(std::string line) {
    // A line without a colon is all name, with an empty argument: "open:contacts" gives "open" and
    // "contacts", while "close" gives just "close".
    const auto [name, argument] = split(line, ':').value_or(std::pair(line, std::string()));
    if (name == "wait") {
        // The wait replaces the usual rest and isn't added to it.
        co_await m_actor.pause(time_of(argument));
        co_return;
    }
    const Step* step = step_called(name);
    const StepResult result = co_await run(step, argument);
    // For a secret step only the name is printed, which keeps its argument out of the output.
    if (!result)
        print(stderr, "step {}: {}\n", step && step->secret ? name : line, result.error());
    if (!step || step->rests)
        co_await m_actor.pause(m_rest);
}

} // namespace velmo
