#pragma once
#include "core/identity.h"
#include "core/kinds.h"
#include "core/records.h"
#include "store/rows.h"

#include <string_view>
#include <vector>

/// The members of a group. These functions run in the caller's transaction and tell nobody.
namespace velmo {

class MessengerState;

namespace groups {

/// The members as group records list them: the user first, unless they left, then the others in the order
/// they joined. Their names are those that they gave themselves, as far as the user knows them.
using Roster = std::vector<Member>;

GroupRole role_of(const Member& member);
/// Returns null if the account isn't in the roster.
const Member* find(const Roster& roster, std::string_view account);
const Member* owner_of(const Roster& roster);
/// Who is only in the new roster.
std::vector<AccountId> newcomers(const Roster& before, const Roster& after);
/// If nobody has a role, everybody may change everything.
bool has_roles(const Roster& roster);
/// Whether a member may change the title, the settings and the members without a role.
bool may_manage(const Roster& roster, const Member& member);
/// Whether a member of the old roster may replace it with the new one.
bool may_change(const Roster& before, const Roster& after, const Member& member);
/// Makes the longest-serving admin, otherwise the longest-serving member, the successor of an owner who left.
void appoint_owner(Roster& roster);

sqlite::Result<Roster> load(MessengerState& state, sqlite::Connection& db, const ConversationRow& group);

/// Which source counts for the keys of members.
enum class Keys {
    AsKnown, ///< existing members keep the keys that are stored
    AsTold,  ///< the user is new in this group and only knows what the record says
};
/// Replaces the stored roster. Contacts always keep the key that the user has for them.
sqlite::Result<void> store(MessengerState& state, sqlite::Connection& db, const ConversationRow& group,
                           const Roster& roster, Keys keys);
/// Stores the names in a record for people who have none yet, unless it is an invitation that the user hasn't
/// answered.
sqlite::Result<void> learn_names(MessengerState& state, sqlite::Connection& db, const Roster& roster);

} // namespace groups
} // namespace velmo
