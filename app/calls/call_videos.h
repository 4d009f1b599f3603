#pragma once
#include "app/calls/video_view.h"

#include <QThreadPool>
#include <QTimer>

#include <functional>
#include <vector>

namespace velmo {

/// Delivers the pictures of a call to the items that show them, about 30 times a second. Converting frames
/// takes time and happens on a separate thread. If no item shows any video, nothing runs.
class CallVideos : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the call has it")

public:
    /// Returns null while no video is arriving.
    using Find = std::function<std::shared_ptr<CallVideo>(const std::string& peer, VideoKind kind)>;
    explicit CallVideos(Find find);
    ~CallVideos() override;

    void add(VideoView& view);
    void remove(VideoView& view);
    const std::vector<VideoView*>& views() const { return m_views; }

private:
    struct Wish;
    void ask();
    void show(std::vector<Wish> wishes);

    Find m_find;
    std::vector<VideoView*> m_views;
    QTimer m_beat;
    bool m_asking = false;
    QThreadPool m_thread;
};

} // namespace velmo
