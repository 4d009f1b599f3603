#pragma once
#include "app/model/app_model.h"
#include "app/model/errand.h"

#include <QImage>
#include <QUrl>

namespace velmo {

/// Makes a photo from a picture: the user moves and zooms it in a square frame, whose content becomes the
/// photo.
class PhotoCropper : public Errand {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the home has it")
    Q_PROPERTY(bool shown READ is_shown NOTIFY shownChanged)
    /// From 1, where the shorter side fills the frame, to 5.
    Q_PROPERTY(qreal zoom READ zoom WRITE set_zoom NOTIFY moved)
    /// Why there is no photo yet, on one line.
    Q_PROPERTY(QString problem READ problem NOTIFY changed)

public:
    static constexpr qreal frame = 300; ///< the length of its sides, in logical pixels

    explicit PhotoCropper(AppModel& app);

    bool is_shown() const { return !m_picture.isNull(); }
    const QImage& picture() const { return m_picture; }
    qreal zoom() const { return m_zoom; }
    void set_zoom(qreal zoom);
    QString problem() const {
        return m_is_too_large ? "Couldn't make a small enough photo of that." : failure();
    }
    /// The position of the picture relative to the frame.
    QRectF place() const;

    /// Opens a file and shows it once it has been read. The photo is for the given group, otherwise for the
    /// user.
    Q_INVOKABLE void openFile(const QUrl& file, const QString& group = {});
    /// Relative to its current position.
    Q_INVOKABLE void moveBy(qreal x, qreal y);
    Q_INVOKABLE void setPhoto();
    Q_INVOKABLE void close();
    Q_INVOKABLE void removePhoto(const QString& group = {});

Q_SIGNALS:
    void shownChanged();
    void moved();
    /// An error that occurred while this isn't visible, on one line.
    void refused(const QString& why);

private:
    void show(const QImage& picture, const QString& group);
    Operation<> set(const QString& group, std::optional<Bytes> photo);

    AppModel* m_app;
    QImage m_picture;
    QString m_group;
    qreal m_zoom = 1;
    QPointF m_offset; ///< the offset of the picture's centre from that of the frame
    bool m_is_too_large = false;
};

/// The given square of a picture as a JPEG of at most 24,000 bytes; empty if that isn't possible.
Bytes photo_of(const QImage& picture, QRect square);

} // namespace velmo
