#pragma once
#include "messenger/polls.h"
#include "store/rows.h"

#include <map>

namespace velmo {

/// The polls among these messages with their votes, by message id. Runs in the caller's transaction.
sqlite::Result<std::map<std::string, PollView, std::less<>>>
load_polls(sqlite::Connection& db, const AccountId& own, const std::vector<MessageRow>& messages);

} // namespace velmo
