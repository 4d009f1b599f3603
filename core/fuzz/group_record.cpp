#include "core/group_record.h"

#include "core/record_reader.h"
#include "core/verify.h"

using namespace velmo;

/// Whatever one person signs, everybody must read as the same record with the same text.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    GroupRecord record;
    if (!read_record(text_of({data, size}), record))
        return 0;
    auto text = record.to_json();
    GroupRecord again;
    VERIFY(read_record(text, again).has_value());
    VERIFY(again == record && again.to_json() == text);
    std::string canonical;
    json::canonical_json(json::parse(text).value(), canonical);
    VERIFY(canonical == text);
    return 0;
}
