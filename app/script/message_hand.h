#pragma once
#include "app/chat/chat_item.h"
#include "app/script/actor.h"

#include <functional>
#include <optional>

/// How steps reach the messages of the open chat.
namespace velmo {

using Condition = std::function<bool(const ChatItem&)>;

/// The chat's own lines can't be replied to or selected.
inline bool is_message(const ChatItem& item) { return !item.is_event(); }
inline bool is_mine(const ChatItem& item) { return is_message(item) && item.mine(); }
inline bool is_theirs(const ChatItem& item) { return is_message(item) && !item.mine(); }

/// Closes whatever covers the open chat and ends any selection, during which messages have no menus and
/// nothing can be written. Returns false if no chat is open.
Routine<bool> go_to_chat(Actor& actor);
/// The newest loaded message that fits.
Routine<std::optional<ChatItem>> find_newest(Actor& actor, Condition fits);
/// Scrolls to a message and returns a point where it can be clicked.
Routine<std::optional<QPointF>> reveal(Actor& actor, ChatItem message);
/// Opens the menu of a message and chooses an entry. Returns false if there is no such entry.
Routine<bool> choose(Actor& actor, ChatItem message, QString entry);
/// Unfolds something under a message, if it has that button.
Routine<> unfold(Actor& actor, ChatItem message, QString button);

} // namespace velmo
