#include "rtc/screens.h"

#include "rtc/local_video.h"
#include "rtc/screen_capturer.h"

#include <fmt/format.h>

#include <algorithm>
#include <api/video/i420_buffer.h>
#include <atomic>
#include <cmath>
#include <condition_variable>
#include <glib.h>
#include <modules/desktop_capture/desktop_frame.h>
#include <third_party/libyuv/include/libyuv.h>
#include <thread>
#include <unistd.h>

namespace velmo::rtc {
namespace {

using namespace std::chrono_literals;
using webrtc::DesktopCapturer;
using webrtc::DesktopFrame;

/// Passes on each frame, on the thread that requests it.
class Frames : public DesktopCapturer::Callback {
public:
    explicit Frames(std::function<void(const DesktopFrame&)> take) : m_take(std::move(take)) {}
    bool has_ended() const { return m_ended; }

private:
    void OnCaptureResult(DesktopCapturer::Result result, std::unique_ptr<DesktopFrame> frame) override {
        if (result == DesktopCapturer::Result::ERROR_PERMANENT)
            m_ended = true;
        else if (frame && result == DesktopCapturer::Result::SUCCESS)
            m_take(*frame);
    }

    const std::function<void(const DesktopFrame&)> m_take;
    std::atomic<bool> m_ended = false;
};

Picture copy_of(const DesktopFrame& frame) {
    Picture picture{frame.size().width(), frame.size().height(), {}};
    picture.pixels.resize(std::size_t{4} * picture.width * picture.height);
    libyuv::ARGBCopy(frame.data(), frame.stride(), picture.pixels.data(), 4 * picture.width, picture.width,
                     picture.height);
    return picture;
}

std::optional<Picture> picture_of(const ScreenName& name, int longest_side) {
    const auto capturer = make_capturer(name);
    if (!capturer)
        return std::nullopt;
    std::optional<Picture> picture;
    Frames frames([&](const DesktopFrame& frame) {
        if (frame.size().width() > 0 && frame.size().height() > 0)
            picture = shrunk(copy_of(frame), longest_side);
    });
    capturer->Start(&frames);
    for (int attempt = 0; attempt < 8 && !picture; ++attempt) {
        if (attempt > 0)
            std::this_thread::sleep_for(25ms);
        capturer->CaptureFrame();
    }
    return picture;
}

void add_sources(std::vector<ScreenInfo>& found, bool are_windows, int picture_size) {
    const auto capturer = make_capturer(are_windows);
    DesktopCapturer::SourceList sources;
    if (!capturer || !capturer->GetSourceList(&sources))
        return;
    int number = 0;
    for (const auto& source : sources) {
        ++number;
        if (are_windows && owner_of(source.id) == static_cast<std::uint32_t>(::getpid()))
            continue;
        const ScreenName name{are_windows, source.id};
        // The system's name for a screen is that of its connector.
        auto title =
            are_windows ? title_of(source.id).value_or(source.title) : fmt::format("Screen {}", number);
        found.push_back({name.text(), std::move(title), are_windows,
                         picture_size > 0 ? picture_of(name, picture_size) : std::nullopt});
    }
}

/// Runs GLib's event loop on this thread, because the desktop's portal answers through it.
class GlibTurn {
public:
    GlibTurn() { g_main_context_push_thread_default(m_context); }
    ~GlibTurn() {
        g_main_context_pop_thread_default(m_context);
        g_main_context_unref(m_context);
    }
    GlibTurn(const GlibTurn&) = delete;
    GlibTurn& operator=(const GlibTurn&) = delete;

    void answer() {
        while (g_main_context_iteration(m_context, FALSE) != FALSE) {
        }
    }

private:
    GMainContext* const m_context = g_main_context_new();
};

/// Captures on a thread of its own. Starting it waits for the first result.
class ScreenFeed final : public VideoFeed {
public:
    ScreenFeed(LocalVideo::Track& track, const ScreenName& name, const ScreenQuality& quality)
        : m_track(track), m_quality(quality), m_thread([this, name](const std::stop_token& stop) {
              desktop_asks_itself() ? ask_desktop(stop) : share(name, stop);
          }) {}

    std::optional<std::string> failure() const override {
        return m_ended ? std::optional<std::string>("The window or screen shared is gone.") : std::nullopt;
    }
    bool adapt(const ScreenQuality& quality) override {
        m_quality = quality;
        return !m_ended;
    }

    /// Waits until it is capturing. On Wayland, that depends on the user's choice in the dialog.
    std::expected<bool, std::string> wait_for_start(const std::stop_token& stop) {
        std::unique_lock lock(m_lock);
        if (!m_changed.wait(lock, stop, [this] { return m_start.has_value(); }))
            return std::unexpected("screen capture stopped");
        return *m_start;
    }

private:
    using Start = std::expected<bool, std::string>;

    void share(const ScreenName& name, const std::stop_token& stop) {
        const auto capturer = make_capturer(name);
        if (!capturer)
            return end(std::unexpected("that screen or window is gone"));
        Frames frames([this](const DesktopFrame& frame) { show(frame); });
        capturer->Start(&frames);
        begin(true);
        while (!stop.stop_requested() && !frames.has_ended())
            capture_in_time(*capturer);
        m_ended = true;
    }

