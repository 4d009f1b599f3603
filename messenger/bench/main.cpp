#include "messenger/bench/messenger_sections.h"
#include "platform/memory.h"
#include "platform/tests/temporary_folder.h"
#include "server/server.h"

#include <string_view>

/// Measures shared notes: both sections, or only the one with the given name.
int main(int count, char** arguments) {
    using namespace velmo;
    give_back_large_buffers(); // as the program does
    const std::string_view only = count > 1 ? arguments[1] : "";
    if (only.empty() || only == "notes") {
        const TemporaryFolder folder;
        const ServerLimits many_frames{.frames_per_second = 1'000'000};
        const auto server = Server::start({.data = folder.path(), .limits = many_frames}).value();
        bench::measure_notes(server->url());
    }
}
