#pragma once
#include <optional>
#include <string>
#include <string_view>

/// Converts between the account server's full address and the host that people type and see.
namespace velmo {

/// Extracts the host from what somebody typed or pasted, in lower case. Returns nothing if there is no host
/// in it.
std::optional<std::string> normalise_host_input(std::string_view typed);

/// Returns the host of a full address.
std::string server_host_label(std::string_view address);

/// Returns the full address for a typed host, or that of the built-in server if the text contains no host.
std::string server_url_of(std::string_view typed_host);

} // namespace velmo
