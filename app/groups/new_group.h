#pragma once
#include "app/contacts/picks.h"
#include "app/home/home.h"
#include "app/model/errand.h"

namespace velmo {

/// A group that the user is about to create.
class NewGroup : public Errand {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(Home* home MEMBER m_home REQUIRED)
    Q_PROPERTY(QString title MEMBER m_title NOTIFY edited)
    /// The members apart from the user.
    Q_PROPERTY(Picks* members READ members CONSTANT)
    /// Whether people who are added later can see earlier messages.
    Q_PROPERTY(bool history MEMBER m_history NOTIFY edited)
    Q_PROPERTY(bool canCreate READ can_create NOTIFY edited)

public:
    explicit NewGroup(QObject* parent = nullptr);

    Picks* members() { return &m_members; }
    bool can_create() const;
    /// Creates the group and opens its chat, unless the user has left the page.
    Q_INVOKABLE void create();

Q_SIGNALS:
    void edited();

private:
    Home* m_home = nullptr;
    QString m_title;
    Picks m_members;
    bool m_history = true;
};

} // namespace velmo
