#pragma once
#include "core/json.h"
#include "core/room.h"
#include "rtc/room_state.h"
#include "rtc/signal_payload.h"

#include <functional>
#include <variant>

/// What the account server and the people in one of its rooms send each other.
namespace velmo::rtc {

/// Access to a relay for people who can't reach each other directly.
struct RelayCredentials {
    std::vector<std::string> urls;
    std::string username;
    std::string credential;
    bool operator==(const RelayCredentials&) const = default;
};

namespace room_event {

struct State {
    RoomState state;
};
struct Welcome {
    std::string peer;
    std::vector<std::string> peers; ///< the people who are already there
};
struct PeerJoined {
    std::string peer;
};
struct PeerLeft {
    std::string peer;
};
/// A signal that somebody in the room sealed for us.
struct Signal {
    std::string from;
    SignalPayload payload;
};
struct Relay {
    RelayCredentials credentials;
};
struct RelayOff {
    std::string reason;
};
/// The traffic allowance that pays for the relay is running low. The reason says whether the amount is in
/// minutes or seconds.
struct RelayWarning {
    std::string reason;
    std::optional<std::int64_t> amount;
};
/// The place where a server call is hosted.
struct MediaRoom {
    std::string url;
    std::string token;
    bool host;
};
struct RoomClosed {
    std::string reason;
};
/// Like RelayWarning, for a server call.
struct CallWarning {
    std::string reason;
    std::optional<std::int64_t> amount;
};
struct CallAck {
    json::Object frame;
};
struct Error {
    std::string code;
    std::string request{}; ///< the "rid" of the request that it answers; may be empty
};

} // namespace room_event

using RoomEvent =
    std::variant<room_event::State, room_event::Welcome, room_event::PeerJoined, room_event::PeerLeft,
                 room_event::Signal, room_event::Relay, room_event::RelayOff, room_event::RelayWarning,
                 room_event::MediaRoom, room_event::RoomClosed, room_event::CallWarning, room_event::CallAck,
                 room_event::Error>;

/// Proves to the server that somebody who joins has an account, by signing the server's nonce.
using JoinProof = std::function<StatementProof(std::string_view nonce)>;

struct JoinOptions {
    std::optional<std::string> name{}; ///< the name that the server shows to others
    JoinProof host{};                  ///< proves that we host the call
    JoinProof sponsor{};               ///< proves that we pay for a relay
    bool media_server = false;         ///< it is a server call
    /// Known only to us. Since everybody in the room knows our id, this keeps others from taking our place.
    std::optional<Secret<32>> place_key{};
};

/// The ids of people who only look whether anybody is in a room begin with this. They aren't reported, and
/// nobody listens to them, or somebody could take part unseen. Older programs do notice them, but wait for
/// their offer, since these ids sort last.
constexpr std::string_view visitor_prefix = "ffffffff";

/// The events in a frame from the server, in order. `peer` is our own id in the room.
std::vector<RoomEvent> read_room_frame(json::Object frame, const Room& room, std::string_view peer);

/// The answer to the server's greeting.
json::Object join_frame(std::string_view nonce, const Room& room, std::string_view peer,
                        const JoinOptions& options);
json::Object signal_frame(const Room& room, std::string_view from, std::string_view to,
                          const SignalPayload& payload);

} // namespace velmo::rtc
