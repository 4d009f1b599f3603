#pragma once
#include "core/statements.h"
#include "server/server.h"
#include "server/tests/test_client.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <functional>

namespace velmo::server::test {

/// A folder that is deleted with the test.
class TemporaryFolder {
public:
    TemporaryFolder() {
        std::string name = (std::filesystem::temp_directory_path() / "velmo-server-XXXXXX").string();
        path = ::mkdtemp(name.data());
    }
    ~TemporaryFolder() { std::filesystem::remove_all(path); }
    TemporaryFolder(const TemporaryFolder&) = delete;
    TemporaryFolder& operator=(const TemporaryFolder&) = delete;

    std::filesystem::path path;
};

/// A running server, and people who connect to it.
class ServerTest : public testing::Test {
protected:
    struct Person {
        Identity identity = new_identity();
        const AccountId& id = identity.account();
    };

    void SetUp() override { start(); }
    void start() {
        options.data = folder.path;
        auto started = Server::start(options);
        ASSERT_TRUE(started) << started.error();
        server = std::move(*started);
    }
    void restart() {
        server.reset();
        start();
    }

    /// Connects and signs in.
    TestClient connect(const Person& person) {
        TestClient client(server->port());
        EXPECT_EQ(client.sign_in(person.identity).text("t"), "ready");
        return client;
    }

    static json::Object watch(std::initializer_list<AccountId> accounts) {
        return {{"t", "watch"}, {"accounts", json::Array(accounts.begin(), accounts.end())}};
    }
    /// Connects somebody who watches these people. To anybody else, they seem to be offline.
    TestClient connect(const Person& person, std::initializer_list<AccountId> watched) {
        auto client = connect(person);
        client.send(watch(watched));
        client.sync();
        return client;
    }

    static json::Object message(const AccountId& to, std::string_view content, std::size_t size = 100) {
        return {{"t", "send"}, {"to", to}, {"kind", "msg"}, {"body", sealed(content, size)}};
    }

    TemporaryFolder folder;
    ServerOptions options;
    std::unique_ptr<Server> server;
    Person anna, ben, cleo;
};

} // namespace velmo::server::test
