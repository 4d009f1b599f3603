#pragma once
#include "messenger/groups/roster.h"

#include <map>
#include <string>
#include <string_view>
#include <vector>

/// The lines in a chat that describe changes to a group.
namespace velmo::groups {

/// How these lines refer to people: as "You", or by the name that the user sees elsewhere.
class Names {
public:
    /// Loads the names of everybody in these rosters.
    static sqlite::Result<Names> load(MessengerState& state, sqlite::Connection& db, const Roster& roster,
                                      const Roster& another = {});

    bool is_user(const AccountId& account) const { return account == m_own; }
    std::string who(const AccountId& account) const;  ///< "You", a name, or "Someone"
    std::string whom(const AccountId& account) const; ///< "you", a name, or "Someone"

private:
    AccountId m_own;
    std::map<AccountId, std::string> m_names;
};

/// Describes who joined, who left and whose role changed, in this order.
std::vector<std::string> roster_lines(const Names& names, const AccountId& actor, const Roster& before,
                                      const Roster& after);
std::string owner_line(const Names& names, const AccountId& owner);
std::string title_line(const Names& names, const AccountId& actor, std::string_view title);
std::string history_line(const Names& names, const AccountId& actor, bool history);
std::string photo_line(const Names& names, const AccountId& actor, bool has_photo);

} // namespace velmo::groups
