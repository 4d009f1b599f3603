#include "rtc/signaling_frames.h"

#include "rtc/signaling.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <array>

namespace velmo::rtc {
namespace {

std::string amount(const std::optional<std::int64_t>& value) {
    return value ? std::to_string(*value) : "none";
}

/// Describes an event in a few words.
struct Describe {
    std::string operator()(const room_event::State& event) const {
        return std::array{"connecting", "joined", "closed", "unauthorized", "full"}[int(event.state)];
    }
    std::string operator()(const room_event::Welcome& event) const {
        return fmt::format("welcome {} {}", event.peer, event.peers.size());
    }
    std::string operator()(const room_event::PeerJoined& event) const { return "joined " + event.peer; }
    std::string operator()(const room_event::PeerLeft& event) const { return "left " + event.peer; }
    std::string operator()(const room_event::Signal& event) const {
        return fmt::format("signal {} {}", event.from, write_signal_payload(event.payload));
    }
    std::string operator()(const room_event::Relay& event) const {
        return fmt::format("relay {} {}", event.credentials.urls.size(), event.credentials.username);
    }
    std::string operator()(const room_event::RelayOff& event) const { return "relay off " + event.reason; }
    std::string operator()(const room_event::RelayWarning& event) const {
        return fmt::format("relay warning {} {}", event.reason, amount(event.amount));
    }
    std::string operator()(const room_event::MediaRoom& event) const {
        return fmt::format("media {} {} {}", event.url, event.token, event.host);
    }
    std::string operator()(const room_event::RoomClosed& event) const {
        return "room closed " + event.reason;
    }
    std::string operator()(const room_event::CallWarning& event) const {
        return fmt::format("call warning {} {}", event.reason, amount(event.amount));
    }
    std::string operator()(const room_event::CallAck& event) const {
        return "ack " + json::write(event.frame);
    }
    std::string operator()(const room_event::Error& event) const { return "error " + event.code; }
};

TEST(SignalingFrames, AreReadAsEvents) {
    struct Case {
        std::string_view frame;
        std::vector<std::string> events;
    };
    const Case cases[] = {
        {R"({"t":"welcome","peers":["a",7,"b"]})", {"joined", "welcome  2"}},
        {R"({"t":"welcome","peer":"me","relay":{"urls":["u"],"username":"n","credential":"c"}})",
         {"relay 1 n", "joined", "welcome me 0"}},
        {R"({"t":"welcome","relay":{"urls":"u","username":"n","credential":"c"}})", {"joined", "welcome  0"}},
        {R"({"t":"relay","urls":["u","v"],"username":"n","credential":"c"})", {"relay 2 n"}},
        {R"({"t":"relay","urls":["u"],"username":"n"})", {}},
        {R"({"t":"relay-off"})", {"relay off ended"}},
        {R"({"t":"relay-off","reason":""})", {"relay off "}},
        {R"({"t":"relay-warning","reason":"traffic_out","minutes":3,"seconds":40})",
         {"relay warning traffic_out 3"}},
        {R"({"t":"relay-warning","minutes":null,"seconds":40})", {"relay warning  none"}},
        {R"({"t":"call-warning","seconds":2.5})", {"call warning  none"}},
        {R"({"t":"call-warning","seconds":2})", {"call warning  2"}},
        {R"({"t":"full"})", {"full"}},
        {R"({"t":"error"})", {"error error"}},
        {R"({"t":"error","code":"auth"})", {"unauthorized", "error auth"}},
        {R"({"t":"peer-join","peer":"a"})", {"joined a"}},
        {R"({"t":"peer-join"})", {}},
        {R"({"t":"peer-leave","peer":"a"})", {"left a"}},
        {R"({"t":"peer-leave","peer":1})", {}},
        {R"({"t":"welcome","peers":["ffffffff01234567","a"]})", {"joined", "welcome  1"}}, // only a visitor
        {R"({"t":"peer-join","peer":"ffffffff01234567"})", {}},
        {R"({"t":"peer-leave","peer":"ffffffff01234567"})", {}},
        {R"({"t":"lk","url":"u","token":"t","host":"yes"})", {"media u t false"}},
        {R"({"t":"lk","url":"u"})", {}},
        {R"({"t":"room-closed"})", {"room closed ended"}},
        {R"({"t":"call-ack","rid":"r"})", {R"(ack {"t":"call-ack","rid":"r"})"}},
        {R"({"t":"hello","nonce":"n"})", {}},
        {R"({"t":"Full"})", {}},
        {R"({"t":1})", {}},
    };
    const auto room = Room::generate(false);
    for (const auto& [frame, expected] : cases) {
        std::vector<std::string> events;
        for (const auto& event : read_room_frame(json::parse_object(frame).value(), room, "me"))
            events.push_back(std::visit(Describe(), event));
        EXPECT_EQ(events, expected) << frame;
    }
}

TEST(SignalingFrames, SignalsOpenForTheirRecipient) {
    const auto room = Room::generate(false);
    const SignalPayload payload{.candidate = IceCandidate{.candidate = "c", .sdp_mid = "0"},
                                .channel = "music-tx"};
    auto frame = signal_frame(room, "anna", "ben", payload);
    EXPECT_EQ(frame.text("to"), "ben");
    frame.set("from", "anna"); // as forwarded by the server
    const auto events = read_room_frame(frame, room, "ben");
    ASSERT_EQ(events.size(), 1u);
    EXPECT_EQ(std::get<room_event::Signal>(events[0]).payload, payload);

    EXPECT_TRUE(read_room_frame(frame, room, "cleo").empty());
    EXPECT_TRUE(read_room_frame(frame, Room::generate(false), "ben").empty());
    frame.set("data", seal_signal(room, "anna", "ben", "no payload"));
    EXPECT_TRUE(read_room_frame(frame, room, "ben").empty());

    const auto visitor = visitor_id();
    frame = signal_frame(room, visitor, "ben", payload);
    frame.set("from", visitor);
    EXPECT_TRUE(read_room_frame(frame, room, "ben").empty());
}

TEST(SignalingFrames, JoiningProvesWhoKnowsWhat) {
    const auto room = Room::generate(false);
    const auto proves = [](std::string_view nonce) { return StatementProof{"k", std::string(nonce)}; };
    const auto plain = join_frame("n", room, "me", {});
    EXPECT_TRUE(verify_statement({std::string(*plain.text("pub")), std::string(*plain.text("sig"))},
                                 join_statement(room.id, "n")));
    auto full = join_frame("n", room, "me", {"Ann", proves, proves, true});
    full.set("pub", "p");
    full.set("sig", "s");
    EXPECT_EQ(json::write(full), R"({"t":"join","room":")" + room.id +
                                     R"(","peer":"me","pub":"p","sig":"s","kind":"server","name":"Ann",)"
                                     R"("host":{"pub":"k","sig":"n"},"sponsor":{"pub":"k","sig":"n"}})");
    EXPECT_EQ(plain.members().size(), 5u);

