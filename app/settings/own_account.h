#pragma once
#include "app/model/app_model.h"

namespace velmo {

/// What the settings page does with the user's own account.
class OwnAccount : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(AppModel* app MEMBER m_app REQUIRED)
    /// How the last thing ended, in one line; empty without one.
    Q_PROPERTY(QString notice READ notice NOTIFY noticeChanged)

public:
    using QObject::QObject;

    const QString& notice() const { return m_notice; }

    /// A blank name, and the one that the user has, change nothing.
    Q_INVOKABLE void saveName(const QString& typed);
    /// The old link and all codes stop working.
    Q_INVOKABLE void makeNewLink();

Q_SIGNALS:
    void noticeChanged();

private:
    void say(const QString& notice);

    AppModel* m_app = nullptr;
    QString m_notice;
};

} // namespace velmo
