#pragma once
#include "messenger/messages.h"
#include "messenger/operation.h"

/// Full-text search. A message is found when each word typed begins one of its words. It may take longer than
/// a window can wait, and so it runs on the messenger's threads.
namespace velmo::views {

/// Found messages of one chat, or of all but the secret ones, the newest first; from the cursor on to older
/// ones.
Operation<std::vector<MessageEntry>> search(const Messenger& messenger, std::string text,
                                            std::optional<std::string> conversation, std::size_t count,
                                            std::optional<MessageCursor> before = {});

/// The places of all found messages of one chat, the newest first and 2000 at most: to step through them.
Operation<std::vector<MessageCursor>> find_in_chat(const Messenger& messenger, std::string text,
                                                   std::string conversation);

} // namespace velmo::views
