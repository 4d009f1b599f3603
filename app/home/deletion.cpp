#include "app/home/deletion.h"

#include "app/model/window_thread.h"

namespace velmo {

void Deletion::deleteChat(const QString& chat) {
    wait_for(m_app->messenger().delete_chat(chat.toStdString()), "The chat couldn't be deleted.");
}

void Deletion::deleteContact(const QString& account) {
    wait_for(m_app->messenger().delete_contact(account.toStdString()), "The contact couldn't be deleted.");
}

void Deletion::wait_for(Operation<> operation, const QString& failure) {
    m_busy = true;
    m_failure.clear();
    Q_EMIT changed();
    when_done(std::move(operation), this, [this, failure](const Result<>& deleted) {
        m_busy = false;
        if (!deleted)
            m_failure = failure;
        Q_EMIT changed();
        if (deleted)
            Q_EMIT done();
    });
}

} // namespace velmo
