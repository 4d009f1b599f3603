#include "core/verify.h"
#include "server/media/description.h"

using namespace velmo;
using namespace velmo::forwarding;

/// Our answer to any offer must itself be a valid description with the same sections.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const auto offer = MemberDescription::read(text_of({data, size}));
    if (!offer)
        return 0;
    const auto text = write_answer({"name", "password", "sha-256 00", "127.0.0.1", 7882}, 1, *offer,
                                   std::vector<SoundWishes>(offer->sections.size()));
    const auto answer = MemberDescription::read(text);
    VERIFY(answer && answer->sections.size() == offer->sections.size());
    for (std::size_t i = 0; i < answer->sections.size(); ++i)
        VERIFY(answer->sections[i].mid == offer->sections[i].mid);
    return 0;
}
