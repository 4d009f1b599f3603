/*
 * Measures two costs on the benchmark account: locking and unlocking it with a PIN, and starting
 * with photos of many contacts. The first runs in a child process that unlocks and locks one
 * window in turn. The second starts the program several times without photos, writes them into the
 * store, starts it as often again and compares the medians. PIN and photos are temporary and are
 * taken out again at the end.
 */
#include "app/bench/bench_account.h"
#include "app/bench/figures.h"
#include "app/bench/running.h"
#include "app/bench/used_window.h"
#include "app/bench/window_sections.h"
#include "app/shell/shell.h"
#include "app/start/program.h"
#include "app/ui/window.h"
#include "messenger/samples/sample_account.h"
#include "platform/desktop/pictures.h"
#include "store/rows.h"
#include "store/store.h"
#include "store/vault.h"

#include <QGuiApplication>
#include <QImage>

#include <random>

namespace velmo::bench {
namespace {

// Typed in two parts further down, "13579" and "0", which must be changed together with this.
constexpr auto pin = "135790";
constexpr int people_with_photos = 200;

/// Sets a PIN for the account, and removes it when destroyed.
class Pin {
public:
    Pin() {
        // The PIN left behind is this same constant, so it can be used and removed as it is.
        if (!m_vault.has_pin()) // an interrupted benchmark leaves its PIN behind
            m_vault.set_pin({}, pin).value();
    }
    ~Pin() { m_vault.remove_pin(pin).value(); }
    // A copy would remove the PIN a second time.
    Pin(const Pin&) = delete;
    Pin& operator=(const Pin&) = delete;

private:
    // Must be declared before the vault, which is constructed with a reference to it.
    std::shared_ptr<KeyWrapper> m_keys = desktop_key_wrapper();
    Vault m_vault{account_folder(), *m_keys};
};

Bytes take_photo(int number) {
    QImage picture(256, 256, QImage::Format_RGB32);
    // Seeded with the number, so a contact gets the same photo in each run. The noise adds 0 to 39
    // to the blue value, which stays at 238 or less for the numbers up to 199.
    std::minstd_rand random(static_cast<unsigned>(number));
    for (int y = 0; y < picture.height(); ++y)
        for (int x = 0; x < picture.width(); ++x)
            picture.setPixel(x, y, qRgb(x, y, number + static_cast<int>(random() % 40)));
    return pictures::bare_jpeg(picture, 80);
}

// Opens the account for a single write. The store is a temporary that is gone at the end of the
// statement, so the account isn't held open here while the next start is measured.
void change(const std::function<sqlite::Result<void>(sqlite::Connection&)>& write) {
    const auto keys = desktop_key_wrapper();
    Vault(account_folder(), *keys).open_account().value()->write(write).value();
}

sqlite::Result<void> add_photos(sqlite::Connection& db) {
    for (int number = 0; number < people_with_photos; ++number) {
        const ProfilePhotoRow photo{.account = samples::contact(number).account(),
                                    .photo_id = std::to_string(number),
                                    .data = take_photo(number)};
        // Rows left by an interrupted run are replaced instead of standing in the way.
        TRY(photo.upsert(db));
    }
    return {};
}

sqlite::Result<void> remove_photos(sqlite::Connection& db) {
    TRY(db.run("DELETE FROM profilePhoto"));
    return {};
}

struct Start {
    double time = 0;   ///< in milliseconds
    double memory = 0; ///< in megabytes
};

// The pause lets the start settle before the memory is read. With seven starts, the median is the
// fourth smallest value, so up to three slow outliers don't move it.
Start usual_start(const std::string& server) {
    std::vector<double> times, memory;
    for (int start = 0; start < 7; ++start) {
        const Running velmo(server);
        std::this_thread::sleep_for(std::chrono::seconds(2));
        times.push_back(velmo.until_first_picture());
        memory.push_back(velmo.shared_memory());
    }
    return {.time = median(times), .memory = median(memory)};
}

} // namespace

void run_locking(const std::string& server) { run_again({"locking", QString::fromStdString(server)}); }

int measure_locking(int count, char** arguments) {
    ::setenv("QT_QPA_PLATFORM", "offscreen", 1);
    const QGuiApplication application(count, arguments);
    prepare_windows();
    // Set before the program opens the account, so that it comes up locked. Being declared first,
    // it is destroyed last, and the PIN is removed after the program has ended.
    const Pin account_has_one;
    Program program({.server = arguments[2], .data_folder = account_folder()},
                    Instance::acquire(account_folder()));
    program.start();
    Used window(shown_window("lock"));
    std::vector<double> locking, unlocking;
    for (int round = 0; round < 7; ++round) {
        window.rest();
        // Five digits don't unlock yet. They are typed outside the measured time, which starts
        // with the sixth.
        window.hand().type("13579");
        // Done when the page is shown and has a message in it, not as soon as the lock screen is
        // gone.
        unlocking.push_back(
            window.time([&] { window.hand().type("0"); },
                        [&] { return window.shows("messages") && !window.last_message().isEmpty(); }));
        window.rest();
        auto* shell = window.property("shell").value<Shell*>();
        // Ends on the lock screen, which is where the next round begins.
        locking.push_back(window.time([shell] { shell->lock(); }, [&] { return window.shows("lock"); }));
    }
    print("lock to lock screen, half of the times", median(locking), "ms", "100 at most");
    print("sixth digit to first page, half of the times", median(unlocking), "ms", "500 at most");
    return 0;
}

void measure_contact_photos(const std::string& server) {
    // The start without photos has to be measured before they are written; the difference of the
    // two medians is what they cost.
    const Start without = usual_start(server);
    change(add_photos);
    const Start with = usual_start(server);
    change(remove_photos);
    print("200 photos of contacts: more time to start", with.time - without.time, "ms", "20 at most");
    print("  more memory", with.memory - without.memory, "MB", "10 at most");
}

} // namespace velmo::bench
