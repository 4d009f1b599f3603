/*
 * Creates keys and certificates for tests of TLS with OpenSSL. make() fills in and signs a
 * certificate, with its own key or with that of an authority, so make_authority() has to come
 * before make_server_certificate(). pem() returns the certificate as text, without the key.
 */
#include "net/tests/certificate.h"

#include "core/verify.h"

#include <openssl/pem.h>
#include <openssl/x509v3.h>

namespace velmo::net {
namespace {

void add_extension(X509* certificate, X509* issuer, int id, const std::string& value) {
    X509V3_CTX context;
    X509V3_set_ctx(&context, issuer, certificate, nullptr, nullptr, 0);
    auto* extension = X509V3_EXT_conf_nid(nullptr, &context, id, value.c_str());
    VERIFY(extension && X509_add_ext(certificate, extension, -1) == 1);
    X509_EXTENSION_free(extension);
}

Certificate make(const Certificate* authority, const char* subject, int days_left, int extension,
                 const std::string& value) {
    Certificate made{{X509_new(), X509_free}, {EVP_EC_gen("P-256"), EVP_PKEY_free}};
    auto* x509 = made.x509.get();
    // Without an authority, the certificate is its own issuer: it gets its own subject as issuer
    // and is signed with its own key.
    const auto& issuer = authority ? *authority : made;
    static long serial = 0;

    // Versions count from zero: 2 means version 3, which extensions need.
    X509_set_version(x509, 2);
    ASN1_INTEGER_set(X509_get_serialNumber(x509), ++serial);
    constexpr long day = 24L * 60 * 60;
    // The early start allows expired certificates: with days_left = -1 the end is yesterday, still
    // after the start.
    X509_gmtime_adj(X509_getm_notBefore(x509), -10 * day);
    X509_gmtime_adj(X509_getm_notAfter(x509), days_left * day);
    X509_set_pubkey(x509, made.key.get());
    X509_NAME_add_entry_by_txt(X509_get_subject_name(x509), "CN", MBSTRING_ASC,
                               reinterpret_cast<const unsigned char*>(subject), -1, -1, 0);
    X509_set_issuer_name(x509, X509_get_subject_name(issuer.x509.get()));
    add_extension(x509, issuer.x509.get(), extension, value);
    // Comes last because the signature covers all the fields set above.
    VERIFY(X509_sign(x509, issuer.key.get(), EVP_sha256()) > 0);
    return made;
}

} // namespace

std::string Certificate::pem() const {
    std::unique_ptr<BIO, decltype(&BIO_free)> out(BIO_new(BIO_s_mem()), BIO_free);
    PEM_write_bio_X509(out.get(), x509.get());
    char* text = nullptr;
    // The text belongs to the BIO and is copied into the result before that is freed.
    auto size = BIO_get_mem_data(out.get(), &text);
    return {text, static_cast<std::size_t>(size)};
}

Certificate make_authority() {
    return make(nullptr, "Test authority", 1, NID_basic_constraints, "critical,CA:TRUE");
}

Certificate make_server_certificate(const Certificate& authority, const std::string& name, int days_left) {
    return make(&authority, "Test server", days_left, NID_subject_alt_name, name);
}

} // namespace velmo::net
