#pragma once
#include <openssl/ssl.h>

#include <memory>
#include <string>

namespace velmo::net {

/// A certificate with its key, created for one test run.
struct Certificate {
    std::shared_ptr<X509> x509;
    std::shared_ptr<EVP_PKEY> key;

    std::string pem() const;
};

/// A self-signed authority.
Certificate make_authority();

/// A server's certificate. The name is written as in OpenSSL's configuration: "DNS:localhost",
/// "IP:127.0.0.1".
Certificate make_server_certificate(const Certificate& authority, const std::string& name, int days_left = 1);

} // namespace velmo::net
