#include "rtc/sdp_sound.h"

#include "core/text.h"

#include <algorithm>
#include <array>
#include <ranges>
#include <vector>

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

/// What is said of all, and then each medium. Together they are the whole description.
std::vector<std::string_view> parts_of(std::string_view sdp) {
    std::vector<std::string_view> parts;
    while (!sdp.empty()) {
        const auto last_line = sdp.find("\r\nm=");
        const auto end = last_line == sdp.npos ? sdp.size() : last_line + 2;
        parts.push_back(sdp.substr(0, end));
        sdp.remove_prefix(end);
    }
    return parts;
}

std::string repeats_line(std::string_view number) { return "a=rtcp-fb:" + std::string(number) + " nack\r\n"; }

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

std::string with_repeats(std::string_view sdp) {
    std::string result;
    for (const auto part : parts_of(sdp)) {
        result += part;
        const auto number = number_of_opus(part);
        if (const auto line = repeats_line(number); !number.empty() && !part.contains(line))
            result += line;
    }
    return result;
}

std::string without_repeats(std::string_view sdp) {
    std::string result;
    for (const auto part : parts_of(sdp)) {
        const auto line = repeats_line(number_of_opus(part));
        const auto at = part.find(line);
        result += part.substr(0, at);
        if (at != part.npos)
            result += part.substr(at + line.size());
    }
    return result;
}

std::string with_stereo_as_offered(std::string_view answer, std::string_view offer) {
    const auto offered = parts_of(offer), answered = parts_of(answer);
    std::string result;
    for (std::size_t i = 0; i < answered.size(); ++i) {
        const bool is_stereo = i < offered.size() && offered[i].contains("sprop-stereo=1");
        result += is_stereo ? with_stereo(answered[i]) : std::string(answered[i]);
    }
    return result;
}

} // namespace velmo::rtc
