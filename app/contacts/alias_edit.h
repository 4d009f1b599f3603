#pragma once
#include "app/contacts/people_actions.h"

namespace velmo {

/// Editing the name that the user gives somebody. Each page has one: starting to edit another name cancels
/// the first.
class AliasEdit : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(PeopleActions* actions MEMBER m_actions REQUIRED)
    /// The person being renamed; empty if there is none.
    Q_PROPERTY(QString account READ account NOTIFY accountChanged)
    Q_PROPERTY(QString text MEMBER m_text NOTIFY textChanged)
    /// Their own name.
    Q_PROPERTY(QString placeholder READ placeholder NOTIFY accountChanged)
    Q_PROPERTY(QString hint READ hint NOTIFY accountChanged)

public:
    using QObject::QObject;

    const QString& account() const { return m_account; }
    QString placeholder() const { return m_name.isEmpty() ? "Name" : m_name; }
    QString hint() const;

    Q_INVOKABLE void begin(const QString& account);
    Q_INVOKABLE void finish(bool save);

Q_SIGNALS:
    void accountChanged();
    void textChanged();

private:
    PeopleActions* m_actions = nullptr;
    QString m_account;
    QString m_name;
    QString m_text;
};

} // namespace velmo
