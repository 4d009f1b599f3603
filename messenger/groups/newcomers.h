#pragma once
#include "messenger/groups/roster.h"
#include "store/rows.h"

/// The user's messages in a group go to the members that this program knows about. Somebody may have been
/// added that it hasn't heard of yet. The newcomer asks another member for earlier messages, but that member
/// doesn't have those that are still on their way. So without help, the newcomer would never get a message
/// that its author wrote on a train during the day and that was sent in the evening.
/// Only the author's program knows who received a message. It therefore sends a newcomer everything that it
/// sent between their arrival and the moment it heard of them, and everything that it hasn't sent yet. This
/// leaves no gap: if such a message arrives before the newcomer has joined, it is discarded there, but by
/// then the other members have it, and the newcomer asks them afterwards.
/// Anybody who manages a group could add people who don't exist. So copies of messages that the other members
/// already have wait here until the newcomer is online, instead of using up the few messages that the server
/// stores for each sender.
namespace velmo::groups {

/// Queues what people may have missed who weren't in the group before, as far as this program knew. Runs in
/// the caller's write transaction; call wake_outbox() after the commit.
sqlite::Result<void> tell_newcomers(MessengerState& state, sqlite::Connection& db,
                                    const ConversationRow& group, const Roster& before);

} // namespace velmo::groups
