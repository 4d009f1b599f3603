#pragma once
#include "server/media/rtp.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Session descriptions (RFC 8866 and 8829): what travels on a connection, and how its ends find each other.
namespace velmo::forwarding {

enum class Medium { Sound, Video, Data };

/// One part of a member's description: a place for one track.
struct Section {
    Medium medium{};
    std::string mid{};
    std::string track{}; ///< as the member calls it
    bool sends = true;
    bool is_over = false; ///< for good: a later offer may have another track there, with another mid
    int codec = 0;        ///< the number of Opus or VP8; 0: neither is offered
    bool repeats = false; ///< whether what got lost can be asked for
    ExtensionNumbers extensions{};
    std::vector<std::string> rids{}; ///< of a video in several sizes
    std::optional<std::uint32_t> ssrc{};
};

struct MemberDescription {
    std::string name{}; ///< that of the connection: a new one means that the member looks for its way anew
    std::string fingerprint{};
    std::vector<Section> sections{};

    /// None when it is nothing that a client could have meant.
    static std::optional<MemberDescription> read(std::string_view text);
};

/// How a member reaches this server.
struct ServerEnd {
    std::string name;
    std::string password;
    std::string fingerprint{};
    std::string address; ///< the one at which the member has reached us already
    std::uint16_t port = 0;
};

/// How a track's sound is to be coded.
struct SoundWishes {
    bool stereo = false;
    bool quiet_pauses = false; ///< sends next to nothing while nobody speaks
};

/// The answer to an offer of somebody who sends. WISHES belong to its sections, in their order.
std::string write_answer(const ServerEnd& end, int version, const MemberDescription& offer,
                         const std::vector<SoundWishes>& wishes);

/// One place in our own offer. Without a track it stays free.
struct OfferedTrack {
    std::string mid{};
    Medium medium{};
    std::string stream{}; ///< "participant|track", by which clients know whose it is
    std::string track{};
    std::uint32_t ssrc = 0;
    bool stereo = false;
};
std::string write_offer(const ServerEnd& end, int version, const std::vector<OfferedTrack>& tracks);

/// What our own offers name.
inline constexpr int opus_number = 111;
inline constexpr int vp8_number = 96;
inline constexpr int transport_extension = 3;

} // namespace velmo::forwarding
