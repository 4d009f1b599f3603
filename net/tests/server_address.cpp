#include "net/server_address.h"

#include <gtest/gtest.h>

namespace velmo::net {

TEST(ServerAddress, NamesTheHostOfAUrl) {
    struct {
        std::string_view url, host;
    } cases[] = {
        {"wss://Chat.Example.ORG/ws", "chat.example.org"},
        {"ws://192.168.1.20:5281/ws", "192.168.1.20:5273"},
        {"ws://localhost:5281/ws", "localhost:5273"},
        {"ws://127.0.0.1/ws", "127.0.0.1:5273"},
        {"ws://10.0.0.2:5281/ws", "10.0.0.2"},
        {"ws://localhost.example.org/ws", "localhost.example.org"},
        {"wss://192.168.example.org/ws", "192.168.example.org"},
        {"192.168.", "192.168."},
        {"wss://me@example.org:8443/ws?a=b#c", "example.org"},
        {"wss://example.org/me@elsewhere.org", "example.org"},
        {"example.org/ws", "example.org"},
        {"ws://[::1]:5281/ws", "[::1]"},
        {"", "localhost:5273"},
        {"wss:///ws", "localhost:5273"},
    };
    for (const auto& [url, host] : cases)
        EXPECT_EQ(normalize_server(url), host) << url;
}

TEST(ServerAddress, TakesAUrlApart) {
    struct {
        std::string_view url;
        ServerUrl parts;
    } cases[] = {
        {"ws://localhost:5281/ws", {false, "localhost", "5281", "localhost:5281", "/ws"}},
        {"wss://example.org/ws", {true, "example.org", "443", "example.org", "/ws"}},
        {"ws://example.org", {false, "example.org", "80", "example.org", "/"}},
        {"wss://example.org:8443?a=b/c#d", {true, "example.org", "8443", "example.org:8443", "/?a=b/c"}},
        {"WSS://example.org/ws", {false, "example.org", "80", "example.org", "/ws"}},
        {"ws://me@[::1]:5281/ws", {false, "::1", "5281", "[::1]:5281", "/ws"}},
        {"ws://[::1]/ws", {false, "::1", "80", "[::1]", "/ws"}},
    };
    for (const auto& [url, parts] : cases)
        EXPECT_EQ(parse_server_url(url), parts) << url;
}

TEST(ServerAddress, RefusesInvalidUrls) {
    struct {
        std::string_view url, error;
    } cases[] = {
        {"", "no host"},
        {"ws:///ws", "no host"},
        {"ws://[]:80/ws", "no host"},
        {"ws://example.org:0/ws", "invalid port"},
        {"ws://example.org:65536/ws", "invalid port"},
        {"ws://example.org:/ws", "invalid port"},
        {"ws://a:b:80/ws", "invalid port"},
        {"ws://example.org/ws\r\nCookie: x", "unexpected character in the address"},
    };
    for (const auto& [url, error] : cases)
        EXPECT_EQ(parse_server_url(url), std::unexpected(std::string(error))) << url;
}

TEST(ServerAddress, GivesTheWebsiteOfAServer) {
    struct {
        std::string_view server, website, host;
    } cases[] = {
        {"wss://10.0.0.2:443/ws", "https://10.0.0.2:443", "10.0.0.2"},
        {"ws://192.168.1.5:5281/ws", "http://192.168.1.5:5281", "192.168.1.5"},
        {"10.0.0.2:5273", "https://10.0.0.2:5273", "10.0.0.2"},
        {"WSS://example.org/ws", "http://example.org", "example.org"},
        {"wss://example.org?a=/b", "https://example.org", "example.org"},
        {"wss://example.org#a", "https://example.org", "example.org"},
        {"wss://example.org:abc/ws", "https://example.org:abc", "example.org"},
        {"ws://me@[::1]:5281/ws", "http://me@[::1]:5281", "::1"},
        {"", "https://", ""},
    };
    for (const auto& [server, website, host] : cases) {
        EXPECT_EQ(http_base_url(server), website) << server;
        EXPECT_EQ(host_of(server), host) << server;
    }
    EXPECT_EQ(parse_http_url("https://example.org/a"),
              (ServerUrl{true, "example.org", "443", "example.org", "/a"}));
}

} // namespace velmo::net
