#pragma once
#include "core/envelope.h"
#include "messenger/groups/roster.h"
#include "store/rows.h"

/// Who owns a group when its owner has left. That follows from who else is in it, and in the middle of other
/// changes not everybody knows the same of that. So the one who leaves says who was there and who follows,
/// and whoever has missed it can ask.
namespace velmo::groups {

/// That the user has left a group, as of that time. The new owner tells those whom nobody else knows of. A
/// listener who isn't in the group, as far as the user knows, hears only who owns it.
sqlite::Result<Envelope> goodbye(MessengerState& state, sqlite::Connection& db, const std::string& group,
                                 std::int64_t ts, const std::optional<AccountId>& listener = {});

/// The others, when somebody has left with these words.
sqlite::Result<Roster> after_leaving(sqlite::Connection& db, const Roster& before, const AccountId& leaver,
                                     const Envelope& goodbye);

/// The state of a record that changes nothing, but asks whether it is still true.
inline constexpr auto question_state = "ask";
/// Somebody else says that they own the group. Asks the owner whom the user knows of.
sqlite::Result<void> ask_owner(MessengerState& state, sqlite::Connection& db, const ConversationRow& group);
/// Somebody asks who takes the user for the owner, and hears how the group stands, or that the user has left.
sqlite::Result<void> answer_question(MessengerState& state, sqlite::Connection& db,
                                     const std::optional<ConversationRow>& group, const Member& asker,
                                     const Envelope& question);

} // namespace velmo::groups