    const auto key = Secret<32>::random();
    const auto own = join_frame("n", room, "me", {.place_key = key});
    const auto* place = own.object("place");
    ASSERT_TRUE(place);
    EXPECT_EQ(verify_statement({std::string(*place->text("pub")), std::string(*place->text("sig"))},
                               place_statement(room.id, "n")),
              signing_public_key(key));
}

TEST(SignalPayload, ReadsWhatItWrites) {
    const SignalPayload offer{.description = SessionDescription{"offer", "v=0\r\n"}, .channel = "music-tx"};
    EXPECT_EQ(write_signal_payload(offer), R"({"desc":{"type":"offer","sdp":"v=0\r\n"},"ch":"music-tx"})");
    const SignalPayload candidate{.candidate = IceCandidate{"c", "0", -1, "u"}};
    EXPECT_EQ(write_signal_payload(candidate),
              R"({"candidate":{"candidate":"c","sdpMid":"0","sdpMLineIndex":-1,"usernameFragment":"u"}})");
    for (const auto& payload : {offer, candidate, SignalPayload{}})
        EXPECT_EQ(read_signal_payload(bytes_of(write_signal_payload(payload))), payload);
    EXPECT_EQ(read_signal_payload(bytes_of(R"({"desc":null,"other":[1]})")), SignalPayload());
    for (std::string_view bad :
         {R"({"candidate":{"candidate":"c","sdpMLineIndex":2147483648}})",
          R"({"candidate":{"candidate":"c","sdpMLineIndex":0.5}})", R"({"desc":{"type":"offer"}})",
          R"({"desc":null,"desc":null})", R"({}{})", ""})
        EXPECT_FALSE(read_signal_payload(bytes_of(bad))) << bad;
}

} // namespace
} // namespace velmo::rtc
