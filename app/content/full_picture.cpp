/*
 * Draws one picture through the scene graph, first as a preview and then from the file at the
 * resolution needed. Zoom, offset and item size together determine place(), which the paint node
 * uses as its rectangle. load() runs again whenever the zoom or the size changes and skips
 * requests that an earlier one covers. Each new image, including each frame of a moving picture,
 * passes through show(), which marks the texture as outdated.
 */
#include "app/content/full_picture.h"

#include <QQuickWindow>
#include <QSGImageNode>

#include <algorithm>
#include <cmath>

namespace velmo {
namespace {

constexpr qreal largest_zoom = 8;
constexpr qreal key_step = 1.25;

/// Space around the picture for the buttons and the line at the bottom.
constexpr QSizeF margins(48, 140);
constexpr qreal below_middle = 20;

} // namespace

FullPicture::FullPicture(QQuickItem* parent) : QQuickItem(parent) {
    setFlag(ItemHasContents);
    setAcceptedMouseButtons(Qt::LeftButton);
    m_click.setSingleShot(true);
    m_click.setInterval(std::chrono::milliseconds(250));
    connect(&m_click, &QTimer::timeout, this, &FullPicture::dismissed);
}

// Without a known size, 4000 by 3000 is assumed. on_loaded() replaces the assumption with the real
// size.
void FullPicture::set_file(const QVariant& file) {
    m_file = file.value<ChatFile>();
    if (!m_file.message)
        return;
    // Until the size is known, assume a large picture of the same shape.
    m_full_size = 100 * QSizeF(m_file.picture_size().value_or(QSize(40, 30)));
    show(m_file.small_picture());
}

void FullPicture::componentComplete() {
    QQuickItem::componentComplete();
    load();
}

void FullPicture::geometryChange(const QRectF& now, const QRectF& before) {
    QQuickItem::geometryChange(now, before);
    load();
    update();
}

/// Loads only as many pixels as the window has, and more once the user zooms in.
void FullPicture::load() {
    constexpr QSize most(4096, 4096);
    if (!isComponentComplete() || !window() || size().isEmpty())
        return;
    const QSize room = (size() * window()->effectiveDevicePixelRatio()).toSize().boundedTo(most);
    const QSize wanted = m_zoom > 1 ? most : room;
    // The preview doesn't count, even if its size happens to match.
    const bool has_all = m_is_loaded && QSizeF(m_image.size()) == m_full_size;
    // m_asked starts out invalid, with negative sides, so the first request passes. After 3000 x
    // 2000, a smaller window asks for nothing, but zooming in asks for 4096 x 4096.
    if (has_all || (wanted.width() <= m_asked.width() && wanted.height() <= m_asked.height()))
        return;
    m_asked = wanted;
    m_pictures->show(this, m_file.view(), wanted, [this](const FilePicture& picture) { on_loaded(picture); });
}

void FullPicture::on_loaded(const FilePicture& picture) {
    // If reading fails, the preview stays and the picture doesn't count as loaded.
    if (picture.still.isNull())
        return;
    m_full_size = picture.size;
    m_is_loaded = true;
    show(picture.still);
    if (!picture.moving)
        return;
    m_movement = std::make_unique<MovingPicture>(picture.moving, picture.still.size());
    connect(m_movement.get(), &MovingPicture::moved, this, &FullPicture::show);
    const auto play_or_rest = [this] { m_movement->set_playing(window()->isActive()); };
    // With the movement as context, this connection ends when a later load replaces it.
    connect(window(), &QWindow::activeChanged, m_movement.get(), play_or_rest);
    play_or_rest();
}

void FullPicture::show(const QImage& image) {
    m_image = image;
    m_has_new_image = true;
    update();
    Q_EMIT changed();
}

// Never above 1, so small pictures aren't enlarged. An item of 1048 x 940 leaves 1000 x 800; a
// picture of 4000 x 2000 then gets min(0.25, 0.4, 1) = 0.25.
qreal FullPicture::fit() const {
    const QSizeF room = size() - margins;
    return std::min({room.width() / m_full_size.width(), room.height() / m_full_size.height(), 1.0});
}

QRectF FullPicture::place() const {
    // fit() is negative if the item is smaller than the margins; the picture then has no area.
    QRectF place({}, m_full_size * std::max(fit(), 0.0) * m_zoom);
    place.moveCenter(QPointF(width() / 2, height() / 2 + below_middle) + m_moved);
    return place;
}

QSGNode* FullPicture::updatePaintNode(QSGNode* old, UpdatePaintNodeData*) {
    auto* node = static_cast<QSGImageNode*>(old);
    if (m_image.isNull()) {
        delete node;
        return nullptr;
    }
    if (!node) {
        node = window()->createImageNode();
        // The node deletes its previous texture when it gets the next one, so frames don't pile
        // up.
        node->setOwnsTexture(true);
        node->setFiltering(QSGTexture::Linear);
        // A new node has no texture yet, even if the image was uploaded for an earlier node.
        m_has_new_image = true;
    }
    if (std::exchange(m_has_new_image, false))
        node->setTexture(window()->createTextureFromImage(m_image));
    node->setRect(place());
    return node;
}

void FullPicture::set_zoom(qreal zoom) {
    // Clamping yields exactly 1 for anything lower, which the comparisons with 1 rely on.
    m_zoom = std::clamp(zoom, 1.0, largest_zoom);
    // The whole picture is visible again and belongs in the centre.
    if (m_zoom == 1)
        m_moved = {};
    setCursor(m_zoom > 1 ? Qt::OpenHandCursor : Qt::ArrowCursor);
    load();
    update();
    Q_EMIT changed();
}

bool FullPicture::pressKey(int key, int modifiers) {
    switch (key) {
    case Qt::Key_Plus:
    case Qt::Key_Equal:
        set_zoom(m_zoom * key_step);
        return true;
    case Qt::Key_Minus:
        set_zoom(m_zoom / key_step);
        return true;
    case Qt::Key_0:
        // Ctrl+0 shows the picture at its actual size.
        set_zoom(modifiers & Qt::ControlModifier ? 1 / fit() : 1);
        return true;
    case Qt::Key_9:
        set_zoom(1);
        return true;
    default:
        return false;
    }
}

void FullPicture::mousePressEvent(QMouseEvent* event) {
    m_drag_start = event->position();
    m_moved_then = m_moved;
    m_clicks = true;
}

/// Two fingers that enlarge the picture take the press away, so it isn't released here.
void FullPicture::mouseReleaseEvent(QMouseEvent*) {
    // Closing waits 250 ms, so that a double click can still stop it.
    if (std::exchange(m_clicks, false) && m_zoom == 1)
        m_click.start();
}

void FullPicture::mouseMoveEvent(QMouseEvent* event) {
    if (m_zoom == 1)
        return;
    // Computed from the state at the press instead of adding up steps: an offset of 10 and a
    // pointer that went from 100 to 130 give 40.
    m_moved = m_moved_then + event->position() - m_drag_start;
    update();
}

void FullPicture::mouseDoubleClickEvent(QMouseEvent*) {
    m_click.stop();
    // The release that ends the double click would otherwise count as a click and close a picture
    // that was just zoomed out.
    m_clicks = false;
    set_zoom(m_zoom > 1 ? 1 : 2);
}

void FullPicture::wheelEvent(QWheelEvent* event) {
    // A notch of the wheel counts as three lines of 16 pixels.
    const QPointF way =
        event->pixelDelta().isNull() ? QPointF(event->angleDelta()) * 48 / 120 : event->pixelDelta();
    if (m_zoom > 1 && !(event->modifiers() & Qt::ControlModifier)) {
        m_moved += way;
        update();
    } else {
        // One notch is 48 pixels, so it zooms by 1.192 upwards and 0.808 downwards.
        set_zoom(m_zoom * (1 + 0.004 * way.y()));
    }
}

} // namespace velmo
