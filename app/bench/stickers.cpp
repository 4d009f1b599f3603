/*
 * Measures how fast the panel with stickers and GIFs opens and scrolls, and how much memory it
 * takes, in an account with 3,600 stickers and 500 GIFs. run_with_stickers starts this program
 * again, and measure_stickers does the work in that process: it makes the account, runs the
 * messenger in the same process without a real screen and operates its window. The order of its
 * steps matters, since the figures for a first opening and for additional memory hold only if the
 * panel wasn't open before.
 */
#include "app/bench/bench_account.h"
#include "app/bench/figures.h"
#include "app/bench/running.h"
#include "app/bench/used_window.h"
#include "app/bench/window_sections.h"
#include "app/start/program.h"
#include "app/stickers/sticker_image.h"
#include "app/ui/window.h"
#include "platform/desktop/gif_writer.h"

#include <QBuffer>
#include <QGuiApplication>
#include <QPainter>
#include <fmt/format.h>

#include <random>

namespace velmo::bench {
namespace {

namespace fs = std::filesystem;

constexpr int sets = 30;
constexpr int stickers = 120; ///< per set
constexpr int gifs = 500;
// 2 MiB, so that 500 GIFs amount to about 1 GB in the database.
constexpr std::size_t gif_size = 2 << 20;

// Lies beside the folder of the other measurements' account, whose content thus stays as it is.
fs::path folder() { return account_folder().parent_path() / "stickers"; }

/// Draws a typical sticker: flat colours with soft edges on a transparent background.
Bytes draw_sticker(unsigned seed) {
    QImage picture(512, 512, QImage::Format_ARGB32);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    // This generator treats a seed of 0 like 1, so without the addition the first two stickers
    // would be the same.
    std::minstd_rand random(seed + 1);
    const auto within = [&](int most) { return int(random() % unsigned(most)); };
    for (int shape = 0; shape < 40; ++shape) {
        QRadialGradient colours(QPointF(within(512), within(512)), 60 + within(200));
        colours.setColorAt(0, QColor::fromHsv(within(360), 200, 240));
        colours.setColorAt(1, QColor::fromHsv(within(360), 200, 180));
        painter.setBrush(colours);
        // Centres lie between 130 and 379 and radii between 20 and 119, so the shapes stay between
        // 11 and 498 and the picture's edge never cuts them.
        painter.drawEllipse(QPoint(130 + within(250), 130 + within(250)), 20 + within(100), 20 + within(100));
    }
    painter.end();
    QBuffer out;
    out.open(QIODevice::WriteOnly);
    VERIFY(picture.save(&out, "png"));
    return {out.data().begin(), out.data().end()};
}

Bytes film_gif() {
    constexpr QSize size(480, 270);
    pictures::GifWriter writer(size, 2 * gif_size);
    std::minstd_rand random(1);
    QImage frame(size, QImage::Format_RGB32);
    for (int number = 0; number < 24; ++number) {
        // The colours move by 8 pixels from frame to frame, and the random blue part leaves few
        // repetitions for the GIF's compression, so the frames take up space as those of a film
        // do.
        for (int y = 0; y < size.height(); ++y)
            for (int x = 0; x < size.width(); ++x)
                frame.setPixel(x, y, qRgb((x + 8 * number) % 256, y % 256, int(random() % 64)));
        VERIFY(writer.add(frame, std::chrono::milliseconds(60)));
    }
    auto gif = writer.finish();
    gif.resize(gif_size); // padding after the end of the GIF, which readers ignore
    return gif;
}

Result<> write_sets(Store& store) {
    // The 120 pictures are drawn once and stored again in each set, so the sets differ in id and
    // title but not in content.
    std::vector<Bytes> pictures;
    pictures.reserve(stickers);
    for (int number = 0; number < stickers; ++number)
        pictures.push_back(draw_sticker(unsigned(number)));
    for (int set = 0; set < sets; ++set)
        TRY(store.write([&](sqlite::Connection& db) -> sqlite::Result<void> {
            // The position in the panel is the number of the set. The sha of a sticker is just its
            // number filled up with zeros to 43 characters, and therefore repeats from set to set.
            const auto id = fmt::format("tg:set_{}", set);
            TRY(db.run("INSERT INTO stickerSet(id, title, added, position, createdAt, updatedAt) "
                       "VALUES (?, ?, 1, ?, 1, 1)",
                       id, fmt::format("Set {}", set), std::int64_t{set}));
            for (int number = 0; number < stickers; ++number)
                TRY(db.run("INSERT INTO sticker(\"set\", sha, position, emoji, mime, w, h, data) "
                           "VALUES (?, ?, ?, '🐱', 'image/png', 512, 512, ?)",
                           id, fmt::format("{:0>43}", number), std::int64_t{number}, pictures[number]));
            return {};
        }));
    return {};
}

Result<> write_gifs(Store& store) {
    const Bytes gif = film_gif();
    // Stores one GIF per write, which keeps a single write at about 2 MiB instead of 1 GB.
    for (int number = 0; number < gifs; ++number)
        TRY(store.write([&](sqlite::Connection& db) {
            return db.run(
                "INSERT INTO gif(sha, mime, w, h, data, addedAt) VALUES (?, 'image/gif', 480, 270, ?, ?)",
                fmt::format("{:0>43}", number), gif, std::int64_t{number + 1});
        }));
    return {};
}

void make_account_with_stickers() {
    make_account_once(folder(), "Drawing stickers and GIFs", {.chats = 2, .messages = 2000},
                      [](Store& store, const std::string&) {
                          write_sets(store).value();
                          write_gifs(store).value();
                      });
}

/// Whether all visible pictures in a grid are loaded.
bool are_loaded(const QQuickItem& item, const QRectF& view) {
    // Ends the search in this branch, as the children of an invisible item aren't visible either.
    if (!item.isVisible())
        return true;
    // Tiles without a sha have no picture to wait for, and those outside the view may stay
    // unloaded, so neither holds up the result.
    if (const auto* image = qobject_cast<const StickerImage*>(&item);
        image && image->tile().value<StickerTile>().sha.size() > 0 &&
        view.intersects(item.mapRectToScene(item.boundingRect())) && !image->property("loaded").toBool())
        return false;
    return std::ranges::all_of(item.childItems(),
                               [&](const QQuickItem* child) { return are_loaded(*child, view); });
}

void measure_tab(Used& window, const char* button, const char* grid, const char* what) {
    std::vector<double> shown, loaded;
    for (int round = 0; round < 7; ++round) {
        // Looks for the button before the clock starts, so that the search isn't part of the time.
        const auto place = middle_of(window.element(button));
        QElapsedTimer clock;
        clock.start();
        // Measures until the grid is in a drawn picture, whereas the clock above runs on until its
        // pictures are loaded. The second figure therefore includes the first.
        shown.push_back(window.time([&] { window.hand().click(place); }, [&] { return window.shows(grid); }));
        const auto& view = window.element(grid);
        while (!are_loaded(view, view.mapRectToScene(view.boundingRect())))
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents, 20);
        loaded.push_back(double(clock.nsecsElapsed()) / 1e6);
        // Closes the panel after the first six rounds. It stays open after the seventh, because
        // measure_scrolling below needs the grid.
        if (round < 6)
            window.hand().click(middle_of(window.element("stickers-button")));
        window.rest();
    }
    print(fmt::format("{}: click to panel", what), median(shown), "ms", "100 at most");
    print("  the first time, to all pictures in view", loaded.front(), "ms", "300 at most");
    measure_scrolling(window, true, grid);
}

} // namespace

