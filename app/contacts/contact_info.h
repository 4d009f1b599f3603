#pragma once
#include "app/contacts/people_actions.h"

#include <QQmlParserStatus>

namespace velmo {

/// The open chat and the person in it, for their page.
class ContactInfo : public QObject, public QQmlParserStatus {
    Q_OBJECT
    QML_ELEMENT
    Q_INTERFACES(QQmlParserStatus)
    Q_PROPERTY(Home* home MEMBER m_home REQUIRED)
    Q_PROPERTY(QString chat READ chat NOTIFY changed)
    /// As shown in the chat list.
    Q_PROPERTY(QString title READ title NOTIFY changed)
    Q_PROPERTY(bool muted READ muted NOTIFY changed)
    Q_PROPERTY(bool secret READ secret NOTIFY changed)
    /// Seconds until messages disappear; 0: never.
    Q_PROPERTY(int timer READ timer NOTIFY changed)

    /// The other person; empty if unknown.
    Q_PROPERTY(QString account READ account NOTIFY changed)
    /// Their own name; may be empty.
    Q_PROPERTY(QString theirName READ their_name NOTIFY changed)
    Q_PROPERTY(int presence READ presence NOTIFY changed)
    Q_PROPERTY(QString presenceLine READ presence_line NOTIFY changed)
    Q_PROPERTY(bool blocked READ blocked NOTIFY changed)
    /// Whether their files are saved, and in which folder.
    Q_PROPERTY(bool savesFiles READ saves_files NOTIFY changed)
    Q_PROPERTY(QString filesFolder READ files_folder NOTIFY changed)
    /// Empty until requested, and for people who aren't contacts.
    Q_PROPERTY(QString safetyNumber READ safety_number NOTIFY changed)

public:
    using QObject::QObject;

    const QString& chat() const { return m_chat; }
    QString title() const { return m_title; }
    bool muted() const { return m_muted; }
    bool secret() const { return m_secret; }
    int timer() const { return m_timer; }
    const QString& account() const { return m_account; }
    QString their_name() const;
    int presence() const;
    QString presence_line() const { return m_home->app()->presenceLine(m_account); }
    bool blocked() const { return m_person && m_person->state == ContactState::Blocked; }
    bool saves_files() const;
    QString files_folder() const;
    const QString& safety_number() const { return m_safety_number; }

    /// The name that the user gave them; empty if there is none.
    Q_INVOKABLE QString alias() const;
    /// Whether this would change their name.
    Q_INVOKABLE bool isNewAlias(const QString& typed) const { return typed.trimmed() != alias(); }
    Q_INVOKABLE void showSafetyNumber();
    /// Applies to everything that both sides write from now on.
    Q_INVOKABLE void setTimer(int seconds);

Q_SIGNALS:
    void changed();

private:
    void classBegin() override {}
    void componentComplete() override;
    void read();

    Home* m_home = nullptr;
    QString m_chat;
    QString m_account;
    QString m_title;
    bool m_muted = false;
    bool m_secret = false;
    int m_timer = 0;
    std::optional<Person> m_person;
    QString m_safety_number;
};

} // namespace velmo
