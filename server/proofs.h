#pragma once
#include "core/identity.h"
#include "core/json.h"

#include <optional>
#include <string_view>

namespace velmo::server {

/// The id of the account or room whose key signed the statement, given as {"pub", "sig"} within a frame.
/// Returns nothing if the proof is missing or invalid.
std::optional<std::string> signer_of(const json::Object* proof, std::string_view statement);

} // namespace velmo::server
