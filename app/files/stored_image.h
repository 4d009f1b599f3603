#pragma once
#include "app/files/moving_picture.h"
#include "app/files/stored_pictures.h"
#include "app/ui/picture.h"

#include <memory>

namespace velmo {

/// A picture from the account's store. It is read when the item becomes visible; animated pictures play only
/// while visible.
class StoredImage : public Picture {
    Q_OBJECT
    QML_ANONYMOUS
    /// The stored picture itself is shown, not a placeholder.
    Q_PROPERTY(bool loaded MEMBER m_is_read NOTIFY changed)

public:
    ~StoredImage() override;

protected:
    explicit StoredImage(QQuickItem* parent = nullptr);

    /// Switches to another picture and shows this one until it has been read.
    void replace(const QImage& meanwhile);
    /// Requests the picture if it is visible and hasn't been requested.
    void load();
    /// Cancels the request.
    void forget();

    /// Returns null while there is nothing to read.
    virtual StoredPictures* source() const = 0;
    /// The full size; empty if unknown.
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

    QSize m_asked;                    ///< empty: nothing has been requested
    QPointer<StoredPictures> m_where; ///< where it was requested
    bool m_is_read = false;
    std::unique_ptr<MovingPicture> m_movement;
    QMetaObject::Connection m_activity;
};

} // namespace velmo
