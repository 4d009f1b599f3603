#include "messenger/operations/split_text.h"

#include "core/clusters.h"
#include "core/json.h"
#include "core/text.h"

#include <algorithm>

namespace velmo {
namespace {

/// How much of a text fits into one message, regardless of where that cuts it.
std::size_t fitting(std::string_view text, std::size_t longest, std::size_t longest_written) {
    std::string written;
    for (std::size_t size = 0; size < std::min(text.size(), longest); ++size) {
        json::append_string(written, text.substr(size, 1));
        if (written.size() - 2 * (size + 1) > longest_written) // without the quotation marks
            return size;
    }
    return std::min(text.size(), longest);
}

/// Where to end a part that can't hold the rest of the text.
std::size_t end_of_part(std::string_view text, std::size_t longest) {
    const auto part = text.substr(0, longest);
    for (const char separator : {'\n', ' '})
        if (auto place = part.rfind(separator); place != part.npos && place >= longest / 2)
            return place + 1;
    for (auto end = longest; end > 0; --end)
        if (text::boundary_from(text, end) == end)
            return end;
    // For an endless cluster: cuts between two of its code points.
    auto end = longest;
    while (end > 1 && (text[end] & 0xC0) == 0x80)
        --end;
    return end;
}

} // namespace

std::vector<std::string_view> split_text(std::string_view text, std::size_t longest,
                                         std::size_t longest_written) {
    if (fitting(text, longest, longest_written) == text.size())
        return {text};
    std::vector<std::string_view> parts;
    while (!text.empty()) {
        const auto fits = fitting(text, longest, longest_written);
        const auto end = fits == text.size() ? fits : end_of_part(text, fits);
        if (auto part = text::trim_end(text.substr(0, end)); !part.empty())
            parts.push_back(part);
        text.remove_prefix(end);
    }
    return parts;
}

} // namespace velmo
