#pragma once
#include "app/content/chat_file.h"
#include "app/files/file_pictures.h"
#include "app/files/moving_picture.h"

#include <QPointer>
#include <QQuickItem>
#include <QTimer>
#include <QVariant>

#include <memory>

namespace velmo {

/// A picture that fills the available space or is zoomed in, by wheel, keys or double click; it can then be
/// moved with the pointer. A click closes it.
class FullPicture : public QQuickItem {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(FilePictures* pictures MEMBER m_pictures REQUIRED)
    /// A ChatFile.
    Q_PROPERTY(QVariant file READ file WRITE set_file NOTIFY changed REQUIRED)
    /// From 1, which shows the whole picture, to 8.
    Q_PROPERTY(qreal zoom READ zoom WRITE set_zoom NOTIFY changed)
    /// The picture itself is visible, not just a preview.
    Q_PROPERTY(bool visibleYet READ is_visible_yet NOTIFY changed)
    Q_PROPERTY(bool loaded READ is_loaded NOTIFY changed)

public:
    explicit FullPicture(QQuickItem* parent = nullptr);

    QVariant file() const { return QVariant::fromValue(m_file); }
    void set_file(const QVariant& file);
    qreal zoom() const { return m_zoom; }
    void set_zoom(qreal zoom);
    bool is_visible_yet() const { return !m_image.isNull(); }
    bool is_loaded() const { return m_is_loaded; }
    /// The area where it is drawn.
    QRectF place() const;

    /// Handles a key; returns false if it has no function here.
    Q_INVOKABLE bool pressKey(int key, int modifiers);

Q_SIGNALS:
    void changed();
    void dismissed();

protected:
    QSGNode* updatePaintNode(QSGNode* old, UpdatePaintNodeData* data) override;
    void geometryChange(const QRectF& now, const QRectF& before) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;

private:
    void componentComplete() override;
    /// The scale at which the whole picture fits.
    qreal fit() const;
    void load();
    void on_loaded(const FilePicture& picture);
    void show(const QImage& image);

    FilePictures* m_pictures = nullptr;
    ChatFile m_file;
    QImage m_image;
    bool m_has_new_image = false;
    bool m_is_loaded = false;
    QSizeF m_full_size;
    QSize m_asked; ///< the size for which the picture was, or is being, read
    std::unique_ptr<MovingPicture> m_movement;

    qreal m_zoom = 1;
    QPointF m_moved;      ///< offset from the centre
    QPointF m_drag_start; ///< position of the pointer
    QPointF m_moved_then;
    QTimer m_click;        ///< runs while a click may still become a double click
    bool m_clicks = false; ///< a press that may become a click
};

} // namespace velmo
