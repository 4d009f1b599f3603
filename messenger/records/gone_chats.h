#pragma once
#include "core/envelope.h"
#include "store/rows.h"

#include <optional>
#include <string_view>

/// What is kept of chats that the user has left or deleted: others don't know of it yet, and go on.
/// Everything runs in the caller's write transaction.
namespace velmo {

class MessengerState;

namespace gone_chats {

/// The user deletes a chat.
sqlite::Result<void> remember(sqlite::Connection& db, const ConversationRow& chat);
/// None unless the user deleted the chat.
sqlite::Result<std::optional<GoneChatRow>> find(sqlite::Connection& db, std::string_view conversation);
/// The chat is here again, with its timer.
sqlite::Result<void> restore(sqlite::Connection& db, ConversationRow& chat);

/// The user isn't in that group, as of this time: nothing older brings them in.
sqlite::Result<void> note_absence(sqlite::Connection& db, std::string_view group, std::int64_t ts);
/// The user left the group by themselves.
sqlite::Result<void> note_leaving(sqlite::Connection& db, std::string_view group, std::int64_t ts);

/// A record lists the user with the role that they had. Nobody is brought in with one: its author doesn't
/// know yet that the user has left, and neither may those whom they brought in since. So all of them hear it
/// again. False when the user didn't leave that group.
sqlite::Result<bool> say_goodbye_again(MessengerState& state, sqlite::Connection& db, std::string_view group,
                                       const std::vector<Member>& unaware);

} // namespace gone_chats
} // namespace velmo
