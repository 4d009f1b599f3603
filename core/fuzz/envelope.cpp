#include "core/group_record.h"
#include "core/status.h"
#include "core/verify.h"

using namespace velmo;

/// An envelope that can be read must survive being written and read again.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    auto envelope = Envelope::from_json({data, size});
    if (!envelope)
        return 0;
    auto written = envelope->to_json();
    auto arrived = Envelope::from_json(bytes_of(written));
    VERIFY(arrived == *envelope);
    VERIFY(json::parse(written).has_value());
    envelope->notify_value();
    envelope->mentions_account("a");
    if (envelope->poll)
        if (auto poll = envelope->poll->normalize())
            VERIFY(poll->clean_choices(envelope->choices.value_or(std::vector<std::int64_t>())).size() <= 12);
    return 0;
}
