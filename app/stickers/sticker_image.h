#pragma once
#include "app/files/stored_image.h"
#include "app/stickers/sticker_pictures.h"

namespace velmo {

/// A sticker or a saved GIF of the user's.
class StickerImage : public StoredImage {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(StickerPictures* pictures MEMBER m_pictures REQUIRED)
    /// A StickerTile; nothing is shown without one.
    Q_PROPERTY(QVariant tile READ tile WRITE set_tile NOTIFY tileChanged REQUIRED)
    /// Else it shows the first frame of what moves.
    Q_PROPERTY(bool moving READ is_moving WRITE set_moving NOTIFY tileChanged)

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

    StickerPictures* m_pictures = nullptr;
    StickerTile m_tile;
    bool m_is_moving = false;
};

} // namespace velmo
