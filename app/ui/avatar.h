#pragma once
#include "app/ui/drawing.h"

namespace velmo {

/// Provides the photos for avatars.
class PhotoSource : public QObject {
    Q_OBJECT

public:
    /// Null if there is no photo, or while it is still being read; photoChanged() is emitted when it is
    /// ready.
    virtual QImage photo_of(const QString& identity) = 0;

    /// The source for the account that the window shows, or null if there is no account.
    static PhotoSource* current();
    void make_current();

Q_SIGNALS:
    /// An empty identity stands for everybody.
    void photoChanged(const QString& identity);
};

/// A round picture of a person or group: their photo, or their initials on a colour derived from their id.
class Avatar : public Drawing {
    Q_OBJECT
    QML_ELEMENT
    /// The id of the account or conversation. The colour depends only on this.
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
/// The hue for an id, in degrees on the colour wheel. It is the same on every machine and at every start.
int hue_of(const QString& identity);
/// The colour in which a person's name is written.
QColor colour_of(const QString& identity);

} // namespace velmo
