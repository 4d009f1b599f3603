#include "core/safety_number.h"

#include "core/hash.h"
#include "core/labels.h"

#include <fmt/format.h>

#include <algorithm>

namespace velmo {

std::string safety_number(ByteView one_key, ByteView other_key) {
    if (std::ranges::lexicographical_compare(other_key, one_key))
        std::swap(one_key, other_key);
    Bytes together(labels::safety_number.begin(), labels::safety_number.end());
    for (const auto key : {one_key, other_key})
        together.insert(together.end(), key.begin(), key.end());

    constexpr std::size_t bytes_shown = 15;
    const auto digest = sha256(together);
    std::string number;
    for (std::size_t i = 0; i < bytes_shown; ++i)
        number += fmt::format("{}{:03}", i > 0 && i % 3 == 0 ? " " : "", digest[i]);
    return number;
}

} // namespace velmo
