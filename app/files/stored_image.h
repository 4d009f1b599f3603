#pragma once
#include "app/files/moving_picture.h"
#include "app/files/stored_pictures.h"
#include "app/ui/picture.h"

#include <memory>

namespace velmo {

/// A picture out of the account's store. It is read as soon as somebody can see the item; one that moves does
/// so while they can.
class StoredImage : public Picture {
    Q_OBJECT
    QML_ANONYMOUS
    /// The stored picture is shown, and nothing in its place.
    Q_PROPERTY(bool loaded MEMBER m_is_read NOTIFY changed)

public:
    ~StoredImage() override;

protected:
    explicit StoredImage(QQuickItem* parent = nullptr);

    /// Shows another picture; until it is read, this one.
    void replace(const QImage& meanwhile);
    /// Asks for the picture, if it can be seen and isn't on its way.
    void load();
    /// Gives up waiting for it.
    void forget();

    /// Null as long as there is nothing to read.
    virtual StoredPictures* source() const = 0;
    /// In full; empty when it isn't known.
    virtual QSize full_size() const = 0;
    virtual void ask(QSize wanted, StoredPictures::Take take) = 0;

    bool is_read() const { return m_is_read; }

    void componentComplete() override;
    void geometryChange(const QRectF& now, const QRectF& before) override;
    void itemChange(ItemChange change, const ItemChangeData& data) override;

private:
    QSize wanted_size() const;
    void show(const FilePicture& picture);
    void play_or_rest();

    QSize m_asked;                    ///< empty: nothing is asked for
    QPointer<StoredPictures> m_where; ///< it was asked
    bool m_is_read = false;
    std::unique_ptr<MovingPicture> m_movement;
    QMetaObject::Connection m_activity;
};

} // namespace velmo
