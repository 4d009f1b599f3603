#include "net/tls.h"

#include "core/verify.h"
#include "net/web_roots.h"

#include <boost/asio/ssl/context.hpp>
#include <openssl/pem.h>

namespace velmo::net {

std::shared_ptr<TlsConfig> tls_config_for(std::string_view roots) {
    auto config = std::make_shared<TlsConfig>(TlsConfig::tls_client);
    auto* context = config->native_handle();
    SSL_CTX_set_min_proto_version(context, TLS1_2_VERSION);
    SSL_CTX_set_verify(context, SSL_VERIFY_PEER, nullptr);

    std::unique_ptr<BIO, decltype(&BIO_free)> text(
        BIO_new_mem_buf(roots.data(), static_cast<int>(roots.size())), BIO_free);
    VERIFY(text);
    auto* store = SSL_CTX_get_cert_store(context);
    while (std::unique_ptr<X509, decltype(&X509_free)> root{
        PEM_read_bio_X509(text.get(), nullptr, nullptr, nullptr), X509_free})
        VERIFY(X509_STORE_add_cert(store, root.get()) == 1);
    ERR_clear_error(); // reaching the end of the text counts as an error, too
    return config;
}

std::shared_ptr<TlsConfig> tls_config() {
    static const auto config = tls_config_for(web_roots);
    return config;
}

} // namespace velmo::net
