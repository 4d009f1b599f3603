#include "net/tests/client_test.h"

#include <boost/asio/ssl/context.hpp>

namespace velmo::net {

TEST_F(NetClientTest, ChecksTheServersCertificate) {
    auto trusted = make_authority();
    struct {
        std::string_view host;
        Certificate certificate;
        bool accepted;
    } cases[] = {
        {"localhost", make_server_certificate(trusted, "DNS:localhost"), true},
        {"127.0.0.1", make_server_certificate(trusted, "IP:127.0.0.1"), true},
        {"localhost", make_server_certificate(trusted, "DNS:example.org"), false},
        {"127.0.0.1", make_server_certificate(trusted, "DNS:127.0.0.1"), false},
        {"localhost", make_server_certificate(trusted, "DNS:localhost", -1), false},
        {"localhost", make_server_certificate(make_authority(), "DNS:localhost"), false},
    };
    auto settings = short_times();
    settings.tls = [config = tls_config_for(trusted.pem())] { return config; };
    for (const auto& [host, certificate, accepted] : cases) {
        client =
            std::make_unique<NetClient>(pool.get_executor(), server.url("wss", host), identity, settings);
        client->start();
        auto peer = server.accept();
        ASSERT_EQ(peer.start_tls(certificate), accepted) << host;
        if (!accepted)
            continue;
        peer.upgrade();
        peer.log_in();
        EXPECT_THAT(events(3), testing::ElementsAre("connecting", "online", "ready"));
    }
}

TEST(Tls, TrustsTheSystemsCertificates) {
    auto* objects = X509_STORE_get0_objects(SSL_CTX_get_cert_store(tls_config()->native_handle()));
    std::vector<std::string> names;
    for (int i = 0; i < sk_X509_OBJECT_num(objects); ++i) {
        auto* subject = X509_get_subject_name(X509_OBJECT_get0_X509(sk_X509_OBJECT_value(objects, i)));
        char name[256] = "";
        X509_NAME_get_text_by_NID(subject, NID_commonName, name, sizeof name);
        names.emplace_back(name);
    }
    EXPECT_GT(names.size(), 100);
    EXPECT_THAT(names, testing::Contains("ISRG Root X1"));
    EXPECT_EQ(SSL_CTX_get_verify_mode(tls_config()->native_handle()), SSL_VERIFY_PEER);
}

} // namespace velmo::net
