#include "app/bench/account.h"
#include "app/bench/figures.h"
#include "app/bench/inside.h"
#include "app/bench/locking.h"
#include "app/bench/notes.h"
#include "app/bench/photos.h"
#include "app/bench/running.h"
#include "app/bench/stickers.h"
#include "app/bench/videos.h"
#include "platform/tests/desktop_session.h"
#include "server/server.h"

#include <QCoreApplication>

#include <map>
#include <string_view>
#include <thread>

/// What velmo's window takes with 200 chats and 100,000 messages, on a screen drawn by the processor.
namespace velmo::bench {
namespace {

using namespace std::chrono_literals;

void measure_start(const std::string& server) {
    std::vector<double> times, processor_times;
    for (int start = 0; start < 7; ++start) {
        const Running velmo(server);
        times.push_back(velmo.until_first_picture());
        processor_times.push_back(velmo.processor_time_then());
    }
    print("start to first picture", median(times), "ms", "500 at most");
    print("processor time until then", median(processor_times), "ms");
}

void measure_rest(const std::string& server) {
    const Running velmo(server);
    std::this_thread::sleep_for(10s);
    print("memory (PSS) after 10 s", velmo.shared_memory(), "MB", "140 at most");
    print("  with all that other programs use too (RSS)", velmo.whole_memory(), "MB");
    // The caret has come to rest, and so has what a start brings with it.
    std::this_thread::sleep_for(5s);
    constexpr auto watched = 20s;
    print("wake-ups at rest", double(velmo.wake_ups(watched)) / watched.count(), "a second", "less than 1");
}

void run() {
    print_load();
    make_account();
    const TemporaryFolder folder;
    const auto server = Server::start({.data = folder.path()}).value();
    const TestScreen screen;
    measure_start(server->url());
    measure_rest(server->url());
    measure_contact_photos(server->url());
    for (const char* platform : {"xcb", "offscreen"})
        run_inside(server->url(), platform);
    run_locking(server->url());
    run_with_notes(server->url());
    run_with_photos(server->url());
    run_with_stickers(server->url());
    run_with_videos();
    print_load();
}

} // namespace
} // namespace velmo::bench

int main(int count, char** arguments) {
    using namespace velmo;
    bench::use_folder_of_its_own();
    static const std::map<std::string_view, int (*)(int, char**)> parts{
        {"inside", bench::measure_inside},     {"locking", bench::measure_locking},
        {"notes", bench::measure_notes},       {"photos", bench::measure_photos},
        {"stickers", bench::measure_stickers}, {"videos", bench::measure_videos}};
    if (count > 1)
        return parts.at(arguments[1])(count, arguments);
    const QCoreApplication application(count, arguments);
    bench::run();
}
