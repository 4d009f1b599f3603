#pragma once
#include "core/envelope.h"
#include "messenger/error.h"
#include "messenger/groups/own_changes.h"
#include "messenger/groups/roster.h"

/// Changes to a group. Each change is a record of the whole group, sent to everybody who is or was in it; the
/// newest one counts.
namespace velmo::groups {

/// Replaces the stored state of a group with that of a record, and writes the lines that describe the change.
/// The author must have been allowed to make it. If the record doesn't list the user, only that is applied.
/// Returns true if the group's photo changed.
sqlite::Result<bool> apply(MessengerState& state, sqlite::Connection& db, ConversationRow& group,
                           const Roster& before, const Envelope& record, const AccountId& author);

/// Applies what a record says about the user. Everybody must have the same data about everybody, because the
/// longest-serving admin succeeds an owner who leaves.
void take_own_place(ConversationRow& group, const Member& self);

/// Applies the photo that a record names; its content may arrive later, or never. Returns true if the photo
/// was replaced or removed.
sqlite::Result<bool> take_photo(sqlite::Connection& db, ConversationRow& group, const Envelope& record);

/// The time for a change that the user makes. It is later than every change heard of so far, and different
/// from the times of others: if two people changed a group at the same time, everybody would keep the change
/// that reached them first.
std::int64_t next_time(MessengerState& state, ConversationRow& group);

/// An empty record for a group.
Envelope record_about(const std::string& group, std::int64_t ts);
/// The record that describes a group as it is stored.
sqlite::Result<Envelope> record_of(MessengerState& state, sqlite::Connection& db,
                                   const ConversationRow& group);
/// Adds the photo's content if it is available.
sqlite::Result<void> attach_photo(sqlite::Connection& db, Envelope& record);

/// Makes a change of the user's own and tells everybody.
Result<> change(MessengerState& state, const std::string& group, Edit edit);
/// Repeats the user's latest changes that are missing in the group since somebody else changed it without
/// having heard of them.
void change_again(MessengerState& state, const std::string& group);

} // namespace velmo::groups
