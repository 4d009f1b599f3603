#pragma once
#include "core/statements.h"

namespace velmo {

/// A call room. Anybody who knows its 16-byte secret can compute all of its keys.
class Room {
public:
    static Room from_secret(const Secret<16>& secret);
    static Room generate(bool server);

    std::string id;
    Secret<16> secret;
    Secret<32> signing_seed;
    PublicKey signing_key{};
    Secret<32> seal_key;
    Secret<32> media_key;
    bool server = false; ///< hosted on the media server

    /// "/r/ID#SECRET", or "/s/…" for a server room: the form used in envelopes.
    std::string link() const;
    std::string url(std::string_view host) const;
};

std::optional<Room> parse_room_link(std::string_view text);

/// Proves to the server that we know the room's secret.
StatementProof sign_join(const Room& room, std::string_view nonce);

/// Seals a signalling message so that only this recipient can open it.
std::string seal_signal(const Room& room, std::string_view sender, std::string_view recipient,
                        std::string_view message);
/// Opens a signalling message that another participant sealed for us; returns nothing if anything about it is
/// wrong.
std::optional<Bytes> open_signal(const Room& room, std::string_view sender, std::string_view recipient,
                                 std::string_view blob);

} // namespace velmo
