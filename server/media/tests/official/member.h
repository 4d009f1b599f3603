#pragma once
#include "server/media/tests/official/witness.h"

namespace velmo::test {

/// A member of a call on LiveKit's official client. It sings a tone, and may show a picture. What it notices
/// is listed in member.mjs.
class OfficialMember : public Witness {
public:
    struct Options {
        std::string url;
        std::string token;
        std::string key = "secret"; ///< the text that frames are encrypted with
        int hertz = 440;
        int width = 0; ///< of its pictures; 0: it shows none
        int height = 0;
    };
    /// It can be told to "mute", "unmute", "say TEXT" or "leave".
    explicit OfficialMember(const Options& options);
};

} // namespace velmo::test
