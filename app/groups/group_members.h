#pragma once
#include "app/groups/group.h"
#include "app/model/row_list.h"

namespace velmo {

/// A member of a group, and what the user may do with them there.
struct GroupMemberRow {
    Q_GADGET
    Q_PROPERTY(QString account MEMBER account)
    Q_PROPERTY(QString name MEMBER name)
    Q_PROPERTY(QString shownName MEMBER shown_name)
    Q_PROPERTY(QString line MEMBER line)
    Q_PROPERTY(QString role MEMBER role)
    Q_PROPERTY(bool isOwner MEMBER is_owner)
    Q_PROPERTY(bool isAdmin MEMBER is_admin)
    Q_PROPERTY(int presence MEMBER presence)
    Q_PROPERTY(bool canChangeRole MEMBER can_change_role)
    Q_PROPERTY(bool canRemove MEMBER can_remove)

public:
    QString account;
    QString name;
    QString shown_name; ///< their name, with a note if it is the user
    QString line;       ///< their status, if they have written one
    QString role;       ///< shown on the badge; empty for plain members
    bool is_owner = false;
    bool is_admin = false;
    int presence = PresenceDot::None;
    bool can_change_role = false;
    bool can_remove = false;

    const QString& key() const { return account; }
    bool operator==(const GroupMemberRow&) const = default;
};

/// The members of a group for its page; the user comes first.
class GroupMembers : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(Group* group READ group WRITE follow NOTIFY followed REQUIRED)
    /// Rows of GroupMemberRow.
    Q_PROPERTY(QAbstractItemModel* rows READ rows CONSTANT)

public:
    using QObject::QObject;

    Group* group() const { return m_group; }
    void follow(Group* group);
    QAbstractItemModel* rows() { return &m_rows; }

Q_SIGNALS:
    void followed();

private:
    void follow_statuses();
    void show();
    GroupMemberRow row_of(const GroupMember& member) const;

    Group* m_group = nullptr;
    RowList<GroupMemberRow> m_rows;
};

} // namespace velmo
