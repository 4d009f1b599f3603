#pragma once
#include "core/identity.h"
#include "core/kinds.h"
#include "messenger/operation.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// The chat list. Read as messages are: see messenger/messages.h.
namespace velmo {

class Messenger;

struct ChatEntry {
    std::string id;
    ChatKind kind = ChatKind::Direct;
    std::string title;             ///< never empty
    std::optional<AccountId> peer; ///< the other person, except in groups
    std::optional<std::string> preview;
    std::int64_t last_ts = 0; ///< of the newest message, in milliseconds since 1970
    std::int64_t unread = 0;
    std::int64_t mentions = 0; ///< unread messages that mention the user
    std::int64_t timer = 0;    ///< seconds until messages disappear, 0 for never
    bool online = false;
    bool muted = false;
    bool invite = false; ///< to a group that the user hasn't joined: then it belongs into no list of chats
};

/// What the user has begun to write, by conversation.
using Drafts = std::map<std::string, std::string>;

namespace views {

/// Every chat but the invitations, the latest first.
Result<std::vector<ChatEntry>> chat_list(const Messenger& messenger);
std::optional<ChatEntry> chat_entry(const Messenger& messenger, std::string_view conversation);
/// Who is typing there, the earliest first.
std::vector<AccountId> typing_in(const Messenger& messenger, std::string_view conversation);

} // namespace views

namespace operations {

/// The chat with a contact, made when there is none yet.
Operation<std::string> direct_chat(Messenger& messenger, AccountId account);
Operation<> mark_read(Messenger& messenger, std::string conversation);
Operation<> set_muted(Messenger& messenger, std::string conversation, bool muted);
/// Tells the others that the user is typing. Call it again every few seconds while that is so.
Operation<> send_typing(Messenger& messenger, std::string conversation);
/// Removes a chat and its messages from this computer. Nobody is told.
Operation<> delete_chat(Messenger& messenger, std::string conversation);
/// A new secret chat with a contact, beside all others with them. It stays out of the search, and the timer,
/// in seconds, may be 0 for never.
Operation<std::string> start_secret_chat(Messenger& messenger, AccountId account, std::int64_t timer);
/// Lets messages that are written from now on disappear after so many seconds, on both sides; 0 for never. In
/// groups only those who may manage them can set it.
Operation<> set_timer(Messenger& messenger, std::string conversation, std::int64_t seconds);
/// Keeps all drafts for the next start, in the place of those that were kept before.
Operation<> keep_drafts(Messenger& messenger, Drafts drafts);
/// Gives those that were kept last. They stay kept: the program may end at any moment.
Operation<Drafts> take_drafts(Messenger& messenger);

} // namespace operations
} // namespace velmo
