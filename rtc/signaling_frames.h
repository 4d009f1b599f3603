#pragma once
#include "core/json.h"
#include "core/room.h"
#include "rtc/signal_payload.h"

#include <functional>
#include <variant>

/// What the account server and the people in one of its rooms tell each other.
namespace velmo::rtc {

/// Access to a relay for those who can't reach each other directly.
struct RelayCredentials {
    std::vector<std::string> urls;
    std::string username;
    std::string credential;
    bool operator==(const RelayCredentials&) const = default;
};

/// The connection to a room.
enum class RoomState : std::uint8_t {
    Connecting,
    Joined,
    Closed, ///< the last event of a connection that wasn't given up by its owner
    Unauthorized,
    Full,
};

namespace room_event {

struct State {
    RoomState state;
};
struct Welcome {
    std::string peer;
    std::vector<std::string> peers; ///< who is there already
};
struct PeerJoined {
    std::string peer;
};
struct PeerLeft {
    std::string peer;
};
/// Somebody in the room sealed this for us.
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
/// The traffic that pays for the relay runs low. The amount is in minutes or seconds; the reason tells.
struct RelayWarning {
    std::string reason;
    std::optional<std::int64_t> amount;
};
/// A call on the media server: where it is held.
struct MediaRoom {
    std::string url;
    std::string token;
    bool host;
};
struct RoomClosed {
    std::string reason;
};
/// As RelayWarning, for a call on the media server.
struct CallWarning {
    std::string reason;
    std::optional<std::int64_t> amount;
};
struct CallAck {
    json::Object frame;
};
struct Error {
    std::string code;
    std::string request{}; ///< the "rid" of what it answers; may be empty
};

} // namespace room_event

using RoomEvent =
    std::variant<room_event::State, room_event::Welcome, room_event::PeerJoined, room_event::PeerLeft,
                 room_event::Signal, room_event::Relay, room_event::RelayOff, room_event::RelayWarning,
                 room_event::MediaRoom, room_event::RoomClosed, room_event::CallWarning, room_event::CallAck,
                 room_event::Error>;

/// Proves to the server that an account stands behind somebody who joins, over the server's nonce.
using JoinProof = std::function<StatementProof(std::string_view nonce)>;

struct JoinOptions {
    std::optional<std::string> name{}; ///< under which the server shows us
    JoinProof host{};                  ///< that we host the call
    JoinProof sponsor{};               ///< that we pay for a relay
    bool media_server = false;         ///< a call on the media server
    /// Ours alone. Everybody in the room knows our id there: with this, nobody else can take our place.
    std::optional<Secret<32>> place_key{};
};

/// The events in a frame of the server, in their order. PEER is our own id in the room.
std::vector<RoomEvent> read_room_frame(json::Object frame, const Room& room, std::string_view peer);

/// The answer to the server's greeting.
json::Object join_frame(std::string_view nonce, const Room& room, std::string_view peer,
                        const JoinOptions& options);
json::Object signal_frame(const Room& room, std::string_view from, std::string_view to,
                          const SignalPayload& payload);

} // namespace velmo::rtc
