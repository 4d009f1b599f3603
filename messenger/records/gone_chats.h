#pragma once
#include "core/envelope.h"
#include "core/identity.h"
#include "store/rows.h"

#include <optional>
#include <string_view>

/// What is remembered of chats that the user has left or deleted, since others may not know about it yet and
/// continue. All functions run in the caller's write transaction.
namespace velmo::gone_chats {

/// The user is deleting a chat.
sqlite::Result<void> remember(sqlite::Connection& db, const ConversationRow& chat);
/// Returns nothing unless the user deleted the chat.
sqlite::Result<std::optional<GoneChatRow>> find(sqlite::Connection& db, std::string_view conversation);
/// The chat exists again, and gets its timer back.
sqlite::Result<void> restore(sqlite::Connection& db, ConversationRow& chat);

/// The user isn't in this group as of that time, so nothing older can add them.
sqlite::Result<void> mark_absent(sqlite::Connection& db, std::string_view group, std::int64_t ts);
/// The user left the group themselves.
sqlite::Result<void> mark_left(sqlite::Connection& db, std::string_view group, std::int64_t ts);

/// Call this when a record lists the user with the role that they had. Nobody is added with a role, so its
/// author doesn't know yet that the user has left, and neither may the people they have added since. All of
/// them are told again. Returns false if the user didn't leave that group.
sqlite::Result<bool> say_goodbye_again(sqlite::Connection& db, const AccountId& own, std::string_view group,
                                       const std::vector<Member>& unaware);

} // namespace velmo::gone_chats
