#pragma once
#include "core/envelope.h"
#include "messenger/groups/roster.h"
#include "store/rows.h"

/// Determines who owns a group after its owner has left. This depends on who else is in it, which not
/// everybody knows in the middle of other changes. So the person who leaves says who was a member and who
/// succeeds them, and anybody who missed that can ask.
namespace velmo::groups {

/// Says that the user left a group at that time. The new owner passes it on to people whom nobody else knows.
/// A recipient who isn't in the group, as far as the user knows, is only told who owns it.
sqlite::Result<Envelope> goodbye(MessengerState& state, sqlite::Connection& db, const std::string& group,
                                 std::int64_t ts, const std::optional<AccountId>& listener = {});

/// The remaining members after somebody left with this message.
sqlite::Result<Roster> after_leaving(sqlite::Connection& db, const Roster& before, const AccountId& leaver,
                                     const Envelope& goodbye);

/// Marks a record that changes nothing, but asks whether it is still true.
inline constexpr auto question_state = "ask";
/// Somebody else claims to own the group, so this asks the owner whom the user knows.
sqlite::Result<void> ask_owner(MessengerState& state, sqlite::Connection& db, const ConversationRow& group);
/// Answers somebody who considers the user the owner with the state of the group, or says that the user has
/// left.
sqlite::Result<void> answer_question(MessengerState& state, sqlite::Connection& db,
                                     const std::optional<ConversationRow>& group, const Member& asker,
                                     const Envelope& question);

} // namespace velmo::groups
