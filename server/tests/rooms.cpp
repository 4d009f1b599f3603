#include "core/base64url.h"
#include "core/room.h"
#include "net/tests/scripted_server.h"
#include "server/tests/fixture.h"
#include "server/tests/test_http.h"

#include <thread>

namespace velmo::server::test {

namespace {

json::Object to_json(const StatementProof& proof) { return {{"pub", proof.pub}, {"sig", proof.sig}}; }

/// The first frame of somebody who knows the room.
json::Object join(const TestClient& client, const Room& room, std::string_view peer,
                  const Identity* owner = nullptr) {
    auto proof = sign_join(room, client.nonce());
    json::Object frame{
        {"t", "join"}, {"room", room.id}, {"peer", peer}, {"pub", proof.pub}, {"sig", proof.sig}};
    if (owner)
        frame.set("place", to_json(sign_statement(*owner, place_statement(room.id, client.nonce()))));
    return frame;
}

json::Object join_call(const TestClient& client, const Room& room, std::string_view peer,
                       const Identity* host = nullptr, const Identity* owner = nullptr) {
    auto frame = join(client, room, peer, owner);
    frame.set("kind", "server");
    frame.set("name", "Name of " + std::string(peer));
    if (host)
        frame.set("host", to_json(sign_statement(*host, host_statement(room.id, client.nonce()))));
    return frame;
}

json::Object claims_of(std::string_view token) {
    const auto start = token.find('.') + 1;
    const auto claims = b64url_decode(token.substr(start, token.rfind('.') - start)).value_or(Bytes());
    return json::parse_object(text_of(claims)).value_or(json::Object());
}

} // namespace

class Rooms : public ServerTest {
protected:
    /// Connects and joins; the answers haven't been read yet.
    TestClient join_as(std::string_view peer, const Identity* owner = nullptr) {
        TestClient client(server->port());
        client.send(join(client, room, peer, owner));
        return client;
    }
    TestClient join_call_as(std::string_view peer, const Identity* host = nullptr,
                            const Identity* owner = nullptr) {
        TestClient client(server->port());
        client.send(join_call(client, room, peer, host, owner));
        return client;
    }

    Room room = Room::generate(false);
};

TEST_F(Rooms, PeersFindEachOtherAndExchangeSignals) {
    auto first = join_as("a");
    EXPECT_EQ(json::write(first.next()), R"({"t":"welcome","peer":"a","peers":[]})");
    auto second = join_as("b");
    EXPECT_EQ(json::write(second.next()), R"({"t":"welcome","peer":"b","peers":["a"]})");
    EXPECT_EQ(json::write(first.next()), R"({"t":"peer-join","peer":"b"})");

    second.send({{"t", "signal"}, {"to", "a"}, {"data", "sealed"}});
    EXPECT_EQ(json::write(first.next()), R"({"t":"signal","from":"b","data":"sealed"})");

    auto third = join_as("c"), fourth = join_as("d"), fifth = join_as("e");
    EXPECT_EQ(json::write(fifth.next()), R"({"t":"full"})");
    second.vanish();
    EXPECT_EQ(first.next().text("t"), "peer-join");
    EXPECT_EQ(first.next().text("t"), "peer-join");
    EXPECT_EQ(json::write(first.next()), R"({"t":"peer-leave","peer":"b"})");
}

TEST_F(Rooms, OnlyItsOwnerCanTakeAPlaceAgain) {
    auto first = join_as("a", &anna.identity), old = join_as("b");
    EXPECT_EQ(first.next().text("t"), "welcome");
    EXPECT_EQ(join_as("a").next().text("code"), "auth");
    EXPECT_EQ(join_as("a", &ben.identity).next().text("code"), "auth");
    auto again = join_as("a", &anna.identity);
    EXPECT_EQ(again.next().text("t"), "welcome");
    EXPECT_TRUE(first.is_ended());

    // Older clients have no key to show.
    EXPECT_EQ(join_as("b").next().text("t"), "welcome");
}

TEST_F(Rooms, RefusePeopleWithoutTheRoomsKey) {
    TestClient client(server->port());
    auto frame = join(client, Room::generate(false), "a");
    frame.set("room", room.id);
    client.send(frame);
    EXPECT_EQ(json::write(client.next()), R"({"t":"error","code":"auth"})");
    EXPECT_TRUE(client.is_ended());
}

/// A call that Anna has opened.
class Calls : public Rooms {
protected:
    Calls() { options.media = MediaServer{livekit.url(), "key", "secret"}; }
    void SetUp() override {
        Rooms::SetUp();
        open_call();
    }
    void open_call() {
        TestClient account(server->port());
        EXPECT_EQ(account.sign_in(anna.identity).object("limits")->flag("host_calls"), true);
        auto proof = sign_join(room, account.nonce());
        EXPECT_EQ(
            account.outcome({{"t", "call-new"}, {"room", room.id}, {"pub", proof.pub}, {"sig", proof.sig}}),
            "ok");
    }

