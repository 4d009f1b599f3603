#pragma once
#include "messenger/groups/roster.h"
#include "store/rows.h"

/// What the user says in a group goes to those whom their program knows to be in it. Others may have brought
/// somebody in before it heard of that. A newcomer asks for what was said before them, but whoever they ask
/// doesn't have what is still on its way: they would never get what somebody wrote on a train that day, and
/// sends in the evening.
///
/// Only the author knows whom a message went to. So each author's program sends a newcomer what left it after
/// they came and before it heard of them, and what hasn't left yet. Nothing can be lost in between: if it
/// comes before the newcomer is in the group, it is thrown away there, but it has reached the others by then,
/// whom they ask afterwards.
///
/// Whoever manages a group may bring in people who don't exist. So what the others have already waits here
/// until the newcomer is online, and isn't worth one of the few messages that the server keeps.
namespace velmo::groups {

/// Queues what people may have missed who weren't in the group before, as far as the user knew. Runs in the
/// caller's write transaction; call wake_outbox() after the commit.
sqlite::Result<void> tell_newcomers(MessengerState& state, sqlite::Connection& db,
                                    const ConversationRow& group, const Roster& before);

} // namespace velmo::groups
