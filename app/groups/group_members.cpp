#include "app/groups/group_members.h"

#include "app/locale/texts.h"

#include <algorithm>

namespace velmo {
namespace {

QString badge_of(GroupRole role) {
    switch (role) {
    case GroupRole::Owner:
        return "Owner";
    case GroupRole::Admin:
        return "Admin";
    case GroupRole::Member:
        break;
    }
    return {};
}

QString name_of_user(const QString& name) {
    return name.isEmpty() ? "You" : in_its_own_direction(name) + " (you)";
}

} // namespace

void GroupMembers::follow(Group* group) {
    m_group = group;
    connect(group, &Group::changed, this, &GroupMembers::show);
    Q_EMIT followed();
    if (group->app())
        follow_statuses();
    else
        connect(group, &Group::appChanged, this, &GroupMembers::follow_statuses);
}

/// Includes the user's own status.
void GroupMembers::follow_statuses() {
    connect(m_group->app(), &AppModel::presenceChanged, this, [this](const QString& account) {
        if (m_group->member(account.toStdString()))
            show();
    });
    connect(m_group->app(), &AppModel::myStatusChanged, this, &GroupMembers::show);
    show();
}

void GroupMembers::show() {
    std::vector<GroupMemberRow> rows;
    std::ranges::transform(m_group->members(), std::back_inserter(rows),
                           [this](const auto& member) { return row_of(member); });
    m_rows.show(std::move(rows));
}

GroupMemberRow GroupMembers::row_of(const GroupMember& member) const {
    const AppModel& app = *m_group->app();
    GroupMemberRow row;
    row.account = QString::fromStdString(member.account);
    row.name = one_line(member.name);
    if (row.name.isEmpty() && !member.is_me)
        row.name = "Unknown";
    row.shown_name = member.is_me ? name_of_user(row.name) : row.name;
    row.role = badge_of(member.role);
    row.is_owner = member.role == GroupRole::Owner;
    row.is_admin = member.role == GroupRole::Admin;
    row.presence = member.is_me ? app.my_presence() : app.presence_of(member.account);
    if (member.is_me)
        return row;
    // The dot already shows a plain "Online".
    if (const QString line = app.presenceLine(row.account); line.contains(" · "))
        row.line = line;
    if (m_group->can_manage()) {
        const bool has_roles = std::ranges::any_of(
            m_group->members(), [](const auto& other) { return other.role != GroupRole::Member; });
        row.can_change_role = !has_roles || m_group->is_mine();
        row.can_remove = row.can_change_role || member.role == GroupRole::Member;
    }
    return row;
}

} // namespace velmo
