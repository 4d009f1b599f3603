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

/// A picture as large as there is room for it, or larger: it zooms by wheel, keys and double click, and is
/// moved by the pointer then. A click on it, or beside it, ends the look at it.
class FullPicture : public QQuickItem {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(FilePictures* pictures MEMBER m_pictures REQUIRED)
    /// A ChatFile.
    Q_PROPERTY(QVariant file READ file WRITE set_file NOTIFY changed REQUIRED)
    /// From 1, where all of it can be seen, to 8.
    Q_PROPERTY(qreal zoom READ zoom WRITE set_zoom NOTIFY changed)
    /// There is something to see already, and it is the picture itself.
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
    /// Where it is drawn.
    QRectF place() const;

    /// A key of the view that it is in. False when it means nothing here.
    Q_INVOKABLE bool pressKey(int key, int modifiers);

Q_SIGNALS:
    void changed();
    void dismissed();

protected:
    QSGNode* updatePaintNode(QSGNode* old, UpdatePaintNodeData* data) override;
    void geometryChange(const QRectF& now, const QRectF& before) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;

private:
    void componentComplete() override;
    /// How much smaller it is drawn to be seen as a whole.
    qreal fit() const;
    void load();
    void take(const FilePicture& picture);
    void show(const QImage& image);

    FilePictures* m_pictures = nullptr;
    ChatFile m_file;
    QImage m_image;
    bool m_has_new_image = false;
    bool m_is_loaded = false;
    QSizeF m_full_size;
    QSize m_asked; ///< for which the picture was read, or is being read
    std::unique_ptr<MovingPicture> m_movement;

    qreal m_zoom = 1;
    QPointF m_moved;      ///< from the middle
    QPointF m_drag_start; ///< of the pointer
    QPointF m_moved_then;
    QTimer m_click; ///< runs while it may still become a double click
};

} // namespace velmo
