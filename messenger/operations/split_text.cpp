#include "messenger/operations/split_text.h"

#include "core/clusters.h"
#include "core/text.h"

namespace velmo {
namespace {

/// Where a part that can't hold the whole text ends.
std::size_t end_of_part(std::string_view text, std::size_t longest) {
    const auto part = text.substr(0, longest);
    for (const char separator : {'\n', ' '})
        if (auto place = part.rfind(separator); place != part.npos && place >= longest / 2)
            return place + 1;
    for (auto end = longest; end > 0; --end)
        if (text::boundary_from(text, end) == end)
            return end;
    // One endless character: between two of its code points.
    auto end = longest;
    while (end > 1 && (text[end] & 0xC0) == 0x80)
        --end;
    return end;
}

} // namespace

std::vector<std::string_view> split_text(std::string_view text, std::size_t longest) {
    if (text.size() <= longest)
        return {text};
    std::vector<std::string_view> parts;
    while (!text.empty()) {
        const auto end = text.size() <= longest ? text.size() : end_of_part(text, longest);
        if (auto part = text::trim_end(text.substr(0, end)); !part.empty())
            parts.push_back(part);
        text.remove_prefix(end);
    }
    return parts;
}

} // namespace velmo
