#pragma once
#include "app/model/app_model.h"

namespace velmo {

/// Actions of the settings page on the user's own account.
class OwnAccount : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(AppModel* app READ app WRITE set_app REQUIRED)
    /// The result of the last action, on one line; empty if there is none.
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

    /// Does nothing for a blank or unchanged name.
    Q_INVOKABLE void saveName(const QString& typed);
    /// The old link and all codes stop working.
    Q_INVOKABLE void makeNewLink();
    Q_INVOKABLE void copyId();
    /// Sets how much of a message its notification shows.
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
