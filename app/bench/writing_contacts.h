#pragma once
#include "core/identity.h"

#include <string>

namespace velmo::bench {

/// Lets contacts of a sample account write to its owner, each the same number of messages. Returns once the
/// server has accepted all of them.
void write_to(const AccountId& owner, const PublicKey& key, const std::string& server, int people,
              int messages_each);

} // namespace velmo::bench
