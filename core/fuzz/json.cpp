#include "core/json.h"

#include "core/verify.h"

using namespace velmo;

/// Any JSON that can be read must read the same after it was written, in both forms.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    auto value = json::parse(text_of({data, size}));
    if (!value)
        return 0;
    auto written = json::write(*value);
    VERIFY(json::write(json::parse(written).value()) == written);
    std::string canonical, again;
    json::canonical_json(*value, canonical);
    json::canonical_json(json::parse(canonical).value(), again);
    VERIFY(again == canonical);
    return 0;
}
