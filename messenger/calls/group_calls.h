#pragma once
#include "messenger/calls/table.h"

#include <string_view>

/// The calls of groups that the user isn't in, but can join. Whoever leaves one tells the whole group, but
/// the last ones may hang up at the same moment, and their programs may crash. So these calls' rooms are
/// looked at, too.
namespace velmo::calls {

struct End;

/// Lets the user join a call, instead of an earlier one of the same group.
void offer_to_join(MessengerState& state, const Offer& call);
/// Somebody reports a call that their group is already in. It doesn't ring, but the user can join it.
void take_running(MessengerState& state, Offer call);
/// The user has left a group's call, or lost the connection to it, and the others may go on talking.
void offer_return(MessengerState& state, const OwnCall& call);

/// A group's call can't be joined any more.
void stop_offering(MessengerState& state, std::string_view call);
/// Somebody has left a call, or declined it.
void take_end_in_group(MessengerState& state, const End& end);
/// The user isn't in this group any more, or is about to leave it: leaves its call and its voice channel as
/// well.
void leave_group(MessengerState& state, std::string_view group);
/// While the user had no connection, nobody could tell them that a call has ended.
void withdraw_ended(MessengerState& state);

} // namespace velmo::calls
