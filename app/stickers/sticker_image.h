#pragma once
#include "app/files/stored_image.h"
#include "app/stickers/sticker_pictures.h"

#include <QColor>

namespace velmo {

/// Shows one of the user's stickers or saved GIFs. A tile also has a rounded background, drawn in the same
/// pass because a grid moves many tiles at once.
class StickerImage : public StoredImage {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(StickerPictures* pictures MEMBER m_pictures REQUIRED)
    /// The StickerTile to show, or undefined for none.
    Q_PROPERTY(QVariant tile READ tile WRITE set_tile NOTIFY tileChanged REQUIRED)
    /// Whether animations play. Otherwise only their first frame is shown.
    Q_PROPERTY(bool moving READ is_moving WRITE set_moving NOTIFY tileChanged)
    Q_PROPERTY(QColor face MEMBER m_face NOTIFY changed)
    /// The distance from the edge of the background to the picture.
    Q_PROPERTY(qreal gap MEMBER m_gap NOTIFY changed)

public:
    explicit StickerImage(QQuickItem* parent = nullptr) : StoredImage(parent) {}

    QVariant tile() const { return QVariant::fromValue(m_tile); }
    void set_tile(const QVariant& tile);
    bool is_moving() const { return m_is_moving; }
    void set_moving(bool moving);

Q_SIGNALS:
    void tileChanged();

private:
    StoredPictures* source() const override { return m_tile.sha.isEmpty() ? nullptr : m_pictures; }
    QSize full_size() const override { return m_tile.size; }
    void ask(QSize wanted, StoredPictures::Take take) override;
    QImage picture(QSize pixels, qreal pixel_ratio) const override;

    StickerPictures* m_pictures = nullptr;
    StickerTile m_tile;
    bool m_is_moving = false;
    QColor m_face = Qt::transparent;
    qreal m_gap = 0;
};

} // namespace velmo
