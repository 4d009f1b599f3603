#pragma once
#include "messenger/messages.h"
#include "store/rows.h"

namespace velmo {

class MessengerState;

/// Messages as the window shows them, in the same order. Everything that belongs to them (names, reactions,
/// files, quoted messages) is read for all of them together. Runs in the caller's transaction.
sqlite::Result<std::vector<MessageEntry>> message_entries(const MessengerState& state, sqlite::Connection& db,
                                                          std::vector<MessageRow> messages);

} // namespace velmo
