#pragma once
#include "core/envelope.h"
#include "messenger/error.h"
#include "messenger/groups/own_changes.h"
#include "messenger/groups/roster.h"

/// How a group changes. Each change is a record of the whole group, which goes to everybody who is or was in
/// it: the newest one counts.
namespace velmo::groups {

/// Puts what a record says in the place of what is stored, and writes the lines that tell of it. Its author
/// may make that change. When it doesn't list the user, nothing but that is taken from it. True when the
/// group's photo has changed.
sqlite::Result<bool> apply(MessengerState& state, sqlite::Connection& db, ConversationRow& group,
                           const Roster& before, const Envelope& record, const AccountId& author);

/// What a record says of the user. Everybody must know the same of everybody: the earliest admin follows an
/// owner who leaves.
void take_own_place(ConversationRow& group, const Member& self);

/// Takes the photo that a record names. Its content may come later, or never. True when there is another one
/// now, or none any more.
sqlite::Result<bool> take_photo(sqlite::Connection& db, ConversationRow& group, const Envelope& record);

/// A record that says nothing of the group yet.
Envelope record_about(const std::string& group, std::int64_t ts);
/// The record of a group as it is stored.
sqlite::Result<Envelope> record_of(MessengerState& state, sqlite::Connection& db,
                                   const ConversationRow& group);
/// Adds the photo's content, if it is here.
sqlite::Result<void> attach_photo(sqlite::Connection& db, Envelope& record);

/// Makes a change of the user's own and tells everybody.
Result<> change(MessengerState& state, const std::string& group, Edit edit);
/// Makes the user's latest changes again that came between two records of the group: the author of the second
/// one had only heard of the first.
void change_again(MessengerState& state, const std::string& group, std::int64_t after, std::int64_t before);

} // namespace velmo::groups
