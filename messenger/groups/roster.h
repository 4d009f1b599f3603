#pragma once
#include "core/identity.h"
#include "core/kinds.h"
#include "core/records.h"
#include "store/rows.h"

#include <string_view>
#include <vector>

/// Who is in a group. Everything runs in the caller's transaction and tells nobody.
namespace velmo {

class MessengerState;

namespace groups {

/// The members as group records list them: the user first, unless they left, then the others in the order in
/// which they came. They bear the names that they gave themselves, as far as the user knows them.
using Roster = std::vector<Member>;

GroupRole role_of(const Member& member);
/// Or null.
const Member* find(const Roster& roster, std::string_view account);
const Member* owner_of(const Roster& roster);
/// Where nobody has a role, everybody may change everything.
bool has_roles(const Roster& roster);
/// Whether a member may change the title, the settings and the list of those who have no role.
bool may_manage(const Roster& roster, const Member& member);
/// Whether a member of the old roster may put the new one in its place.
bool may_change(const Roster& before, const Roster& after, const Member& member);
/// Lets the earliest admin, or else the earliest member, follow an owner who has gone.
void appoint_owner(Roster& roster);

sqlite::Result<Roster> load(MessengerState& state, sqlite::Connection& db, const ConversationRow& group);

/// Whose word counts for the keys of members.
enum class Keys {
    AsKnown, ///< those who are in the group already keep theirs
    AsTold,  ///< the user is new in this group, and has only what the record says
};
/// Stores a roster in place of the stored one. Contacts keep the key that the user has of them in any case.
sqlite::Result<void> store(MessengerState& state, sqlite::Connection& db, const ConversationRow& group,
                           const Roster& roster, Keys keys);
/// Takes over the names of those who have none yet. An invitation that the user hasn't answered names nobody.
sqlite::Result<void> learn_names(MessengerState& state, sqlite::Connection& db, const Roster& roster);

} // namespace groups
} // namespace velmo
