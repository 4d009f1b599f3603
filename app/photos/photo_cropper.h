#pragma once
#include "app/model/app_model.h"
#include "app/model/errand.h"

#include <QImage>
#include <QUrl>

namespace velmo {

/// Makes a photo of a picture: the user moves and zooms it in a square frame, and what is inside is taken.
class PhotoCropper : public Errand {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the home has it")
    Q_PROPERTY(bool shown READ is_shown NOTIFY shownChanged)
    /// From 1, where the shorter side fills the frame, to 5.
    Q_PROPERTY(qreal zoom READ zoom WRITE set_zoom NOTIFY moved)
    /// Why there is no photo yet, in one line.
    Q_PROPERTY(QString problem READ problem NOTIFY changed)

public:
    static constexpr qreal frame = 300; ///< its side, in logical pixels

    explicit PhotoCropper(AppModel& app);

    bool is_shown() const { return !m_picture.isNull(); }
    const QImage& picture() const { return m_picture; }
    qreal zoom() const { return m_zoom; }
    void set_zoom(qreal zoom);
    QString problem() const {
        return m_is_too_large ? "Couldn't make a small enough photo of that." : failure();
    }
    /// Where the picture lies in the frame.
    QRectF place() const;

    /// Opens the file, and shows it once it is read. For a group, or else for the user.
    Q_INVOKABLE void openFile(const QUrl& file, const QString& group = {});
    /// From where it is now.
    Q_INVOKABLE void moveBy(qreal x, qreal y);
    Q_INVOKABLE void setPhoto();
    Q_INVOKABLE void close();
    Q_INVOKABLE void removePhoto(const QString& group = {});

Q_SIGNALS:
    void shownChanged();
    void moved();
    /// What went wrong while it isn't shown, in one line.
    void refused(const QString& why);

private:
    void show(const QImage& picture, const QString& group);
    Operation<> set(const QString& group, std::optional<Bytes> photo);

    AppModel* m_app;
    QImage m_picture;
    QString m_group;
    qreal m_zoom = 1;
    QPointF m_offset; ///< of the picture's middle from the frame's
    bool m_is_too_large = false;
};

/// The part of a picture in a square as a JPEG of at most 24,000 bytes. Empty when there is none.
Bytes photo_of(const QImage& picture, QRect square);

} // namespace velmo
