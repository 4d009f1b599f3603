#pragma once
#include "app/settings/prefs.h"
#include "store/store.h"

namespace velmo::prefs {

/// Moves settings that older versions kept in the prefs file into the encrypted account. Returns false if the
/// account couldn't save them; they must then stay in the file until the next start.
bool move_into_account(const Prefs& prefs, Store& store);

} // namespace velmo::prefs
