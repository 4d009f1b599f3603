#include "app/bench/bench_account.h"
#include "app/bench/figures.h"
#include "app/bench/running.h"
#include "app/bench/window_sections.h"
#include "app/bench/writing_contacts.h"
#include "core/verify.h"
#include "messenger/engine/own_identity.h"
#include "platform/sound/tests/test_sound_server.h"
#include "store/vault.h"

#include <thread>

namespace velmo::bench {
namespace {

using namespace std::chrono_literals;

/// Time until the caret stops blinking and everything that a start or a message triggers is done.
constexpr auto comes_to_rest = 15s;

void print_wake_ups(std::string_view when, const Running& velmo) {
    std::this_thread::sleep_for(comes_to_rest);
    constexpr auto watched = 60s; // some things happen once a minute
    print(when, double(velmo.wake_ups(watched)) / watched.count(), "a second", "less than 1");
}

Identity owner() {
    const auto keys = desktop_key_wrapper();
    return open_identity(*Vault(account_folder(), *keys).open_account().value()).value();
}

bool has_sound(const Running& velmo) { return velmo.libraries().contains("velmo-pulse.so"); }

} // namespace

void measure_rest(const std::string& server) {
    const auto own = owner();
    const TestSoundServer sound;
    {
        const Running velmo(server);
        std::this_thread::sleep_for(10s);
        print("memory (PSS) after 10 s", velmo.shared_memory(), "MB", "140 at most");
        print("  with all that other programs use too (RSS)", velmo.whole_memory(), "MB");
        print("libraries loaded", double(velmo.libraries().size()), "");
        VERIFY(!has_sound(velmo));
        print_wake_ups("wake-ups at rest", velmo);
        // The second message goes to a chat that isn't open.
        write_to(own.account(), own.x25519_public(), server, 2, 1);
        while (!has_sound(velmo))
            std::this_thread::sleep_for(10ms);
        print_wake_ups("  after the sound of a new message", velmo);
    }
    const Running velmo(server, {"notes"});
    print_wake_ups("  beside an open note", velmo);
}

} // namespace velmo::bench
