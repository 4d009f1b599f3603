#pragma once
#include "core/envelope.h"
#include "messenger/engine/async.h"
#include "messenger/groups/roster.h"

#include <memory>

/// How a group stays one. Several members may change it at once, and a change reaches only those whom its
/// author knows of. So the owner answers: some seconds after changes by others, also after those that came
/// too late or weren't allowed, all members hear how the group stands, and whoever isn't in it hears that.
/// Nobody answers an owner: two of them would never stop.
namespace velmo::groups {

/// Remembers somebody who came into a group or got another role there, with their key: also when they have
/// gone, their changes are answered.
sqlite::Result<void> remember(sqlite::Connection& db, const MemberRow& member);

/// The same for those whom a change names that came too late. They believe to be in the group, and whoever
/// owns it next tells them.
sqlite::Result<void> remember_named(sqlite::Connection& db, std::string_view group, const Roster& named);

/// The key of somebody who is in a group or was.
sqlite::Result<std::optional<Bytes>> known_key(sqlite::Connection& db, std::string_view group,
                                               std::string_view account);

/// A change by somebody who is in the group or was.
struct Heard {
    const AccountId& author;
    const Envelope& record;
    const Roster& before;
    bool may_manage = true; ///< they only hadn't heard of another change
    bool new_photo = false; ///< it named another photo than the group had
};
/// Lets the user answer, if they own the group. Runs after the change was taken in or refused.
sqlite::Result<void> answer_later(MessengerState& state, sqlite::Connection& db, ConversationRow& group,
                                  const Heard& heard);
/// Adds everybody who was in the group to those who hear the next answer: the user owns it since the owner
/// left, and doesn't know what that one still had to tell.
sqlite::Result<void> tell_everybody_gone(MessengerState& state, sqlite::Connection& db,
                                         const ConversationRow& group);

/// The user is about to leave a group that they own: those outside who still wait for an answer get it now.
/// Nobody else may know of them.
sqlite::Result<void> answer_outsiders(MessengerState& state, sqlite::Connection& db, ConversationRow& group);

/// Lets somebody hear how the group stands, in some seconds or as soon as they are online: because they
/// asked, or the server didn't keep all of it for them.
sqlite::Result<void> tell_later(sqlite::Connection& db, const ConversationRow& group,
                                const AccountId& account, const Bytes& key);

/// Makes answers when they are due, and brings them to those who are online, for as long as the messenger
/// runs.
awaitable<void> answer_loop(std::shared_ptr<MessengerState> state);

} // namespace velmo::groups
