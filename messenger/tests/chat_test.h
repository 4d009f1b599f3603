#pragma once
#include "messenger/messages.h"
#include "messenger/tests/user.h"
#include "server/server.h"

#include <gmock/gmock.h>

namespace velmo {

/// Ada and Ben are contacts on a server that a test can control. Neither is connected yet.
struct ChatTest : testing::Test {
    TemporaryFolder folder;
    std::unique_ptr<Server> server = Server::start({.data = folder.path()}).value();
    User ada{server->url()};
    User ben{server->url()};
    std::string chat;

    ChatTest() {
        introduce(ada, ben);
        chat = ada->state().direct_conversation(ben.account());
    }

    static void start(User& user) {
        user->start();
        user.expect<events::LinkState>([](auto& event) { return event.state == LinkState::Online; });
    }

    std::string send(User& user, std::string text) const {
        return operations::send_text(user, chat, {.text = std::move(text)}).wait().value();
    }
    /// Sends a text and waits until the other person has received it.
    std::string deliver(User& user, std::string text) const {
        auto message = send(user, std::move(text));
        const auto& other = &user == &ada ? ben : ada;
        EXPECT_TRUE(eventually([&] { return views::message(other.messenger(), message).has_value(); }));
        return message;
    }

    static std::string status_of(const User& user, const std::string& message) {
        const auto found = user.find<std::string>("SELECT status FROM message WHERE id = ?", message);
        return found.empty() ? "" : found.front();
    }
    std::vector<std::string> texts_of(const User& user) const {
        return user.find<std::string>("SELECT text FROM message WHERE conv = ? ORDER BY ts, id", chat);
    }
    /// The types of the envelopes in a user's outbox.
    static std::vector<std::string> waiting_of(const User& user) {
        return user.find<std::string>("SELECT CAST(envelope AS TEXT) ->> 'type' FROM outbox ORDER BY seq");
    }
};

} // namespace velmo
