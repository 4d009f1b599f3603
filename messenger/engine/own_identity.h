#pragma once
#include "core/identity.h"
#include "messenger/error.h"

namespace velmo {

class Store;

/// Reads the account's keys. In an empty store, creates them and the secret of the contact link. Damaged keys
/// are an error, since new ones would make it a different account.
Result<Identity> open_identity(Store& store);

} // namespace velmo
