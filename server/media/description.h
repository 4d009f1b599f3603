#pragma once
#include "server/media/rtp.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Session descriptions (RFC 8866 and 8829): what a connection transports, and how its ends find each other.
namespace velmo::forwarding {

enum class Medium { Sound, Video, Data };

/// One section of a participant's description, which holds one track.
struct Section {
    Medium medium{};
    std::string mid{};
    std::string track{}; ///< the participant's own name for it
    bool sends = true;
    bool is_over = false; ///< for good; a later offer may use the section for another track with another mid
    int codec = 0;        ///< the payload number of Opus or VP8; 0: neither is offered
    bool repeats = false; ///< whether lost packets can be requested again
    ExtensionNumbers extensions{};
    std::vector<std::string> rids{}; ///< for a video in several sizes
    std::optional<std::uint32_t> ssrc{};
};

struct MemberDescription {
    std::string name{}; ///< the ICE name of the connection; a new one means that the participant is looking
                        ///< for a new path
    std::string fingerprint{};
    std::vector<Section> sections{};

    /// Returns nothing if no client could have meant this.
    static std::optional<MemberDescription> read(std::string_view text);
};

/// How a participant reaches this server.
struct ServerEnd {
    std::string name;
    std::string password;
    std::string fingerprint{};
    std::string address; ///< the one under which the participant has already reached us
    std::uint16_t port = 0;
};

/// How the sound of a track should be encoded.
struct SoundWishes {
    bool stereo = false;
    bool quiet_pauses = false; ///< send almost nothing while nobody speaks
};

/// The answer to an offer from somebody who sends. `wishes` belong to the offer's sections, in order.
std::string write_answer(const ServerEnd& end, int version, const MemberDescription& offer,
                         const std::vector<SoundWishes>& wishes);

/// One section in our own offers. Without a track it stays unused.
struct OfferedTrack {
    std::string mid{};
    Medium medium{};
    std::string stream{}; ///< "participant|track", which tells clients whose it is
    std::string track{};
    std::uint32_t ssrc = 0;
    bool stereo = false;
};
std::string write_offer(const ServerEnd& end, int version, const std::vector<OfferedTrack>& tracks);

/// The payload numbers in our own offers.
inline constexpr int opus_number = 111;
inline constexpr int vp8_number = 96;
inline constexpr int transport_extension = 3;

} // namespace velmo::forwarding
