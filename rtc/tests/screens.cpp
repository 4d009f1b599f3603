#include "rtc/screens.h"

#include "platform/tests/desktop_session.h"

#include <barrier>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <thread>
#include <unistd.h>

// Included last, because they define common words as macros.
#include <X11/Xatom.h>
#include <X11/Xlib.h>
#undef None

namespace velmo::rtc {
namespace {

using namespace std::chrono_literals;

/// A red window, optionally with the id of its process.
class RedWindow {
public:
    RedWindow(const char* title, std::optional<long> process) : m_display(XOpenDisplay(nullptr)) {
        m_window =
            XCreateSimpleWindow(m_display, DefaultRootWindow(m_display), 50, 60, 400, 300, 0, 0, 0xFF0000);
        XStoreName(m_display, m_window, "?"); // the old name knows few letters
        XChangeProperty(m_display, m_window, XInternAtom(m_display, "_NET_WM_NAME", False),
                        XInternAtom(m_display, "UTF8_STRING", False), 8, PropModeReplace,
                        reinterpret_cast<const unsigned char*>(title), static_cast<int>(std::strlen(title)));
        if (process)
            XChangeProperty(m_display, m_window, XInternAtom(m_display, "_NET_WM_PID", False), XA_CARDINAL,
                            32, PropModeReplace, reinterpret_cast<unsigned char*>(&*process), 1);
        XMapWindow(m_display, m_window);
        XFlush(m_display);
    }
    ~RedWindow() { XCloseDisplay(m_display); }
    RedWindow(const RedWindow&) = delete;
    RedWindow& operator=(const RedWindow&) = delete;

