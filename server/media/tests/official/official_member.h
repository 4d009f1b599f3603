#pragma once
#include "server/media/tests/official/witness.h"

namespace velmo::test {

/// A participant that uses LiveKit's official client. It plays a tone and may show a picture. member.mjs
/// lists what it reports.
class OfficialMember : public Witness {
public:
    struct Options {
        std::string url;
        std::string token;
        std::string key = "secret"; ///< the text from which the frames' key is derived
        int hertz = 440;
        int width = 0; ///< of its pictures; 0: it shows none
        int height = 0;
    };
    /// Understands the commands "mute", "unmute", "say TEXT" and "leave".
    explicit OfficialMember(const Options& options);
};

} // namespace velmo::test
