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

/// The list of chats. Read it in the same way as messages: see messenger/messages.h.
namespace velmo {

class Messenger;

struct ChatEntry {
    std::string id;
    ChatKind kind = ChatKind::Direct;
    std::string title;             ///< never empty
    std::optional<AccountId> peer; ///< the other person, except in groups
    std::optional<std::string> preview;
    std::int64_t last_ts = 0; ///< time of the newest message, in milliseconds since 1970
    std::int64_t unread = 0;
    std::int64_t mentions = 0; ///< unread messages that mention the user
    std::int64_t timer = 0;    ///< seconds until messages disappear; 0: never
    bool online = false;
    bool muted = false;
    bool invite = false; ///< an invitation to a group that the user hasn't joined, which doesn't belong in a
                         ///< list of chats
};

/// Texts that the user has started to write, by conversation.
using Drafts = std::map<std::string, std::string>;

namespace views {

/// All chats except invitations, with the most recent first.
Result<std::vector<ChatEntry>> chat_list(const Messenger& messenger);
std::optional<ChatEntry> chat_entry(const Messenger& messenger, std::string_view conversation);
/// Who is typing in a conversation, in the order they started.
std::vector<AccountId> typing_in(const Messenger& messenger, std::string_view conversation);

} // namespace views

namespace operations {

/// The chat with a contact, created if there is none yet.
Operation<std::string> direct_chat(Messenger& messenger, AccountId account);
Operation<> mark_read(Messenger& messenger, std::string conversation);
Operation<> set_muted(Messenger& messenger, std::string conversation, bool muted);
/// Tells the others that the user is typing. Repeat it every few seconds while that is the case.
Operation<> send_typing(Messenger& messenger, std::string conversation);
/// Removes a chat and its messages from this computer. Nobody is told.
Operation<> delete_chat(Messenger& messenger, std::string conversation);
/// Starts a new secret chat with a contact, in addition to any others with them. It is left out of the
/// search. The timer is in seconds; 0: never.
Operation<std::string> start_secret_chat(Messenger& messenger, AccountId account, std::int64_t timer);
/// Makes messages written from now on disappear after this many seconds, on both sides; 0: never. In groups,
/// only people who may manage them can set it.
Operation<> set_timer(Messenger& messenger, std::string conversation, std::int64_t seconds);
/// Stores all drafts for the next start, replacing those stored before.
Operation<> keep_drafts(Messenger& messenger, Drafts drafts);
/// Returns the drafts stored last. They remain stored, because the program may end at any moment.
Operation<Drafts> take_drafts(Messenger& messenger);

} // namespace operations
} // namespace velmo