void run_with_stickers(const std::string& server) { run_again({"stickers", QString::fromStdString(server)}); }

int measure_stickers(int count, char** arguments) {
    ::setenv("QT_QPA_PLATFORM", "offscreen", 1);
    // Reads the platform's name from the environment when it is constructed, so the variable has
    // to be set before.
    const QGuiApplication application(count, arguments);
    make_account_with_stickers();
    prepare_windows();
    Program program({.server = arguments[2], .data_folder = folder()}, Instance::acquire(folder()));
    program.start();
    Used window(shown_window());
    window.rest();
    fmt::print("\nWith many stickers and GIFs; first in a chat:\n");
    measure_scrolling(window, true);
    // Read after scrolling through the chat, so that what the chat takes doesn't count as the
    // panel's memory.
    const double before = own_memory();
    measure_tab(window, "stickers-button", "sticker-grid", "3,600 stickers");
    // Changes to the other tab and closes the panel. The next measurement clicks the same button
    // and relies on the panel opening again with the tab that was shown last.
    window.hand().click(middle_of(window.element("sticker-tab-1")));
    window.rest();
    window.hand().click(middle_of(window.element("stickers-button")));
    window.rest();
    measure_tab(window, "stickers-button", "gif-grid", "500 GIFs");
    print("more memory", own_memory() - before, "MB", "30 at most");
    return 0;
}

} // namespace velmo::bench
