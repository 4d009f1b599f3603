#pragma once
#include "core/envelope.h"
#include "messenger/engine/async.h"
#include "messenger/groups/roster.h"

#include <memory>

/// Keeps the members of a group in agreement. Several members can change it at the same time, and a change
/// only reaches the people whom its author knows about. So the owner answers: a few seconds after changes by
/// others, including late or forbidden ones, all members are told the state of the group, and everybody who
/// isn't a member is told that. Nobody answers an owner, since two of them would never stop.
namespace velmo::groups {

/// Remembers somebody who joined a group or got another role there, with their key. Their changes are
/// answered even after they have left.
sqlite::Result<void> remember(sqlite::Connection& db, const MemberRow& member);

/// Does the same for people named by a change that arrived too late. They believe that they are members, and
/// whoever owns the group next tells them.
sqlite::Result<void> remember_named(sqlite::Connection& db, std::string_view group, const Roster& named);

/// The key of somebody who is or was in a group.
sqlite::Result<std::optional<Bytes>> known_key(sqlite::Connection& db, std::string_view group,
                                               std::string_view account);

/// A change made by somebody who is or was in the group.
struct Heard {
    const AccountId& author;
    const Envelope& record;
    const Roster& before;
    bool may_manage = true; ///< false only if they hadn't heard of another change
    bool new_photo = false; ///< it named a different photo than the group had
};
/// Schedules an answer if the user owns the group. Call this after the change was accepted or rejected.
sqlite::Result<void> answer_later(MessengerState& state, sqlite::Connection& db, ConversationRow& group,
                                  const Heard& heard);
/// Adds everybody who was ever in the group to the recipients of the next answer. For a user who has just
/// become the owner, and doesn't know what the previous one still had to tell.
sqlite::Result<void> tell_everybody_gone(MessengerState& state, sqlite::Connection& db,
                                         const ConversationRow& group);

/// Sends outstanding answers to people outside the group right away, because the user is about to leave a
/// group that they own, and nobody else may know of these people.
sqlite::Result<void> answer_outsiders(MessengerState& state, sqlite::Connection& db, ConversationRow& group);

/// Tells somebody the state of the group in a few seconds, or as soon as they are online: because they asked,
/// or because the server didn't store all of it for them.
sqlite::Result<void> tell_later(sqlite::Connection& db, const ConversationRow& group,
                                const AccountId& account, const Bytes& key);

/// Creates answers when they are due and delivers them to people who are online, for as long as the messenger
/// runs. For people who haven't been seen for a day, a short one is left on the server.
awaitable<void> answer_loop(std::shared_ptr<MessengerState> state);

} // namespace velmo::groups
