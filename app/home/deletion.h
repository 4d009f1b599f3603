#pragma once
#include "app/model/app_model.h"
#include "app/model/errand.h"

namespace velmo {

/// Deletes a chat or a contact, and tells the dialog that asked for it how that went.
class Deletion : public Errand {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(AppModel* app MEMBER m_app REQUIRED)

public:
    using Errand::Errand;

    Q_INVOKABLE void deleteChat(const QString& chat);
    /// With the chats that the two share alone.
    Q_INVOKABLE void deleteContact(const QString& account);

private:
    AppModel* m_app = nullptr;
};

} // namespace velmo
