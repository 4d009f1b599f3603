#pragma once
#include <memory>
#include <string_view>

namespace boost::asio::ssl {
class context;
}

namespace velmo {

using TlsConfig = boost::asio::ssl::context;

namespace net {

/// The rules by which this program trusts servers: TLS 1.2 or 1.3, and a certificate chain that leads to one
/// of the public authorities built into it. Certificates trusted by the system or its administrator don't
/// count. Created once and shared.
std::shared_ptr<TlsConfig> tls_config();

/// Like tls_config(), but with other authorities, given as PEM certificates.
std::shared_ptr<TlsConfig> tls_config_for(std::string_view roots);

} // namespace net
} // namespace velmo
