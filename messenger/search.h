#pragma once
#include "messenger/messages.h"
#include "messenger/operation.h"

/// Full-text search. A message is found if each typed word is the beginning of one of its words. This may
/// take longer than a window can wait, so it runs on the messenger's threads.
namespace velmo::views {

/// Finds messages in one chat, or in all chats except secret ones, with the newest first. With a cursor,
/// continues with older ones.
Operation<std::vector<MessageEntry>> search(const Messenger& messenger, std::string text,
                                            std::optional<std::string> conversation, std::size_t count,
                                            std::optional<MessageCursor> before = {});

/// The positions of all messages found in one chat, at most 2000 and with the newest first, to step through
/// them.
Operation<std::vector<MessageCursor>> find_in_chat(const Messenger& messenger, std::string text,
                                                   std::string conversation);

} // namespace velmo::views
