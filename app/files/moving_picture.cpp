#include "app/files/moving_picture.h"

#include "app/model/window_thread.h"

#include <utility>

namespace velmo {

MovingPicture::MovingPicture(std::shared_ptr<const Bytes> picture, QSize most)
    : m_animation(std::make_shared<pictures::Animation>(std::move(picture), most)) {
    m_turn.setSingleShot(true);
    m_turn.setTimerType(Qt::PreciseTimer);
    connect(&m_turn, &QTimer::timeout, this, &MovingPicture::show_next);
}

void MovingPicture::set_playing(bool playing) {
    if (std::exchange(m_playing, playing) == playing)
        return;
    if (playing)
        show_next();
    else
        m_turn.stop();
}

void MovingPicture::read_next() {
    if (std::exchange(m_reading, true))
        return;
    in_background(
        this, [animation = m_animation] { return animation->next(); },
        [this](Frame frame) { set_next(std::move(frame)); });
}

void MovingPicture::set_next(Frame frame) {
    m_reading = false;
    if (frame.picture.isNull())
        return;
    m_next = std::move(frame);
    if (m_playing && !m_turn.isActive())
        show_next();
}

/// Shows the next frame, or waits until it has been read.
void MovingPicture::show_next() {
    if (const auto frame = std::exchange(m_next, {})) {
        m_turn.start(frame->time);
        Q_EMIT moved(frame->picture);
    }
    read_next();
}

} // namespace velmo
