#pragma once
#include "messenger/groups/roster.h"

#include <map>
#include <string>
#include <string_view>
#include <vector>

/// The lines in a chat that tell what somebody changed about it.
namespace velmo::groups {

/// How these lines call people: "You", or the name that the user sees elsewhere.
class Names {
public:
    /// Of everybody in these rosters.
    static sqlite::Result<Names> load(MessengerState& state, sqlite::Connection& db, const Roster& roster,
                                      const Roster& another = {});

    bool is_user(const AccountId& account) const { return account == m_own; }
    std::string who(const AccountId& account) const;  ///< "You", a name, or "Someone"
    std::string whom(const AccountId& account) const; ///< "you", a name, or "Someone"

private:
    AccountId m_own;
    std::map<AccountId, std::string> m_names;
};

/// Who came, who went and whose role changed, in this order.
std::vector<std::string> roster_lines(const Names& names, const AccountId& actor, const Roster& before,
                                      const Roster& after);
std::string owner_line(const Names& names, const AccountId& owner);
std::string title_line(const Names& names, const AccountId& actor, std::string_view title);
std::string history_line(const Names& names, const AccountId& actor, bool history);
std::string photo_line(const Names& names, const AccountId& actor, bool has_photo);

} // namespace velmo::groups
