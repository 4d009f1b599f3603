/*
 * Compares a chat full of photos with a chat of texts in scrolling and memory, then measures how
 * long the window stalls while large photos are dropped into it and sent. The JPEG files are
 * generated once and kept, while the account that refers to them is rebuilt for each run. The
 * child process goes through the text chat first, notes its memory and repeats the same steps in
 * the photo chat, so that the difference comes from the photos.
 */
#include "app/bench/bench_account.h"
#include "app/bench/figures.h"
#include "app/bench/running.h"
#include "app/bench/used_window.h"
#include "app/bench/window_sections.h"
#include "app/start/program.h"
#include "app/ui/window.h"
#include "core/ids.h"
#include "messenger/engine/own_identity.h"
#include "messenger/records/conversations.h"
#include "messenger/samples/sample_account.h"
#include "store/vault.h"

#include <QGuiApplication>
#include <QImage>
#include <fmt/format.h>

#include <random>

namespace velmo::bench {
namespace {

namespace fs = std::filesystem;

constexpr int photos = 1000;
// Message n shows picture n % 20, so the 1000 messages use each file 50 times.
constexpr int pictures = 20; ///< different motifs on them
constexpr int dropped = 50;

fs::path folder() { return account_folder().parent_path() / "photos"; }
// Lies inside the folder that take_photos empties, so the photos have to be there before the
// account is made.
fs::path account_with_photos() { return folder() / "account"; }
fs::path photo(int number) { return folder() / fmt::format("photo {}.jpg", number); }
fs::path large_photo(int number) { return folder() / fmt::format("large {}.jpg", number); }

/// Generates a photo of 12 megapixels. The grain determines its size in bytes.
QImage take_photo(unsigned seed, unsigned grain) {
    QImage image(4000, 3000, QImage::Format_RGB32);
    std::minstd_rand random(seed);
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x) {
            // Noise compresses badly, so more grain makes a larger file. With a grain of 55 it
            // adds up to 54 to a color value of at most 199, and 253 still fits into a byte.
            const auto noise = static_cast<int>(random() % grain);
            image.setPixel(x, y, qRgb(y * 200 / 3000 + noise, x * 200 / 4000 + noise, 80 + noise));
        }
    return image;
}

void take_photos() {
    // If this one is missing, an earlier run was interrupted, and everything is generated again.
    if (fs::exists(large_photo(dropped - 1))) // the last one to be written
        return;
    fmt::print("Taking photos; this happens once.\n");
    std::fflush(stdout);
    fs::remove_all(folder());
    fs::create_directories(folder());
    for (int number = 0; number < pictures; ++number)
        VERIFY(take_photo(unsigned(number), 12).save(QString::fromStdString(photo(number)), "jpeg", 88));
    VERIFY(take_photo(99, 55).save(QString::fromStdString(large_photo(0)), "jpeg", 96));
    // Fifty names for the same content: the program gets fifty files, but they take the disk space
    // of one. The last link is the file that the check above looks for, so this loop has to stay
    // at the end.
    for (int number = 1; number < dropped; ++number)
        fs::create_hard_link(large_photo(0), large_photo(number));
}

sqlite::Result<void> write_photo(sqlite::Connection& db, const MessageRow& message, int number) {
    // The file must exist already, as its size is read here. Its row is marked as saved and points
    // to the picture itself, so nothing is copied into the account.
    const auto path = photo(number % pictures);
    const FileRow file{.id = "file-" + message.id,
                       .msg = message.id,
                       .name = path.filename(),
                       .mime = "image/jpeg",
                       .size = static_cast<std::int64_t>(fs::file_size(path)),
                       .kind = FileKind::Image,
                       .sha256 = "",
                       .state = FileState::Saved,
                       .saved_ref = path};
    return file.insert(db);
}

sqlite::Result<void> write_photos(sqlite::Connection& db, const std::string& chat, const AccountId& author) {
    // The messages are a minute apart and in ascending order: number 0 is 1000 minutes old, number
    // 999 one minute.
    for (int number = 0; number < photos; ++number) {
        MessageRow message{.id = fmt::format("photo-{}", number),
                           .conv = chat,
                           .author = author,
                           .ts = now_ms() - (photos - number) * 60'000LL,
                           .type = MessageKind::File,
                           .text = "",
                           .status = MessageStatus::Seen};
        // Must match the id that write_photo gives to the file's row, which is how the two find
        // each other.
        message.file_id = "file-" + message.id;
        TRY(message.insert(db));
        TRY(write_photo(db, message, number));
    }
    // Comes after the loop, so that the preview takes the new messages into account.
    return conversations::update_preview(db, chat);
}

/// Creates an account with two chats that opens on the one with texts, and returns the other one. It is
/// recreated each time, because photos are dropped into it.
std::string make_account_with_photos() {
    fs::remove_all(account_with_photos());
    fs::create_directories(account_with_photos());
    const auto keys = desktop_key_wrapper();
    const auto store = Vault(account_with_photos(), *keys).open_account().value();
    // Asks for twice as many messages because they are spread over two chats, one of which loses
    // its texts to the photos.
    samples::fill_account(*store, {.chats = 2, .messages = 2 * photos}).value();
    const auto own = open_identity(*store).value().account();
    const auto friend_with_camera = samples::contact(1).account();
    const auto chat = direct_conversation_id(own, friend_with_camera);
    store
        ->write([&](sqlite::Connection& db) -> sqlite::Result<void> {
            // Without this, the chat would mix texts with the photos. Deleting and adding happen
            // in the same write.
            TRY(db.run("DELETE FROM message WHERE conv = ?", chat));
            return write_photos(db, chat, friend_with_camera);
        })
        .value();
    // Opens on the text chat, so that the photos aren't shown before the memory was noted for
    // comparison.
    prefs::save({.last_chat = direct_conversation_id(own, samples::contact(0).account())},
                account_with_photos())
        .value();
    return chat;
}

/// Scrolls through the open chat from one end to the other.
void look_through(Used& window) {
    // Stops as soon as a scroll leaves the last message unchanged, which means that the end is
    // reached. The text starts out empty, so a chat with messages is scrolled at least once.
    for (QString before; before != window.last_message();) {
        before = window.last_message();
        window.hand().scroll(middle_of(window.messages()), 2000);
        window.rest();
    }
}

void measure_dropping(Used& window) {
    QList<QUrl> files;
    for (int number = 0; number < dropped; ++number)
        files << QUrl::fromLocalFile(QString::fromStdString(large_photo(number)));
    const auto place = middle_of(window.messages());
    using namespace std::chrono_literals;
    print("50 photos of 10 MB dropped: longest stop",
          longest_stop(10s, [&] { window.hand().drop(place, files); }), "ms", "50 at most");
    // The button is looked up when this action runs, not earlier, because it belongs to the box
    // that the drop opens. So the two measurements can't be swapped.
    print("  and while they are sent",
          longest_stop(20s, [&] { window.hand().click(middle_of(window.element("box-send"))); }), "ms",
          "50 at most");
}

} // namespace

