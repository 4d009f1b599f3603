/*
 * Starts the messenger's operation for deleting a chat or a contact, and passes it to run with the
 * text for a failure.
 */
#include "app/home/deletion.h"

#include "messenger/chats.h"
#include "messenger/contacts.h"

namespace velmo {

void Deletion::deleteChat(const QString& chat) {
    run(operations::delete_chat(m_app->messenger(), chat.toStdString()), "The chat couldn't be deleted.");
}

void Deletion::deleteContact(const QString& account) {
    run(operations::delete_contact(m_app->messenger(), account.toStdString()),
        "The contact couldn't be deleted.");
}

} // namespace velmo
