/*
 * Shows the tiles of a call in an otherwise empty window and measures how many pictures they draw
 * and how much processor time that takes. run_with_videos starts one process per renderer, because
 * Qt Quick settles on its renderer once per process. There, measure builds a grid of tiles for
 * each size of call, lets it settle and compares the counters before and after five seconds.
 */
#include "app/bench/figures.h"
#include "app/bench/made_videos.h"
#include "app/bench/running.h"
#include "app/bench/used_window.h"
#include "app/bench/window_sections.h"
#include "app/calls/call_videos.h"
#include "app/calls/tile_grid.h"
#include "app/calls/video_corner.h"
#include "app/ui/window.h"

#include <QElapsedTimer>
#include <QEventLoop>
#include <QGuiApplication>
#include <QTimer>
#include <fmt/format.h>

#include <ctime>

namespace velmo::bench {
namespace {

using namespace std::chrono_literals;

// Adds up the threads of this process, so the share of one processor can exceed 100 %.
double processor_seconds() {
    timespec time{};
    ::clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
    return double(time.tv_sec) + double(time.tv_nsec) / 1e9;
}

void let_pass(std::chrono::milliseconds time) {
    // An event loop of its own keeps the window drawing meanwhile, which a sleeping thread would
    // prevent.
    QEventLoop loop;
    QTimer::singleShot(time, &loop, &QEventLoop::quit);
    loop.exec();
}

/// Rounded video tiles side by side, as in a call.
class Tiles {
public:
    Tiles(QQuickWindow& window, CallVideos& videos, int count) {
        const QSizeF room = window.size();
        const TileGrid grid = TileGrid::fit(room, count, false);
        for (int place = 0; place < count; ++place) {
            auto& view = *m_views.emplace_back(std::make_unique<VideoView>(window.contentItem()));
            const QRectF area = grid.place(place, room, count);
            view.setPosition(area.topLeft());
            view.setSize(area.size());
            // The tile's number serves as the name of the peer, and the function that measure
            // gives to CallVideos turns it back into a number to find the video.
            view.set_peer(QString::number(place));
            view.set_videos(&videos);
            // Goes clockwise from the top left, turning the cover by another 90° each time: corner
            // 2 is at the bottom right, turned by 180°. In the window's colour, the covers make
            // the tile look rounded.
            for (int corner = 0; corner < 4; ++corner) {
                auto* cover = new VideoCorner(&view);
                cover->setParent(&view);
                cover->setSize({20, 20});
                cover->setPosition({corner == 1 || corner == 2 ? area.width() - 20 : 0,
                                    corner >= 2 ? area.height() - 20 : 0});
                cover->setRotation(90 * corner);
                cover->setProperty("color", window.color());
            }
        }
    }
    int drawn() const {
        int sum = 0;
        for (const auto& view : m_views)
            sum += view->drawn();
        return sum;
    }

private:
    std::vector<std::unique_ptr<VideoView>> m_views;
};

void measure(QQuickWindow& window, int count, int width, int height, double goal) {
    // The tiles use the videos, which use the made pictures. Destruction runs in reverse order, so
    // each is gone before what it uses.
    const MadeVideos made(count, width, height);
    CallVideos videos([&](const std::string& peer, VideoKind) { return made.at(std::stoul(peer)); });
    const Tiles tiles(window, videos, count);
    let_pass(1500ms);
    const int drawn = tiles.drawn();
    const double used = processor_seconds();
    QElapsedTimer clock;
    clock.start();
    let_pass(5s);
    // Divides by the time that really passed, as the loop can end later than asked.
    const double time = double(clock.elapsed()) / 1000;
    const auto what = fmt::format("{} of {} × {}: pictures in each", count, width, height);
    // If four tiles draw 600 pictures in 5 seconds, each shows 30 a second.
    print(what, (tiles.drawn() - drawn) / time / count, "a second", "28 or more");
    // One second of processor time in 5 seconds is 20 %. A goal of 0 means that the figure is
    // printed without one.
    print("  processor time", 100 * (processor_seconds() - used) / time, "% of one",
          goal > 0 ? fmt::format("{} at most", goal) : "");
}

} // namespace

void run_with_videos() {
    for (const char* renderer : {"opengl", "software"}) {
        run_again({"videos", renderer});
    }
}

int measure_videos(int count, char** arguments) {
    // The first argument after the program's name selects the measurement, the second is the
    // renderer from run_with_videos.
    const bool software = std::string_view(arguments[2]) == "software";
    ::setenv("QT_QPA_PLATFORM", "xcb", 1);
    ::setenv(software ? "QT_QUICK_BACKEND" : "QSG_RHI_BACKEND", arguments[2], 1);
    const QGuiApplication application(count, arguments);
    prepare_windows();
    QQuickWindow window;
    window.setColor("#171717");
    window.resize(1280, 800);
    window.show();
    let_pass(500ms);
    fmt::print("\nA call, drawn by {}:\n", software ? "software" : "OpenGL");
    measure(window, 1, 1280, 720, software ? 25 : 0);
    measure(window, 4, 1280, 720, software ? 25 : 0);
    measure(window, 9, 640, 360, software ? 33 : 0);
    measure(window, 20, 320, 180, software ? 33 : 0);
    return 0;
}

} // namespace velmo::bench
