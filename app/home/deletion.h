#pragma once
#include "app/model/app_model.h"
#include "app/model/errand.h"

namespace velmo {

/// Deletes a chat or a contact, and reports the result to the dialog.
class Deletion : public Errand {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(AppModel* app MEMBER m_app REQUIRED)

public:
    using Errand::Errand;

    Q_INVOKABLE void deleteChat(const QString& chat);
    /// Includes the chats that only the two of them share.
    Q_INVOKABLE void deleteContact(const QString& account);

private:
    AppModel* m_app = nullptr;
};

} // namespace velmo
