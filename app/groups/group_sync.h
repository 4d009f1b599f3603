#pragma once
#include "app/groups/group.h"

#include <QTimer>

namespace velmo {

/// The progress of fetching what was said in a group while the user was away.
class GroupSync : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(Group* group READ group WRITE follow NOTIFY changed REQUIRED)
    /// For the chat; empty if there is nothing to say.
    Q_PROPERTY(QString line READ line NOTIFY changed)
    Q_PROPERTY(QString symbol READ symbol NOTIFY changed)
    /// For the group's page; never empty.
    Q_PROPERTY(QString status READ status NOTIFY changed)
    /// Somebody is online who can be asked, and nobody is being asked yet.
    Q_PROPERTY(bool canCatchUp READ can_catch_up NOTIFY changed)

public:
    explicit GroupSync(QObject* parent = nullptr);

    Group* group() const { return m_group; }
    void follow(Group* group);

    QString line() const;
    QString symbol() const;
    QString status() const;
    bool can_catch_up() const;

    Q_INVOKABLE void catchUp();

Q_SIGNALS:
    void changed();

private:
    const events::SyncProgressChanged* progress() const;
    void follow_app();
    void on_sync_changed(const QString& group);
    QString name_of_peer() const;

    Group* m_group = nullptr;
    QTimer m_done; ///< runs while the chat says that the user has caught up
};

} // namespace velmo
