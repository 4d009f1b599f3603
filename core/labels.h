#pragma once
#include <string_view>

/// Domain separation: every signature, seal and derived key includes one of these labels, so that nothing
/// made for one purpose is valid for another. The account server uses the same labels; changing one changes
/// the protocol.
namespace velmo::labels {

inline constexpr std::string_view message = "velmo/message/v1"; ///< sealing a message
inline constexpr std::string_view signal = "velmo/signal/v1";   ///< sealing the signalling of calls
inline constexpr std::string_view who = "velmo/who/v1";         ///< proving who one is in a call
inline constexpr std::string_view auth = "velmo/auth/v1";   ///< proving to the server which account one is
inline constexpr std::string_view join = "velmo/join/v1";   ///< joining a room
inline constexpr std::string_view place = "velmo/place/v1"; ///< returning to one's place in a room
inline constexpr std::string_view host = "velmo/host/v2";   ///< hosting a room
inline constexpr std::string_view relay = "velmo/relay/v2"; ///< vouching for a relay
inline constexpr std::string_view room = "velmo/room/v1";   ///< deriving a room's keys
inline constexpr std::string_view database_key = "velmo/dbkey/v1";   ///< wrapping the database key
inline constexpr std::string_view vault = "velmo/vault/v1";          ///< the PIN vault
inline constexpr std::string_view record = "velmo/record/v1";        ///< signing group records
inline constexpr std::string_view key = "velmo/key/v1";              ///< vouching for one's own message key
inline constexpr std::string_view pad = "velmo/pad/v1";              ///< naming shared notes on the server
inline constexpr std::string_view safety_number = "velmo/safety/v1"; ///< the number that two people compare

} // namespace velmo::labels
