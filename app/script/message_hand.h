#pragma once
#include "app/chat/chat_item.h"
#include "app/script/actor.h"

#include <functional>
#include <optional>

/// How steps get at the messages of the open chat.
namespace velmo {

using Condition = std::function<bool(const ChatItem&)>;

/// Nobody answers or picks what the chat itself says.
inline bool is_message(const ChatItem& item) { return !item.is_note(); }
inline bool is_mine(const ChatItem& item) { return is_message(item) && item.mine(); }
inline bool is_theirs(const ChatItem& item) { return is_message(item) && !item.mine(); }

/// Closes what lies over the open chat, and lets go of picked messages: they have no menus, and nothing can
/// be written meanwhile. False when no chat is open.
Routine<bool> go_to_chat(Actor& actor);
/// The newest loaded message of that kind.
Routine<std::optional<ChatItem>> find_newest(Actor& actor, Condition fits);
/// Scrolls to a message and gives the place where a pointer touches it.
Routine<std::optional<QPointF>> reveal(Actor& actor, ChatItem message);
/// Opens the menu of a message, and takes one of its entries. False when it has no such entry.
Routine<bool> choose(Actor& actor, ChatItem message, QString entry);
/// Opens what a button under a message lists, if it has that button. It stays open.
Routine<> unfold(Actor& actor, ChatItem message, QString button);

} // namespace velmo
