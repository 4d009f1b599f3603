#pragma once
#include "messenger/messages.h"
#include "store/rows.h"

#include <map>

namespace velmo {

class MessengerState;

/// Who has received or read these messages of the user, all from one conversation. Runs in the caller's
/// transaction.
sqlite::Result<std::map<std::string, MessageReceipts, std::less<>>>
load_receipts(const MessengerState& state, sqlite::Connection& db, std::string_view conversation,
              const std::vector<std::string>& messages);

} // namespace velmo
