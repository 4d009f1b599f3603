#include "app/home/deletion.h"

namespace velmo {

void Deletion::deleteChat(const QString& chat) {
    run(m_app->messenger().delete_chat(chat.toStdString()), "The chat couldn't be deleted.");
}

void Deletion::deleteContact(const QString& account) {
    run(m_app->messenger().delete_contact(account.toStdString()), "The contact couldn't be deleted.");
}

} // namespace velmo
