#pragma once
#include "app/model/app_model.h"

namespace velmo {

/// What the settings page does with the user's own account.
class OwnAccount : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(AppModel* app READ app WRITE set_app REQUIRED)
    /// How the last thing ended, in one line; empty without one.
    Q_PROPERTY(QString notice READ notice NOTIFY noticeChanged)
    /// A NotifyPreview.
    Q_PROPERTY(int notifyPreview READ notify_preview NOTIFY notifyPreviewChanged)

public:
    using QObject::QObject;

    AppModel* app() const { return m_app; }
    void set_app(AppModel* app) {
        m_app = app;
        Q_EMIT notifyPreviewChanged();
    }
    const QString& notice() const { return m_notice; }
    int notify_preview() const;

    /// A blank name, and the one that the user has, change nothing.
    Q_INVOKABLE void saveName(const QString& typed);
    /// The old link and all codes stop working.
    Q_INVOKABLE void makeNewLink();
    Q_INVOKABLE void copyId();
    /// How much of a message its notification shows.
    Q_INVOKABLE void setNotifyPreview(int preview);

Q_SIGNALS:
    void noticeChanged();
    void notifyPreviewChanged();

private:
    void say(const QString& notice);

    AppModel* m_app = nullptr;
    QString m_notice;
};

} // namespace velmo
