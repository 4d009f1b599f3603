#pragma once
#include <memory>
#include <string_view>

namespace boost::asio::ssl {
class context;
}

namespace velmo {

using TlsConfig = boost::asio::ssl::context;

namespace net {

/// How this program trusts servers: TLS 1.2 and 1.3, and a chain that leads to one of the public web roots
/// built into it. What the system or its administrator trusts doesn't count. Made once and shared.
std::shared_ptr<TlsConfig> tls_config();

/// The same with other roots, given as PEM certificates.
std::shared_ptr<TlsConfig> tls_config_for(std::string_view roots);

} // namespace net
} // namespace velmo
