#pragma once
#include "core/statements.h"
#include "rtc/server_call.h"
#include "rtc/tests/caller.h"
#include "server/tests/test_client.h"

namespace velmo::rtc {

/// A person in a server call.
class Guest : public Person {
public:
    Guest(boost::asio::thread_pool& pool, std::string server, const Room& room, double pitch = 440,
          JoinProof host = {})
        : Person(pitch) {
        call = join_server_call(pool.get_executor(),
                                {.server = std::move(server),
                                 .room = room,
                                 .media = media,
                                 .name = "Singer of " + std::to_string(int(pitch)),
                                 .host = std::move(host)},
                                listener());
    }
    /// Waits until we are in the call, and returns our own id.
    std::string joined() { return expect<call_report::OwnId>().id; }

    std::unique_ptr<OngoingCall> call;
};

struct ServerCallTest : CallTest {
    /// Opens the room in the host's name.
    void SetUp() override {
        // The host never has to join, however long a busy machine takes.
        server->hooks().set_limit("host_return_ms", 600'000);
        open_room();
    }
    void open_room() {
        server::test::TestClient account(server->port());
        account.sign_in(host);
        const auto proof = sign_join(room, account.nonce());
        ASSERT_EQ(
            account.outcome({{"t", "call-new"}, {"room", room.id}, {"pub", proof.pub}, {"sig", proof.sig}}),
            "ok");
    }
    JoinProof host_proof() const {
        return [host = host, id = room.id](std::string_view nonce) {
            return sign_statement(host, host_statement(id, nonce));
        };
    }

    const Identity host = Identity::from_keys(Secret<32>::random(), Secret<32>::random());
};

/// Whether another participant can be heard for most of the next three seconds. A busy machine may lose some
/// sound.
inline bool hears_on(Guest& guest) {
    guest.forget_reports();
    int heard = 0;
    for (int i = 0; i < 15; ++i)
        heard += std::ranges::any_of(guest.expect<call_report::Levels>().peers,
                                     [](const auto& peer) { return peer.second > 0.5; });
    return heard > 5;
}

} // namespace velmo::rtc
