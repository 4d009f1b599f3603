#pragma once
#include "messenger/samples/sample_account.h"

#include <string>

namespace velmo::samples {

struct GroupSize {
    int people = 50; ///< the user, who owns the group, and contacts from the sample account
    int messages = 100'000;
    int changes = 20'000; ///< votes, edits and deletions
};

/// Adds a group in which people have talked and voted for years to a sample account with that many contacts.
/// Everything is signed, and everybody has read what the user wrote. Returns the group's id.
Result<std::string> add_group(Store& store, GroupSize size = {});

} // namespace velmo::samples
