#pragma once
#include "app/ui/drawing.h"

namespace velmo {

/// Where avatars get their photos.
class PhotoSource : public QObject {
    Q_OBJECT

public:
    /// Null without one, and while it is being read: photoChanged() tells.
    virtual QImage photo_of(const QString& identity) = 0;

    /// The one of the account that the window shows; null without one.
    static PhotoSource* current();
    void make_current();

Q_SIGNALS:
    /// Of everybody, when the identity is empty.
    void photoChanged(const QString& identity);
};

/// A person or a group as a circle: their photo, or their initials on a colour that belongs to their id.
class Avatar : public Drawing {
    Q_OBJECT
    QML_ELEMENT
    /// The account or conversation, which alone decides the colour.
    Q_PROPERTY(QString identity MEMBER m_identity NOTIFY changed)
    Q_PROPERTY(QString name MEMBER m_name NOTIFY changed)
    Q_PROPERTY(bool hasPhoto READ has_photo NOTIFY changed)

public:
    explicit Avatar(QQuickItem* parent = nullptr) : Drawing(40, parent) {}

    bool has_photo() const { return !m_photo.isNull(); }

protected:
    void componentComplete() override;
    QImage picture(QSize pixels, qreal pixel_ratio) const override;

private:
    void find_photo();

    QString m_identity;
    QString m_photo_owner;
    QString m_name;
    QImage m_photo;
};

/// The first two letters or digits of a name in upper case, or "?".
QString initials(const QString& name);
/// The colour of an id on the colour wheel, in degrees: the same everywhere and at every start.
int hue_of(const QString& identity);
/// In which their name is written.
QColor colour_of(const QString& identity);

} // namespace velmo
