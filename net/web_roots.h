#pragma once
#include <string_view>

namespace velmo::net {

/// The certificate authorities of the public web, as PEM. The build generates them from Mozilla's list.
extern const std::string_view web_roots;

} // namespace velmo::net
