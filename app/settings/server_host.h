#pragma once
#include <optional>
#include <string>
#include <string_view>

/// The address of the account server, as people type it and as they see it.
namespace velmo {

/// The host in what somebody typed or pasted, in lower case; none when there is no host in it.
std::optional<std::string> normalise_host_input(std::string_view typed);

/// The host of a full address.
std::string server_host_label(std::string_view address);

/// The full address for what the user once typed. Without a host in it, that of the built-in server.
std::string server_url_of(std::string_view typed_host);

} // namespace velmo
