#include "server/media/dtls.h"

#include "core/verify.h"
#include "server/media/big_endian.h"

#include <fmt/format.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509.h>

namespace velmo::forwarding {

namespace {

constexpr std::size_t record_header = 13;
constexpr long largest_datagram = 1200;

struct FreeCertificate {
    void operator()(X509* certificate) const { X509_free(certificate); }
    void operator()(EVP_PKEY* key) const { EVP_PKEY_free(key); }
};
using CertificatePointer = std::unique_ptr<X509, FreeCertificate>;
using KeyPointer = std::unique_ptr<EVP_PKEY, FreeCertificate>;

std::string fingerprint_of(const X509& certificate) {
    ByteArray<32> digest{};
    unsigned size = 0;
    X509_digest(&certificate, EVP_sha256(), digest.data(), &size);
    return fmt::format("sha-256 {:02X}", fmt::join(digest, ":"));
}

/// Self-signed, and valid for ten years from yesterday.
CertificatePointer make_certificate(EVP_PKEY& key) {
    CertificatePointer certificate(X509_new());
    X509_set_version(certificate.get(), 2);
    ASN1_INTEGER_set(X509_get_serialNumber(certificate.get()), 1);
    X509_gmtime_adj(X509_getm_notBefore(certificate.get()), -86'400);
    X509_gmtime_adj(X509_getm_notAfter(certificate.get()), 86'400L * 3650);
    X509_set_pubkey(certificate.get(), &key);
    auto* name = X509_get_subject_name(certificate.get());
    X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC, reinterpret_cast<const unsigned char*>("velmo"), -1,
                               -1, 0);
    X509_set_issuer_name(certificate.get(), name);
    VERIFY(X509_sign(certificate.get(), &key, EVP_sha256()) > 0);
    return certificate;
}

} // namespace

void Certificate::Free::operator()(ssl_ctx_st* context) const { SSL_CTX_free(context); }
void Dtls::Free::operator()(ssl_st* session) const { SSL_free(session); }

Certificate::Certificate() : m_context(SSL_CTX_new(DTLS_server_method())) {
    const KeyPointer key(EVP_EC_gen("P-256"));
    VERIFY(m_context && key);
    const auto certificate = make_certificate(*key);
    auto* context = m_context.get();
    VERIFY(SSL_CTX_use_certificate(context, certificate.get()) == 1 &&
           SSL_CTX_use_PrivateKey(context, key.get()) == 1 &&
           SSL_CTX_set_tlsext_use_srtp(context, "SRTP_AES128_CM_SHA1_80") == 0);
    // Participants use self-signed certificates; their fingerprint is compared after the handshake.
    SSL_CTX_set_verify(context, SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT,
                       [](int, X509_STORE_CTX*) { return 1; });
    m_fingerprint = fingerprint_of(*certificate);
}

Dtls::Dtls(const Certificate& certificate, Send send)
    : m_session(SSL_new(certificate.m_context.get())), m_send(std::move(send)) {
    auto* session = m_session.get();
    VERIFY(session);
    auto* in = BIO_new(BIO_s_mem());
    auto* out = BIO_new(BIO_s_mem());
    BIO_set_mem_eof_return(in, -1);
    BIO_set_mem_eof_return(out, -1);
    SSL_set_bio(session, in, out);
    SSL_set_options(session, SSL_OP_NO_QUERY_MTU);
    SSL_set_mtu(session, largest_datagram);
    SSL_set_accept_state(session);
    // By default, the library waits a whole second before it repeats anything.
    DTLS_set_timer_cb(session,
                      [](SSL*, unsigned last) { return last ? std::min(last * 2, 1'000'000U) : 100'000U; });
}

void Dtls::receive(ByteView datagram, const std::function<void(ByteView)>& hand_on) {
    auto* session = m_session.get();
    BIO_write(SSL_get_rbio(session), datagram.data(), static_cast<int>(datagram.size()));
    ByteArray<4096> message;
    for (int size = 0; (size = SSL_read(session, message.data(), message.size())) > 0;)
        hand_on(ByteView(message).first(static_cast<std::size_t>(size)));
    ERR_clear_error();
    // This continues after the handshake: if its last messages were lost, the other side asks for them here.
    flush();
}

void Dtls::send(ByteView message) {
    if (is_established())
        SSL_write(m_session.get(), message.data(), static_cast<int>(message.size()));
    ERR_clear_error();
    flush();
}

void Dtls::repeat() {
    if (!is_established() && DTLSv1_handle_timeout(m_session.get()) > 0)
        flush();
    ERR_clear_error();
}

/// Sends one datagram for each record.
void Dtls::flush() {
    auto* out = SSL_get_wbio(m_session.get());
    std::uint8_t* data = nullptr;
    const auto waiting = BIO_get_mem_data(out, &data);
    ByteView rest(data, static_cast<std::size_t>(std::max(waiting, 0L)));
    while (rest.size() >= record_header) {
        const auto size = std::min(rest.size(), record_header + read_u16(rest, 11));
        m_send(rest.first(size));
        rest = rest.subspan(size);
    }
    BIO_reset(out);
}

bool Dtls::is_established() const { return SSL_is_init_finished(m_session.get()); }

std::string Dtls::peer_fingerprint() const {
    const CertificatePointer certificate(SSL_get1_peer_certificate(m_session.get()));
    return certificate ? fingerprint_of(*certificate) : std::string();
}

Dtls::Keys Dtls::media_keys() const {
    constexpr std::string_view label = "EXTRACTOR-dtls_srtp";
    constexpr std::size_t key = 16, salt = 14;
    Secret<2 * (key + salt)> material; // both keys, then both salts
    VERIFY(SSL_export_keying_material(m_session.get(), material.data(), material.size(), label.data(),
                                      label.size(), nullptr, 0, 0) == 1);
    const auto side = [&](std::size_t index) {
        Secret<key + salt> secret;
        std::copy_n(material.data() + index * key, key, secret.data());
        std::copy_n(material.data() + 2 * key + index * salt, salt, secret.data() + key);
        return secret;
    };
    return {.member = side(0), .server = side(1)};
}

} // namespace velmo::forwarding