    /// Reads "welcome" and returns "lk".
    static json::Object admission(TestClient& client) {
        EXPECT_EQ(client.next().text("t"), "welcome");
        return client.next();
    }

    /// The next order that reaches the media server, which never answers.
    void expect_order(std::string_view order, const json::Object& details, std::string_view right) {
        auto peer = livekit.accept();
        const auto head = peer.read_head();
        EXPECT_TRUE(head.starts_with("POST /twirp/livekit.RoomService/" + std::string(order) + " ")) << head;
        EXPECT_EQ(peer.read_bytes(json::write(details).size()), json::write(details));
        constexpr std::string_view before = "Bearer ";
        const auto token = head.substr(head.find(before) + before.size());
        const json::Object rights{{"room", details.text("room")}, {std::string(right), true}};
        EXPECT_EQ(json::write(*claims_of(token.substr(0, token.find('\r'))).object("video")),
                  json::write(rights));
    }

    net::ScriptedServer livekit;
};

TEST_F(Calls, AdmitPeopleToTheMediaServer) {
    auto host = join_call_as("a", &anna.identity);
    auto admitted = admission(host);
    EXPECT_EQ(admitted.text("url"), livekit.url());
    EXPECT_EQ(admitted.flag("host"), true);
    const auto claims = claims_of(admitted.text("token").value_or(""));
    EXPECT_EQ(claims.text("iss"), "key");
    EXPECT_EQ(claims.text("sub"), "a");
    EXPECT_EQ(claims.text("name"), "Name of a");
    EXPECT_EQ(json::write(*claims.object("video")), R"({"room":")" + room.id + R"(","roomJoin":true})");

    // Somebody else's proof doesn't make them the host.
    auto guest = join_call_as("b", &ben.identity);
    EXPECT_EQ(admission(guest).flag("host"), false);
    EXPECT_EQ(guest.outcome({{"t", "call-end"}}), "not_allowed");
}

TEST_F(Calls, TheHostLocksThemRemovesPeopleAndEndsThem) {
    auto host = join_call_as("a", &anna.identity);
    admission(host);
    auto guest = join_call_as("b", nullptr, &ben.identity), other = join_call_as("c");
    admission(guest);
    admission(other);
    EXPECT_EQ(host.ask({{"t", "call-lock"}, {"locked", true}}).text("t"), "call-ack");
    // A locked call can't be joined with a new id, nor with that of somebody who is in it.
    for (std::string_view id : {"d", "a", "b", "c"})
        EXPECT_EQ(join_call_as(id, nullptr, &anna.identity).next().text("code"), "locked") << id;

    // Somebody who returns gets their old place.
    auto again = join_call_as("b", nullptr, &ben.identity);
    admission(again);
    EXPECT_TRUE(guest.is_ended());

    EXPECT_EQ(host.outcome({{"t", "call-kick"}, {"peer", "b"}}), "ok");
    EXPECT_EQ(again.next().text("reason"), "removed");
    EXPECT_TRUE(again.is_ended());
    EXPECT_EQ(host.outcome({{"t", "call-end"}}), "ok");
    EXPECT_EQ(json::write(other.next()), R"({"t":"peer-leave","peer":"b"})");
    EXPECT_EQ(other.next().text("reason"), "ended");
    EXPECT_EQ(join_call_as("e").next().text("code"), "not_found");
}

TEST_F(Calls, HaveTheMediaServerCutPeopleOff) {
    expect_order("DeleteRoom", {{"room", ""}}, "roomCreate"); // Only tries whether it can be reached.
    auto host = join_call_as("a", &anna.identity), guest = join_call_as("b");
    admission(host);
    admission(guest);
    EXPECT_EQ(host.outcome({{"t", "call-kick"}, {"peer", "b"}}), "ok");
    EXPECT_EQ(guest.next().text("reason"), "removed");
    expect_order("RemoveParticipant", {{"room", room.id}, {"identity", "b"}}, "roomAdmin");
    EXPECT_EQ(host.outcome({{"t", "call-end"}}), "ok");
    expect_order("DeleteRoom", {{"room", room.id}}, "roomCreate");
}

TEST_F(Calls, EndWhenTheirHostStaysAway) {
    server->hooks().set_limit("host_return_ms", 200);
    auto guest = join_call_as("b");
    admission(guest);
    auto host = join_call_as("a", &anna.identity);
    admission(host);
    guest.next();
    host.vanish();
    EXPECT_EQ(guest.next().text("t"), "peer-leave");
    auto back = join_call_as("a", &anna.identity);
    admission(back);
    guest.next();
    EXPECT_TRUE(guest.hears_nothing(300ms));
    back.vanish();
    guest.next();
    EXPECT_EQ(guest.next().text("reason"), "host_gone");
}

TEST_F(Calls, DontWaitLongerForTheirHostWhenGuestsComeAndGo) {
    server->hooks().set_limit("host_return_ms", 300);
    auto host = join_call_as("a", &anna.identity);
    admission(host);
    host.vanish();
    for (int i = 0; i < 12; ++i) {
        join_call_as("b").vanish();
        std::this_thread::sleep_for(50ms);
    }
    EXPECT_EQ(join_call_as("c").next().text("code"), "not_found");
}

/// A call that this server hosts itself.
class HeldCalls : public Calls {
protected:
    HeldCalls() { options.media.reset(); }

