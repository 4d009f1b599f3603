#include "app/contacts/contact_info.h"

#include "app/locale/texts.h"
#include "app/model/window_thread.h"
#include "messenger/contacts.h"
#include "messenger/files.h"

namespace velmo {

void ContactInfo::componentComplete() {
    const AppModel* app = m_home->app();
    m_chat = m_home->chat();
    if (const ChatEntry* entry = app->chat(m_chat.toStdString()))
        m_account = QString::fromStdString(entry->peer.value_or(""));
    read();
    for (const auto signal : {&AppModel::chatsChanged, &AppModel::refreshed, &AppModel::minutePassed})
        connect(app, signal, this, &ContactInfo::read);
    for (const auto signal : {&AppModel::contactsChanged, &AppModel::presenceChanged}) {
        connect(app, signal, this, [this](const QString& account) {
            if (account == m_account)
                read();
        });
    }
}

void ContactInfo::read() {
    if (const ChatEntry* entry = m_home->app()->chat(m_chat.toStdString())) {
        m_title = one_line(entry->title);
        m_muted = entry->muted;
        m_secret = entry->kind == ChatKind::Secret;
        m_timer = static_cast<int>(entry->timer);
    }
    m_person = views::person(m_home->app()->messenger(), m_account.toStdString());
    Q_EMIT changed();
}

QString ContactInfo::their_name() const { return m_person ? one_line(m_person->name) : QString(); }

int ContactInfo::presence() const { return m_home->app()->presence_of(m_account.toStdString()); }

bool ContactInfo::saves_files() const {
    const auto chosen = m_person ? m_person->save_files : std::nullopt;
    return chosen ? *chosen : m_home && views::saves_files(m_home->app()->messenger());
}

QString ContactInfo::files_folder() const {
    return m_home ? QString::fromStdString(views::account_folder(m_home->app()->messenger()).native())
                  : QString();
}

QString ContactInfo::alias() const {
    return m_person ? QString::fromStdString(m_person->alias.value_or("")) : QString();
}

void ContactInfo::setTimer(int seconds) {
    when_done(operations::set_timer(m_home->app()->messenger(), m_chat.toStdString(), seconds), m_home,
              [home = m_home](const Result<>& set) {
                  if (!set)
                      home->showNotice("Couldn't change that.");
              });
}

void ContactInfo::showSafetyNumber() {
    m_safety_number = QString::fromStdString(
        views::safety_number(m_home->app()->messenger(), m_account.toStdString()).value_or(""));
    Q_EMIT changed();
}

} // namespace velmo
