#include "messenger/groups/roster.h"

#include "core/base64url.h"
#include "core/ids.h"
#include "messenger/engine/account_settings.h"
#include "messenger/engine/state.h"
#include "messenger/groups/answers.h"
#include "messenger/limits.h"
#include "messenger/records/group_words.h"
#include "messenger/records/names.h"

#include <algorithm>
#include <map>
#include <ranges>

namespace velmo::groups {
namespace {

std::map<std::string_view, GroupRole> roles_of(const Roster& roster) {
    std::map<std::string_view, GroupRole> roles;
    for (const auto& member : roster)
        if (role_of(member) != GroupRole::Member)
            roles.emplace(member.account, role_of(member));
    return roles;
}

Member member_of(const MemberRow& row) {
    return {.account = row.account,
            .ik = b64url(row.ik),
            .name = row.name,
            .role = row.role ? std::optional(row.role->text()) : std::nullopt,
            .added_at = row.added_at};
}

/// The time until which removed people may read what hasn't been sent to them yet. If it seems to lie ahead,
/// somebody has set the group's time forward, and nobody knows when they were removed.
std::int64_t readable_until(const ConversationRow& group) {
    constexpr std::int64_t clocks_differ = 5LL * 60 * 1000;
    return group.heard_ts <= now_ms() + clocks_differ ? group.heard_ts : 0;
}

using Rows = std::map<AccountId, MemberRow, std::less<>>;

sqlite::Result<Rows> stored_rows(sqlite::Connection& db, std::string_view group) {
    static const auto sql = MemberRow::select_sql() + " WHERE conv = ?";
    Rows rows;
    for (auto& row : TRY(db.all<MemberRow>(sql, group)))
        rows.emplace(row.account, std::move(row));
    return rows;
}

sqlite::Result<std::optional<Bytes>> key_of(sqlite::Connection& db, const Member& member,
                                            const MemberRow* known, Keys keys) {
    if (known && keys == Keys::AsKnown)
        return known->ik;
    const auto contact = TRY(ContactRow::get(db, member.account));
    if (contact && contact->state == ContactState::Active)
        return contact->ik;
    auto key = b64url_decode(member.ik);
    return key && key->size() == std::tuple_size_v<PublicKey> ? std::move(key) : std::nullopt;
}

/// This name is only shown as long as there is no other, which happens in invitations.
std::optional<std::string> name_of(const Member& member, const MemberRow* known) {
    if (known && known->name && !known->name->empty())
        return known->name;
    return member.name ? std::optional(names::cleaned(*member.name, longest_name)) : std::nullopt;
}

} // namespace

GroupRole role_of(const Member& member) { return kind_of<GroupRole>(member.role.value_or(std::string())); }

const Member* find(const Roster& roster, std::string_view account) {
    const auto found = std::ranges::find(roster, account, &Member::account);
    return found == roster.end() ? nullptr : &*found;
}

const Member* owner_of(const Roster& roster) {
    const auto found = std::ranges::find(roster, GroupRole::Owner, role_of);
    return found == roster.end() ? nullptr : &*found;
}

std::vector<AccountId> newcomers(const Roster& before, const Roster& after) {
    std::vector<AccountId> accounts;
    for (const auto& member : after)
        if (!find(before, member.account))
            accounts.push_back(member.account);
    return accounts;
}

bool has_roles(const Roster& roster) {
    return std::ranges::any_of(roster, [](auto role) { return role != GroupRole::Member; }, role_of);
}

bool may_manage(const Roster& roster, const Member& member) {
    return role_of(member) != GroupRole::Member || !has_roles(roster);
}

bool may_change(const Roster& before, const Roster& after, const Member& member) {
    const auto owns_alone = [&] {
        return std::ranges::count(after, GroupRole::Owner, role_of) == 1 &&
               owner_of(after)->account == member.account;
    };
    if (!has_roles(before))
        return !has_roles(after) || owns_alone();
    switch (role_of(member)) {
    case GroupRole::Owner:
        return owns_alone();
    case GroupRole::Admin:
        return roles_of(before) == roles_of(after);
    case GroupRole::Member:
        break;
    }
    return false;
}

void appoint_owner(Roster& roster) {
    if (roster.empty() || owner_of(roster))
        return;
    const bool has_admin = has_roles(roster);
    Member* heir = nullptr;
    const auto seniority = [](const Member& member) {
        return std::pair(member.added_at.value_or(0), std::string_view(member.account));
    };
    for (auto& member : roster)
        if ((!has_admin || role_of(member) == GroupRole::Admin) &&
            (!heir || seniority(member) < seniority(*heir)))
            heir = &member;
    heir->role = word_of(GroupRole::Owner);
}

sqlite::Result<Roster> load(MessengerState& state, sqlite::Connection& db, const ConversationRow& group) {
    static const auto others = MemberRow::select_sql() + " WHERE conv = ? ORDER BY rowid";
    Roster roster;
    if (!group.left)
        roster.push_back({.account = state.account(),
                          .ik = b64url(state.identity.x25519_public()),
                          .name = settings::text(db, "name"),
                          .role = group.my_role ? std::optional(group.my_role->text()) : std::nullopt,
                          .added_at = group.joined_at});
    std::vector<AccountId> accounts;
    TRY(db.each<MemberRow>(
        [&](const MemberRow& row) {
            roster.push_back(member_of(row));
            accounts.push_back(row.account);
        },
        others, group.id));
    const auto names = TRY(names::announced_names(db, accounts));
    for (auto& member : roster)
        if (const auto name = names.find(member.account); name != names.end() && !name->second.empty())
            member.name = name->second;
    return roster;
}

sqlite::Result<void> store(MessengerState& state, sqlite::Connection& db, const ConversationRow& group,
                           const Roster& roster, Keys keys) {
    const auto stored = TRY(stored_rows(db, group.id));
    TRY(db.run("DELETE FROM member WHERE conv = ?", group.id));
    for (const auto& member : roster) {
        if (member.account == state.account())
            continue;
        const auto found = stored.find(member.account);
        const auto* known = found == stored.end() ? nullptr : &found->second;
        auto key = TRY(key_of(db, member, known, keys));
        if (!key)
            continue;
        MemberRow row{.conv = group.id,
                      .account = member.account,
                      .ik = std::move(*key),
                      .name = name_of(member, known),
                      // With an earlier time, they would see messages from before they joined.
                      .added_at = known ? std::max(member.added_at, known->added_at) : member.added_at};
        if (role_of(member) != GroupRole::Member)
            row.role = role_of(member);
        TRY(row.insert(db));
        if (!known || role_of(member) != known->role.value_or(GroupRole::Member))
            TRY(remember(db, row));
    }
    for (const auto& [account, row] : stored)
        if (!find(roster, account)) {
            TRY(db.run("UPDATE groupPerson SET goneAt = ? WHERE conv = ? AND account = ?", now_ms(), group.id,
                       account));
            TRY(group_words::withhold(db, group.id, account, readable_until(group)));
        }
    return group.invite ? sqlite::Result<void>() : learn_names(state, db, roster);
}

sqlite::Result<void> learn_names(MessengerState& state, sqlite::Connection& db, const Roster& roster) {
    for (const auto& member : roster)
        if (member.account != state.account() && member.name)
            TRY(names::take_hearsay(db, member.account, *member.name));
    return {};
}

} // namespace velmo::groups
