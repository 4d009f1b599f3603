/*
 * Runs the benchmark as a parent that prepares things and as the children that it starts. The
 * parent makes sure the account exists, starts a server and a test screen and calls the sections
 * with the server's address. Some sections start this same executable again with their name and
 * further arguments, and the main function passes these on to the part with that name.
 */
#include "app/bench/bench_account.h"
#include "app/bench/figures.h"
#include "app/bench/running.h"
#include "app/bench/window_sections.h"
#include "platform/tests/desktop_session.h"
#include "server/server.h"

#include <QCoreApplication>

#include <map>
#include <string_view>

/// Measures what velmo's window costs with 200 chats and 100,000 messages, on a screen rendered by the CPU.
namespace velmo::bench {
namespace {

void measure_start(const std::string& server) {
    std::vector<double> times, processor_times;
    // Each round has its own process, so no start profits from what an earlier one still had in
    // memory.
    for (int start = 0; start < 20; ++start) {
        const Running velmo(server);
        times.push_back(velmo.until_first_picture());
        processor_times.push_back(velmo.processor_time_then());
    }
    print("start to first picture", median(times), "ms", "500 at most");
    print("processor time until then", median(processor_times), "ms");
}

using Measure = void (*)(const std::string& server);
// Sections run in this order, and their names are what the command line accepts. A name that isn't
// listed here runs none of them.
constexpr std::pair<std::string_view, Measure> sections[] = {
    {"start", measure_start},
    {"rest", measure_rest},
    {"contacts", measure_contact_photos},
    {"inside",
     [](const std::string& server) {
         for (const char* platform : {"xcb", "offscreen"})
             run_inside(server, platform);
     }},
    {"locking", run_locking},
    {"notes", run_with_notes},
    {"photos", run_with_photos},
    {"stickers", run_with_stickers},
    {"videos", [](const std::string&) { run_with_videos(); }},
    {"voice", run_with_voice},
};

/// Runs all sections, or only the one with the given name.
void run(std::string_view only) {
    // Printed again at the end, so that a machine that got busy in between shows in the output.
    print_load();
    make_account();
    // Declared before the server, so it is destroyed after it and the server's data stays in place
    // while it runs.
    const TemporaryFolder folder;
    const auto server = Server::start({.data = folder.path()}).value();
    const TestScreen screen;
    for (const auto& [name, measure] : sections)
        if (only.empty() || name == only)
            measure(server->url());
    print_load();
}

} // namespace
} // namespace velmo::bench

int main(int count, char** arguments) {
    using namespace velmo;
    // Comes before anything that could look up the user's folders. Children pass through here as
    // well.
    bench::use_folder_of_its_own();
    static const std::map<std::string_view, int (*)(int, char**)> parts{
        {"inside", bench::measure_inside},     {"locking", bench::measure_locking},
        {"notes", bench::measure_notes},       {"photos", bench::measure_photos},
        {"stickers", bench::measure_stickers}, {"videos", bench::measure_videos},
        {"voice", bench::measure_voice}};
    // A section chosen by the user makes the count 2; a child gets at least one more argument
    // after the name. Children return here because parts such as measure_inside construct their
    // own application object, and Qt allows one per process.
    if (count > 2) // started as a child process by one of the sections
        return parts.at(arguments[1])(count, arguments);
    const QCoreApplication application(count, arguments);
    // Without an argument the name is empty, which selects all sections.
    bench::run(count > 1 ? arguments[1] : "");
}