    bool opens_call(std::string_view token) const {
        const auto path = "/rtc/validate?access_token=" + std::string(token);
        return http(server->call_signal_port(), "GET", path).status == 200;
    }
    /// Returns once the token is refused.
    void expect_refusal(std::string_view token) const {
        while (opens_call(token))
            std::this_thread::sleep_for(10ms);
    }
};

TEST_F(HeldCalls, AdmitOnlyHoldersOfAValidToken) {
    auto host = join_call_as("a", &anna.identity);
    const auto host_way = admission(host);
    EXPECT_EQ(host_way.text("url"), "ws://127.0.0.1:" + std::to_string(server->call_signal_port()));
    auto guest = join_call_as("b");
    const auto guest_way = admission(guest);
    EXPECT_TRUE(opens_call(*host_way.text("token")));
    EXPECT_TRUE(opens_call(*guest_way.text("token")));
    EXPECT_FALSE(opens_call("nonsense"));
    const auto foreign = MediaServer{"", "velmo-server", "secret"}.token(room.id, "b", "", 4'000'000'000);
    EXPECT_FALSE(opens_call(foreign)) << "signed by somebody else";

    // This applies even if their connection here has broken in the meantime.
    EXPECT_TRUE(server->hooks().drop("b", ServerHooks::Ending::Cut));
    EXPECT_TRUE(guest.is_ended());
    EXPECT_TRUE(opens_call(*guest_way.text("token")));
    EXPECT_EQ(host.outcome({{"t", "call-kick"}, {"peer", "b"}}), "ok");
    expect_refusal(*guest_way.text("token"));
    EXPECT_TRUE(opens_call(*host_way.text("token")));
    EXPECT_EQ(host.outcome({{"t", "call-end"}}), "ok");
    expect_refusal(*host_way.text("token"));
}

} // namespace velmo::server::test
