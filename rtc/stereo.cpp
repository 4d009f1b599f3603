#include "rtc/stereo.h"

#include "core/text.h"

#include <algorithm>
#include <array>
#include <ranges>

namespace velmo::rtc {
namespace {

/// By which number the description calls Opus; empty when it doesn't know it.
std::string_view number_of_opus(std::string_view sdp) {
    constexpr std::string_view mark = "a=rtpmap:";
    for (const auto part : std::views::split(sdp, '\n')) {
        const std::string_view line(part);
        const auto space = line.find(' ');
        if (line.starts_with(mark) && space != line.npos &&
            text::lower(text::trim(line.substr(space))) == "opus/48000/2")
            return line.substr(mark.size(), space - mark.size());
    }
    return {};
}

void append_parameters(std::string& out, std::string_view parameters) {
    constexpr std::array<std::string_view, 4> ours = {
        "stereo=", "sprop-stereo=", "maxaveragebitrate=", "usedtx="};
    for (const auto part : std::views::split(parameters, ';')) {
        const std::string_view parameter(part);
        if (std::ranges::none_of(ours, [&](auto name) { return parameter.starts_with(name); }))
            out.append(parameter).append(";");
    }
    out += "stereo=1;sprop-stereo=1;maxaveragebitrate=128000;usedtx=0";
}

} // namespace

std::string with_stereo(std::string_view sdp) {
    const auto number = number_of_opus(sdp);
    if (number.empty())
        return std::string(sdp);
    const auto mark = "a=fmtp:" + std::string(number) + " ";
    constexpr std::string_view line_end = "\r\n";
    std::string result;
    for (const auto part : std::views::split(sdp, line_end)) {
        const std::string_view line(part);
        if (line.data() != sdp.data())
            result += line_end;
        if (line.starts_with(mark)) {
            result += mark;
            append_parameters(result, line.substr(mark.size()));
        } else {
            result += line;
        }
    }
    return result;
}

} // namespace velmo::rtc
