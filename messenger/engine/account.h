#pragma once
#include "core/identity.h"
#include "messenger/error.h"

namespace velmo {

class Store;

/// The account's keys; makes them, and the secret of its contact link, in an empty store. Keys that are there
/// but damaged are an error: new ones would be another account.
Result<Identity> open_identity(Store& store);

} // namespace velmo
