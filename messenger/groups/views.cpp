#include "messenger/engine/account_settings.h"
#include "messenger/engine/read.h"
#include "messenger/groups.h"
#include "messenger/groups/group_lines.h"
#include "messenger/groups/roster.h"
#include "messenger/photos.h"
#include "messenger/records/id_list.h"

#include <set>

namespace velmo::views {
namespace {

using groups::Roster;

sqlite::Result<GroupSummary> summary(MessengerState& state, sqlite::Connection& db,
                                     const ConversationRow& group) {
    const auto roster = TRY(groups::load(state, db, group));
    const auto* self = groups::find(roster, state.account());
    GroupSummary summary{.id = group.id,
                         .title = group.title.value_or(std::string()),
                         .invited_by = group.invited_by,
                         .inviter_name = {},
                         .timer = group.timer,
                         .member_count = roster.size(),
                         .can_manage = self && !group.invite && groups::may_manage(roster, *self),
                         .invite = group.invite,
                         .left = group.left,
                         .history = group.history,
                         .has_photo = TRY(ProfilePhotoRow::get(db, group.id)).has_value(),
                         .my_role = group.my_role.value_or(GroupRole::Member)};
    if (summary.title.empty())
        summary.title = "Group";
    if (group.invited_by) { // the person who invited the user may have left since
        const Roster inviter{
            {.account = *group.invited_by, .ik = {}, .name = {}, .role = {}, .added_at = {}}};
        summary.inviter_name = TRY(groups::Names::load(state, db, roster, inviter)).who(*group.invited_by);
    }
    return summary;
}

sqlite::Result<std::set<AccountId>> contacts_in(sqlite::Connection& db, const Roster& roster) {
    const auto contacts = TRY(db.all<std::string>(
        "SELECT account FROM contact WHERE state = 'active' AND account IN (SELECT value FROM json_each(?))",
        id_list(roster | std::views::transform(&Member::account))));
    return std::set<AccountId>(contacts.begin(), contacts.end());
}

sqlite::Result<std::vector<GroupMember>> members(MessengerState& state, sqlite::Connection& db,
                                                 const ConversationRow& group) {
    const auto roster = TRY(groups::load(state, db, group));
    const auto names = TRY(groups::Names::load(state, db, roster));
    const auto contacts = TRY(contacts_in(db, roster));
    std::vector<GroupMember> members;
    for (const auto& entry : roster) {
        GroupMember member{.account = entry.account,
                           .name = entry.name.value_or(std::string()),
                           .given_name = entry.name.value_or(std::string()),
                           .added_at = entry.added_at,
                           .role = groups::role_of(entry),
                           .is_me = entry.account == state.account()};
        if (!member.is_me) {
            member.name = names.who(entry.account);
            member.online = state.presence.is_online(entry.account);
            member.is_contact = contacts.contains(entry.account);
        }
        members.push_back(std::move(member));
    }
    return members;
}

} // namespace

std::optional<GroupSummary> group_summary(const Messenger& messenger, std::string_view group) {
    return read(messenger, "a group",
                [&](MessengerState& state, sqlite::Connection& db) -> Result<std::optional<GroupSummary>> {
                    const auto row = TRY(ConversationRow::get(db, group));
                    if (!row || row->kind != ChatKind::Group)
                        return std::nullopt;
                    return TRY(summary(state, db, *row));
                })
        .value_or(std::nullopt);
}

Result<std::vector<GroupSummary>> group_invites(const Messenger& messenger) {
    return read(messenger, "invitations",
                [](MessengerState& state, sqlite::Connection& db) -> Result<std::vector<GroupSummary>> {
                    static const auto sql =
                        ConversationRow::select_sql() +
                        " WHERE kind = 'group' AND invite AND NOT \"left\" ORDER BY createdAt DESC";
                    std::vector<GroupSummary> invites;
                    for (const auto& row : TRY(db.all<ConversationRow>(sql)))
                        invites.push_back(TRY(summary(state, db, row)));
                    return invites;
                });
}

Result<std::vector<GroupMember>> group_members(const Messenger& messenger, std::string_view group) {
    return read(messenger, "members",
                [&](MessengerState& state, sqlite::Connection& db) -> Result<std::vector<GroupMember>> {
                    const auto row = TRY(ConversationRow::get(db, group));
                    if (!row || row->kind != ChatKind::Group)
                        return std::vector<GroupMember>();
                    return TRY(members(state, db, *row));
                });
}

std::optional<Photo> photo(const Messenger& messenger, std::string_view id) {
    return read(messenger, "a photo",
                [&](MessengerState& state, sqlite::Connection& db) -> Result<std::optional<Photo>> {
                    if (id == state.account()) {
                        auto own = TRY(Store::get_meta(db, "photo"));
                        return own ? std::optional(Photo{settings::text(db, "photoId"), std::move(*own)})
                                   : std::nullopt;
                    }
                    auto row = TRY(ProfilePhotoRow::get(db, id));
                    return row ? std::optional(Photo{std::move(row->photo_id), std::move(row->data)})
                               : std::nullopt;
                })
        .value_or(std::nullopt);
}

} // namespace velmo::views
