#include "app/calls/call_videos.h"

#include "app/model/window_thread.h"

#include <algorithm>

namespace velmo {
namespace {

constexpr std::chrono::milliseconds between_pictures{33};
/// Used while no video is visible.
constexpr std::chrono::milliseconds between_looks{250};

} // namespace

/// What a view needs, and later the frame that it gets.
struct CallVideos::Wish {
    QPointer<VideoView> view;
    QString peer;
    std::shared_ptr<CallVideo> video;
    std::uint64_t known;
    CallVideo::Room room;
    std::optional<CallVideo::Frame> frame{};
};

CallVideos::CallVideos(Find find) : m_find(std::move(find)) {
    m_thread.setMaxThreadCount(1);
    m_beat.setTimerType(Qt::PreciseTimer);
    connect(&m_beat, &QTimer::timeout, this, &CallVideos::ask);
}

CallVideos::~CallVideos() = default;

void CallVideos::add(VideoView& view) {
    m_views.push_back(&view);
    m_beat.start(between_pictures);
}

void CallVideos::remove(VideoView& view) {
    std::erase(m_views, &view);
    if (m_views.empty())
        m_beat.stop();
}

/// Requests the frames of all videos together and shows them together, so that the window is drawn only once.
void CallVideos::ask() {
    if (m_asking)
        return;
    std::vector<Wish> wishes;
    bool on_show = false;
    for (VideoView* view : m_views) {
        auto video = m_find(view->peer().toStdString(), view->kind());
        if (!video)
            view->clear();
        if (!video || !view->is_on_show())
            continue;
        on_show = true;
        wishes.push_back({.view = view,
                          .peer = view->peer(),
                          .video = std::move(video),
                          .known = view->frame().number,
                          .room = view->room()});
    }
    const auto pause = on_show ? between_pictures : between_looks;
    if (m_beat.intervalAsDuration() != pause)
        m_beat.setInterval(pause);
    if (wishes.empty())
        return;
    m_asking = true;
    m_thread.start([self = QPointer(this), wishes = std::move(wishes)]() mutable {
        for (Wish& wish : wishes)
            wish.frame = wish.video->newer_than(wish.known, wish.room);
        on_window_thread([self, wishes = std::move(wishes)]() mutable {
            if (self)
                self->show(std::move(wishes));
        });
    });
}

void CallVideos::show(std::vector<Wish> wishes) {
    m_asking = false;
    for (Wish& wish : wishes) {
        if (wish.frame && wish.view && wish.view->peer() == wish.peer)
            wish.view->show(std::move(*wish.frame));
    }
}

} // namespace velmo