void run_with_photos(const std::string& server) { run_again({"photos", QString::fromStdString(server)}); }

int measure_photos(int count, char** arguments) {
    ::setenv("QT_QPA_PLATFORM", "offscreen", 1);
    const QGuiApplication application(count, arguments);
    // The order matters: the account's rows need the files, and the program needs the finished
    // account.
    take_photos();
    const auto chat = make_account_with_photos();
    prepare_windows();
    Program program({.server = arguments[2], .data_folder = account_with_photos()},
                    Instance::acquire(account_with_photos()));
    program.start();
    Used window(shown_window());
    window.rest();
    fmt::print("\nIn a chat with {} texts:\n", photos);
    measure_scrolling(window, true);
    // The text chat is looked through as well before the memory is noted, so that the cost of
    // scrolling through a long chat is part of both figures.
    look_through(window);
    const double before = own_memory();
    fmt::print("In one with {} photos of 12 megapixels:\n", photos);
    window.hand().click(middle_of(window.element("conv-" + QString::fromStdString(chat))));
    window.rest();
    measure_scrolling(window, true);
    look_through(window);
    print("more memory", own_memory() - before, "MB", "100 at most");
    // Comes last, so that the dropped photos count neither in the memory nor in the scrolling.
    measure_dropping(window);
    return 0;
}

} // namespace velmo::bench
