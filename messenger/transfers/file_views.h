#pragma once
#include "messenger/messages.h"
#include "store/sqlite.h"

#include <map>
#include <string>

namespace velmo {

class MessengerState;

/// Files as the window shows them, by id. The list of ids is a parameter made by id_list(). Runs in the
/// caller's transaction.
sqlite::Result<std::map<std::string, FileView>> file_views(const MessengerState& state,
                                                           sqlite::Connection& db, const std::string& ids);

} // namespace velmo
