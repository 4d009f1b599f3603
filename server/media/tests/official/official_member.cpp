#include "server/media/tests/official/official_member.h"

namespace velmo::test {

static std::vector<std::string> command_for(const OfficialMember::Options& options) {
    std::vector<std::string> words = {"node",        VELMO_OFFICIAL_MEMBER, options.url,
                                      options.token, options.key,           std::to_string(options.hertz)};
    if (options.width)
        words.insert(words.end(), {std::to_string(options.width), std::to_string(options.height)});
    return words;
}

OfficialMember::OfficialMember(const Options& options) : Witness(command_for(options)) {}

} // namespace velmo::test
