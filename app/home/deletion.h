#pragma once
#include "app/model/app_model.h"

namespace velmo {

/// Deletes a chat or a contact, and tells the dialog that asked for it how that went.
class Deletion : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(AppModel* app MEMBER m_app REQUIRED)
    Q_PROPERTY(bool busy READ busy NOTIFY changed)
    /// Why nothing was deleted, in one short line.
    Q_PROPERTY(QString failure READ failure NOTIFY changed)

public:
    using QObject::QObject;

    bool busy() const { return m_busy; }
    const QString& failure() const { return m_failure; }

    Q_INVOKABLE void deleteChat(const QString& chat);
    /// With the chats that the two share alone.
    Q_INVOKABLE void deleteContact(const QString& account);

Q_SIGNALS:
    void changed();
    void done();

private:
    void wait_for(Operation<> operation, const QString& failure);

    AppModel* m_app = nullptr;
    bool m_busy = false;
    QString m_failure;
};

} // namespace velmo