    std::string id() const { return "window:" + std::to_string(m_window); }

private:
    Display* m_display;
    Window m_window;
};

bool soon(auto condition) {
    for (const auto end = std::chrono::steady_clock::now() + 40s; std::chrono::steady_clock::now() < end;) {
        if (condition())
            return true;
        std::this_thread::sleep_for(10ms);
    }
    return false;
}

/// Checks a point beside the middle, where the pointer may be.
bool is_red(const Picture& picture) {
    const auto* pixel =
        &picture.pixels[(std::size_t(picture.height) / 4 * picture.width + picture.width / 4) * 4];
    return pixel[0] < 30 && pixel[1] < 30 && pixel[2] > 220;
}

TEST(Screens, AreListedAndShared) {
    const TestScreen screen;
    std::optional<RedWindow> window(std::in_place, "Röd 赤", std::nullopt);
    const RedWindow own("Ours", ::getpid());
    std::vector<ScreenInfo> found;
    ASSERT_TRUE(soon(
        [&] { return (found = screens(100)).size() == 2 && found[1].picture && is_red(*found[1].picture); }));
    EXPECT_FALSE(found[0].is_window);
    EXPECT_FALSE(found[0].title.empty());
    EXPECT_EQ(found[0].picture->width, 100);
    EXPECT_EQ(found[1].title, "Röd 赤");
    EXPECT_EQ(found[1].picture->height, 75);
    EXPECT_EQ(process_of_window(own.id()), static_cast<std::uint32_t>(::getpid()));
    EXPECT_FALSE(process_of_window(found[1].id));
    EXPECT_FALSE(process_of_window("window:12345678"));

    LocalVideo video(VideoKind::Screen);
    auto feed = share_screen(video, found[1].id, {1280, 30}, {});
    ASSERT_TRUE(feed) << feed.error();
    video.start(std::move(*feed));
    std::optional<Video::Frame> frame;
    ASSERT_TRUE(soon([&] { return (frame = video.preview()->newer_than(0, {})).has_value(); }));
    EXPECT_EQ(frame->width, 400);
    EXPECT_EQ(frame->height, 300);
    EXPECT_FALSE(video.failure());
    EXPECT_TRUE(video.adapt({200, 30}));
    EXPECT_TRUE(soon([&] {
        frame = video.preview()->newer_than(0, {});
        return frame && frame->width == 200;
    }));
    window.reset();
    EXPECT_TRUE(soon([&] { return video.failure().has_value(); }));

    for (const auto* id : {"window:12345678", "screen:999", "window:x", "elsewhere"})
        EXPECT_FALSE(share_screen(video, id, {}, {})) << id;
}

/// Each look opens connections to the X server, which neither Xlib nor WebRTC expects of several threads.
TEST(Screens, AreListedOnSeveralThreads) {
    const TestScreen screen;
    std::vector<std::jthread> threads;
    threads.reserve(3);
    for (int i = 0; i < 3; ++i)
        threads.emplace_back([] {
            for (int times = 0; times < 50; ++times) {
                EXPECT_EQ(screens(0).size(), 1U);
                EXPECT_FALSE(process_of_window("window:12345678"));
            }
        });
}

/// Returns the handler's former state, as Qt's and Mesa's libraries do it around whatever may fail.
XErrorHandler set_as_a_library(XErrorHandler handler) {
    static const auto set =
        reinterpret_cast<decltype(&XSetErrorHandler)>(::dlsym(RTLD_DEFAULT, "XSetErrorHandler"));
    return set(handler);
}

/// Xlib knows only one handler for the whole program, and each thread restores the one that it found.
TEST(Screens, ErrorsReachTheThreadThatCausedThem) {
    const TestScreen screen;
    static thread_local int errors = 0;
    static constexpr auto count = [](Display*, XErrorEvent*) { return ++errors; };
    std::barrier turn(2);
    std::jthread other([&] {
        const auto former = set_as_a_library(count);
        turn.arrive_and_wait();
        turn.arrive_and_wait(); // now the handler of the test is set
        set_as_a_library(former);
        turn.arrive_and_wait();
        EXPECT_EQ(errors, 0);
    });
    turn.arrive_and_wait();
    const auto former = set_as_a_library(count);
    turn.arrive_and_wait();
    turn.arrive_and_wait();
    const std::unique_ptr<Display, decltype(&XCloseDisplay)> display(XOpenDisplay(nullptr), XCloseDisplay);
    XMapWindow(display.get(), 12345678);
    XSync(display.get(), False);
    EXPECT_EQ(errors, 1);
    set_as_a_library(former);
    XMapWindow(display.get(), 12345678);
    XSync(display.get(), False);
    EXPECT_EQ(errors, 1);
}

/// Simulates Wayland with a desktop that shows its own dialog.
class AskingDesktop {
public:
    AskingDesktop() {
        use_private_session_bus();
        ::setenv("XDG_SESSION_TYPE", "wayland", 1);
        ::setenv("WAYLAND_DISPLAY", "wayland-0", 1);
        m_desktop.emplace(std::vector<std::string>{"/usr/bin/python3", VELMO_DIALOG}, "");
    }
    ~AskingDesktop() {
        ::unsetenv("XDG_SESSION_TYPE");
        ::unsetenv("WAYLAND_DISPLAY");
    }
    AskingDesktop(const AskingDesktop&) = delete;
    AskingDesktop& operator=(const AskingDesktop&) = delete;

private:
    std::optional<ChildProcess> m_desktop;
};

TEST(Screens, GivingUpInTheDesktopsOwnDialogIsNoFailure) {
    const AskingDesktop desktop;
    const auto found = screens(100);
    ASSERT_EQ(found.size(), 1U);
    LocalVideo video(VideoKind::Screen);
    const auto share = [&] { return share_screen(video, found[0].id, {}, {}); };
    const auto is_given_up = [](const auto& feed) { return feed && !*feed; };
    ASSERT_TRUE(soon([&] { return is_given_up(share()); })); // the desktop takes a moment to start
    EXPECT_TRUE(is_given_up(share()));
    const auto failed = share();
    ASSERT_FALSE(failed);
    EXPECT_EQ(failed.error(), "screen capture isn't available");
}

TEST(Screens, GoOutInTheSizeOfTheirQuality) {
    struct Case {
        Size screen;
        ScreenQuality quality;
        Size sent;
    };
    for (const auto& [screen, quality, sent] : std::initializer_list<Case>{
             {{3840, 2160}, {1920, 30}, {1920, 1080}},
             {{3840, 2160}, {1920, 5}, {2560, 1440}}, // text stays readable
             {{1280, 720}, {1280, 5}, {1280, 720}},
             {{1366, 768}, {1280, 30}, {1280, 718}},
             {{4, 4000}, {1280, 30}, {2, 1280}},
         })
        EXPECT_EQ(sent_size(screen, quality), sent) << screen.width;
    const Picture wide{10'000, 1, Bytes(40'000)};
    EXPECT_EQ(shrunk(wide, 320).width, 320);
    EXPECT_EQ(shrunk(wide, 320).height, 1);
    EXPECT_EQ(shrunk({16, 9, Bytes(576)}, 320).width, 16);
}

} // namespace
} // namespace velmo::rtc
