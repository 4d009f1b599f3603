#include "core/bytes.h"
#include "core/file_names.h"
#include "core/text.h"
#include "core/verify.h"

/// The rules must hold for every text, including broken UTF-8.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace velmo;
    const auto input = text_of({data, size});
    const bool valid = text::is_valid_utf8(input);

    const auto trimmed = text::trim(input);
    VERIFY(text::trim(trimmed) == trimmed);
    for (const std::size_t count : {1, 8, 64}) {
        const auto clipped = text::clip(input, count);
        VERIFY(input.starts_with(clipped) && !text::longer_than(clipped, count));
        VERIFY(text::longer_than(input, count) == (clipped.size() < input.size()));
        VERIFY(!valid || text::is_valid_utf8(clipped));
    }

    const auto units = text::byte_to_utf16_offset(input, size);
    VERIFY(text::utf16_to_byte_offset(input, units) == size);
    for (const std::size_t offset : {size / 3, size / 2}) {
        const auto start = text::utf16_to_byte_offset(input, text::byte_to_utf16_offset(input, offset));
        VERIFY(start <= offset && offset - start < 4);
    }

    const auto name = sanitize_file_name(input);
    VERIFY(!name.empty() && text::is_valid_utf8(name) && name.find('/') == std::string::npos);
    // 200 units, and the "_" in front of a device name.
    VERIFY(text::byte_to_utf16_offset(name, name.size()) <= 201);
    VERIFY(name != "." && name != "..");

    const auto received = received_file_name(input);
    VERIFY(!received.empty() && received.front() != '.' && received.find('/') == std::string::npos);
    const auto numbered = numbered_name(sanitize_file_name(received), 12);
    VERIFY(numbered.size() <= 255 && numbered.front() != '.' && numbered.front() != ' ');

    text::lower(input);
    text::clean_title(input);
    text::emoji_only(input);
    return 0;
}