    void ask_desktop(const std::stop_token& stop) {
        GlibTurn desktop;
        std::optional<DesktopAnswer> answer;
        const auto capturer = make_asking_capturer([&](DesktopAnswer heard) { answer = heard; });
        Frames frames([this](const DesktopFrame& frame) { show(frame); });
        capturer->Start(&frames);
        while (!stop.stop_requested() && !frames.has_ended() &&
               answer.value_or(DesktopAnswer::Chosen) == DesktopAnswer::Chosen) {
            desktop.answer();
            capture_in_time(*capturer);
            if (answer == DesktopAnswer::Chosen && !frames.has_ended())
                begin(true);
        }
        end(answer == DesktopAnswer::GivenUp ? Start(false)
                                             : std::unexpected("screen capture isn't available"));
    }

    void capture_in_time(DesktopCapturer& capturer) {
        const auto interval = std::chrono::milliseconds(1000 / std::max(m_quality.load().rate, 1));
        const auto next = std::chrono::steady_clock::now() + interval;
        capturer.CaptureFrame();
        std::this_thread::sleep_until(next);
    }

    void show(const DesktopFrame& frame) {
        const int width = frame.size().width() & ~1, height = frame.size().height() & ~1;
        if (width < 2 || height < 2)
            return;
        const auto picture = webrtc::I420Buffer::Create(width, height);
        libyuv::ARGBToI420(frame.data(), frame.stride(), picture->MutableDataY(), picture->StrideY(),
                           picture->MutableDataU(), picture->StrideU(), picture->MutableDataV(),
                           picture->StrideV(), width, height);
        const auto size = sent_size({width, height}, m_quality);
        if (size == Size{width, height})
            return m_track.push(picture);
        const auto smaller = webrtc::I420Buffer::Create(size.width, size.height);
        smaller->ScaleFrom(*picture);
        m_track.push(smaller);
    }

    /// Only the first call has an effect.
    void begin(Start start) {
        const std::lock_guard lock(m_lock);
        if (m_start)
            return;
        m_start = std::move(start);
        m_changed.notify_all();
    }
    void end(Start start) {
        m_ended = true;
        begin(std::move(start));
    }

    LocalVideo::Track& m_track; ///< which owns this feed
    std::atomic<ScreenQuality> m_quality;
    std::atomic<bool> m_ended = false;
    std::mutex m_lock;
    std::condition_variable_any m_changed;
    std::optional<Start> m_start;
    const std::jthread m_thread; // declared last, so that it ends first
};

} // namespace

Picture shrunk(const Picture& picture, int longest_side) {
    const double factor = std::min(double(longest_side) / std::max(picture.width, picture.height), 1.0);
    const auto side = [&](int length) { return std::max(static_cast<int>(std::lround(length * factor)), 1); };
    Picture small{side(picture.width), side(picture.height), {}};
    small.pixels.resize(std::size_t{4} * small.width * small.height);
    libyuv::ARGBScale(picture.pixels.data(), 4 * picture.width, picture.width, picture.height,
                      small.pixels.data(), 4 * small.width, small.width, small.height, libyuv::kFilterBox);
    return small;
}

Size sent_size(Size screen, const ScreenQuality& quality) {
    constexpr int limit_for_texts = 2560;
    const int limit = quality.rate == 5 ? limit_for_texts : quality.size;
    const double factor = std::min(double(limit) / std::max(screen.width, screen.height), 1.0);
    const auto side = [&](int length) { return std::max(static_cast<int>(length * factor) & ~1, 2); };
    return {side(screen.width), side(screen.height)};
}

std::vector<ScreenInfo> screens(int picture_size) {
    std::vector<ScreenInfo> found;
    if (desktop_asks_itself())
        return {{.id = ScreenName{false, 0}.text(), .title = "Choose what to share…"}};
    add_sources(found, false, picture_size);
    add_sources(found, true, picture_size);
    return found;
}

std::optional<Picture> screen_picture(std::string_view id, int longest_side) {
    const auto name = ScreenName::read(id);
    return name && !desktop_asks_itself() ? picture_of(*name, longest_side) : std::nullopt;
}

std::expected<std::unique_ptr<VideoFeed>, std::string> share_screen(LocalVideo& video, const std::string& id,
                                                                    const ScreenQuality& quality,
                                                                    const std::stop_token& stop) {
    const auto name = ScreenName::read(id);
    if (!name)
        return std::unexpected("no such screen or window: " + id);
    auto feed = std::make_unique<ScreenFeed>(video.track(), *name, quality);
    const auto shares = feed->wait_for_start(stop);
    if (!shares)
        return std::unexpected(shares.error());
    return *shares ? std::move(feed) : nullptr;
}

std::optional<std::uint32_t> process_of_window(std::string_view id) {
    const auto name = ScreenName::read(id);
    return name && name->is_window && !desktop_asks_itself() ? owner_of(name->number) : std::nullopt;
}

} // namespace velmo::rtc
