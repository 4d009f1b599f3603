#pragma once
#include "app/settings/prefs.h"
#include "store/store.h"

namespace velmo::prefs {

/// Moves into the encrypted account what older versions kept in the file beside it. False when the account
/// didn't take it: then it has to stay in the file until the next start.
bool move_into_account(const Prefs& prefs, Store& store);

} // namespace velmo::prefs
