#pragma once
#include "app/groups/group.h"
#include "app/model/errand.h"

namespace velmo {

/// Changes that the user makes to a group, with their errors.
class GroupChange : public Errand {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(Group* group MEMBER m_group REQUIRED)

public:
    using Errand::Errand;

    /// Does nothing if the name is unchanged or blank, or the user isn't allowed to change it.
    Q_INVOKABLE void rename(const QString& typed);
    Q_INVOKABLE void add(const QStringList& accounts);
    Q_INVOKABLE void remove(const QString& account);
    Q_INVOKABLE void setAdmin(const QString& account, bool admin);
    Q_INVOKABLE void setHistory(bool history);
    Q_INVOKABLE void setTimer(int seconds);
    Q_INVOKABLE void leave();

private:
    void start(Operation<> operation);
    std::string id() const { return m_group->chat().toStdString(); }
    Messenger& messenger() const { return m_group->app()->messenger(); }

    Group* m_group = nullptr;
};

} // namespace velmo
