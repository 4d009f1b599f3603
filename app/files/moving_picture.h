#pragma once
#include "platform/desktop/pictures.h"

#include <QElapsedTimer>
#include <QObject>
#include <QTimer>

#include <optional>

namespace velmo {

/// Plays an animated picture while somebody can see it. The next frame is decoded on another thread while the
/// current one is shown.
class MovingPicture : public QObject {
    Q_OBJECT

public:
    /// Frames are scaled down if they exceed this size in pixels.
    MovingPicture(std::shared_ptr<const Bytes> picture, QSize most);

    void set_playing(bool playing);

Q_SIGNALS:
    void moved(const QImage& frame);

private:
    using Frame = pictures::Animation::Frame;

    void read_next();
    void set_next(Frame frame);
    void show_next();

    std::shared_ptr<pictures::Animation> m_animation; ///< used by one thread at a time
    std::optional<Frame> m_next;
    bool m_reading = false;
    bool m_playing = false;
    QTimer m_turn; ///< runs for the duration of a frame
};

} // namespace velmo
