#include "messenger/groups/group_lines.h"

#include "messenger/engine/state.h"
#include "messenger/records/names.h"

#include <fmt/format.h>

namespace velmo::groups {
namespace {

std::string role_line(const Names& names, const AccountId& actor, const Member& member) {
    switch (role_of(member)) {
    case GroupRole::Owner:
        return owner_line(names, member.account);
    case GroupRole::Admin:
        return fmt::format("{} made {} an admin", names.who(actor), names.whom(member.account));
    case GroupRole::Member:
        break;
    }
    return fmt::format("{} {} an admin any more", names.who(member.account),
                       names.is_user(member.account) ? "aren't" : "isn't");
}

} // namespace

sqlite::Result<Names> Names::load(MessengerState& state, sqlite::Connection& db, const Roster& roster,
                                  const Roster& another) {
    std::vector<AccountId> accounts;
    for (const auto* list : {&roster, &another})
        for (const auto& member : *list)
            accounts.push_back(member.account);
    Names names;
    names.m_own = state.account();
    names.m_names = TRY(names::display_names(db, accounts));
    for (const auto* list : {&roster, &another})
        for (const auto& member : *list)
            if (auto& name = names.m_names.at(member.account); name.empty())
                name = member.name.value_or(std::string());
    return names;
}

std::string Names::who(const AccountId& account) const { return is_user(account) ? "You" : whom(account); }

std::string Names::whom(const AccountId& account) const {
    if (is_user(account))
        return "you";
    const auto found = m_names.find(account);
    return found == m_names.end() || found->second.empty() ? "Someone" : found->second;
}

std::vector<std::string> roster_lines(const Names& names, const AccountId& actor, const Roster& before,
                                      const Roster& after) {
    std::vector<std::string> lines;
    for (const auto& member : after)
        if (!find(before, member.account))
            lines.push_back(fmt::format("{} added {}", names.who(actor), names.whom(member.account)));
    for (const auto& member : before)
        if (!find(after, member.account))
            lines.push_back(fmt::format("{} removed {}", names.who(actor), names.whom(member.account)));
    for (const auto& member : after)
        if (const auto* old = find(before, member.account); old && role_of(*old) != role_of(member))
            lines.push_back(role_line(names, actor, member));
    return lines;
}

std::string owner_line(const Names& names, const AccountId& owner) {
    return fmt::format("{} {} the group now", names.who(owner), names.is_user(owner) ? "own" : "owns");
}

std::string title_line(const Names& names, const AccountId& actor, std::string_view title) {
    return fmt::format("{} renamed the group to “{}”", names.who(actor), title);
}

std::string history_line(const Names& names, const AccountId& actor, bool history) {
    return fmt::format("{} {}", names.who(actor),
                       history ? "let new members see earlier messages"
                               : "stopped new members seeing earlier messages");
}

std::string photo_line(const Names& names, const AccountId& actor, bool has_photo) {
    return fmt::format("{} {} the group photo", names.who(actor), has_photo ? "changed" : "removed");
}

} // namespace velmo::groups
