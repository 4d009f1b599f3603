#include "server/media/description.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>

namespace velmo::forwarding {

namespace {

/// With some clients the number only grows: everything that a participant has ever sent keeps its section.
constexpr std::size_t most_sections = 1000;
constexpr std::size_t most_sizes = 3;
constexpr std::size_t longest_word = 64;

constexpr std::string_view mid_extension = "urn:ietf:params:rtp-hdrext:sdes:mid";
constexpr std::string_view rid_extension = "urn:ietf:params:rtp-hdrext:sdes:rtp-stream-id";
constexpr std::string_view level_extension = "urn:ietf:params:rtp-hdrext:ssrc-audio-level";
constexpr std::string_view transport_extension_uri =
    "http://www.ietf.org/id/draft-holmer-rmcat-transport-wide-cc-extensions-01";

constexpr std::pair<std::string_view, int ExtensionNumbers::*> known_extensions[] = {
    {mid_extension, &ExtensionNumbers::mid},
    {rid_extension, &ExtensionNumbers::rid},
    {level_extension, &ExtensionNumbers::level},
    {transport_extension_uri, &ExtensionNumbers::transport},
};

/// Removes and returns the text up to a separator, and removes the separator.
std::string_view next(std::string_view& rest, char separator) {
    const auto end = std::min(rest.find(separator), rest.size());
    const auto part = rest.substr(0, end);
    rest.remove_prefix(std::min(end + 1, rest.size()));
    return part;
}

template <class Number> std::optional<Number> number_of(std::string_view text) {
    Number number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    return error == std::errc() && end == text.data() + text.size() ? std::optional(number) : std::nullopt;
}

/// Names are copied into our answers, so they must not contain anything else.
bool is_name(std::string_view text) {
    const auto fits = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' ||
               c == '_';
    };
    return !text.empty() && text.size() <= longest_word && std::ranges::all_of(text, fits);
}

std::optional<Section> section_of(std::string_view line) {
    const auto medium = next(line, ' ');
    const bool is_over = next(line, ' ') == "0";
    if (medium == "audio")
        return Section{.medium = Medium::Sound, .is_over = is_over};
    if (medium == "video")
        return Section{.medium = Medium::Video, .is_over = is_over};
    if (medium == "application")
        return Section{.medium = Medium::Data, .sends = false};
    return std::nullopt;
}

bool is_wanted_codec(Medium medium, std::string_view codec) {
    const std::string_view wanted = medium == Medium::Sound ? "opus/48000" : "vp8/90000";
    const auto same = [](char wanted, char given) { return wanted == std::tolower(given); };
    return std::ranges::equal(wanted, codec.substr(0, wanted.size()), same);
}

/// Returns false if the line is invalid.
bool take_attribute(Section& section, std::string_view name, std::string_view value) {
    if (name == "mid") {
        section.mid = value;
        return is_name(value);
    }
    if (name == "msid") {
        next(value, ' ');
        section.track = value.substr(0, longest_word);
    } else if (name == "rtpmap") {
        const auto number = number_of<int>(next(value, ' '));
        if (!number || *number < 0 || *number > 127)
            return false;
        if (!section.codec && is_wanted_codec(section.medium, value))
            section.codec = *number;
    } else if (name == "rtcp-fb") {
        const auto number = next(value, ' ');
        section.repeats |= value == "nack" && number == std::to_string(section.codec);
    } else if (name == "extmap") {
        auto number_and_way = next(value, ' ');
        const auto number = number_of<int>(next(number_and_way, '/'));
        if (!number || *number < 1 || *number > 255)
            return false;
        for (const auto& [uri, member] : known_extensions)
            if (value == uri)
                section.extensions.*member = *number;
    } else if (name == "rid") {
        const auto rid = next(value, ' ');
        section.rids.emplace_back(rid);
        return is_name(rid) && section.rids.size() <= most_sizes;
    } else if (name == "ssrc") {
        const auto ssrc = number_of<std::uint32_t>(next(value, ' '));
        if (!section.ssrc)
            section.ssrc = ssrc;
        return ssrc.has_value();
    } else if (name == "recvonly" || name == "inactive") {
        section.sends = false;
    } else if (name == "bundle-only") {
        section.is_over = false; // its port is that of another section
    }
    return true;
}

/// The common beginning of all our descriptions.
std::string begin(const ServerEnd& end, int version, const std::vector<std::string_view>& mids) {
    return fmt::format(
        "v=0\r\no=- 1 {} IN IP4 127.0.0.1\r\ns=-\r\nt=0 0\r\na=ice-lite\r\na=group:BUNDLE {}\r\n"
        "a=msid-semantic: WMS *\r\na=fingerprint:{}\r\n",
        version, fmt::join(mids, " "), end.fingerprint);
}

void begin_section(std::string& out, const ServerEnd& end, Medium medium, std::string_view mid, int codec,
                   std::string_view role) {
    if (medium == Medium::Data)
        out += "m=application 9 UDP/DTLS/SCTP webrtc-datachannel\r\n";
    else
        out += fmt::format("m={} {} UDP/TLS/RTP/SAVPF {}\r\n", medium == Medium::Sound ? "audio" : "video",
                           codec ? 9 : 0, codec);
    out += fmt::format("c=IN IP4 0.0.0.0\r\na=mid:{}\r\na=ice-ufrag:{}\r\na=ice-pwd:{}\r\na=setup:{}\r\n"
                       "a=candidate:1 1 udp 2130706431 {} {} typ host\r\na=end-of-candidates\r\n",
                       mid, end.name, end.password, role, end.address, end.port);
    out += medium == Medium::Data ? "a=sctp-port:5000\r\na=max-message-size:65536\r\n"
                                  : "a=rtcp-mux\r\na=rtcp-rsize\r\n";
}

void add_sound_codec(std::string& out, int codec, SoundWishes wishes, bool repeats) {
    out += fmt::format("a=rtpmap:{0} opus/48000/2\r\na=fmtp:{0} minptime=10;useinbandfec=1{1}{2}\r\n"
                       "a=rtcp-fb:{0} transport-cc\r\n",
                       codec, wishes.stereo ? ";stereo=1;sprop-stereo=1" : "",
                       wishes.quiet_pauses ? ";usedtx=1" : "");
    if (repeats)
        out += fmt::format("a=rtcp-fb:{} nack\r\n", codec);
}

void add_video_codec(std::string& out, int codec) {
    out += fmt::format("a=rtpmap:{0} VP8/90000\r\na=rtcp-fb:{0} transport-cc\r\na=rtcp-fb:{0} ccm fir\r\n"
                       "a=rtcp-fb:{0} nack\r\na=rtcp-fb:{0} nack pli\r\n",
                       codec);
}

void add_extensions(std::string& out, const ExtensionNumbers& numbers) {
    for (const auto& [uri, member] : known_extensions)
        if (const int number = numbers.*member)
            out += fmt::format("a=extmap:{} {}\r\n", number, uri);
}

void add_sizes(std::string& out, const std::vector<std::string>& rids) {
    if (rids.empty())
        return;
    for (const auto& rid : rids)
        out += fmt::format("a=rid:{} recv\r\n", rid);
    out += fmt::format("a=simulcast:recv {}\r\n", fmt::join(rids, ";"));
}

} // namespace

std::optional<MemberDescription> MemberDescription::read(std::string_view text) {
    MemberDescription description;
    auto& sections = description.sections;
    while (!text.empty()) {
        auto line = next(text, '\n');
        if (line.ends_with('\r'))
            line.remove_suffix(1);
        if (line.starts_with("m=")) {
            auto section = section_of(line.substr(2));
            if (!section || sections.size() == most_sections)
                return std::nullopt;
            sections.push_back(std::move(*section));
            continue;
        }
        if (!line.starts_with("a="))
            continue;
        line.remove_prefix(2);
        const auto name = next(line, ':');
        if (name == "fingerprint")
            description.fingerprint = line;
        else if (name == "ice-ufrag")
            description.name = line;
        else if (!sections.empty() && !take_attribute(sections.back(), name, line))
            return std::nullopt;
    }
    for (auto& section : sections)
        if (section.is_over) {
            section.sends = false;
            section.codec = 0;
        }
    const bool complete =
        std::ranges::all_of(sections, [](const auto& section) { return !section.mid.empty(); });
    return complete ? std::optional(std::move(description)) : std::nullopt;
}

std::string write_answer(const ServerEnd& end, int version, const MemberDescription& offer,
                         const std::vector<SoundWishes>& wishes) {
    std::vector<std::string_view> mids;
    for (const auto& section : offer.sections)
        if (section.codec || section.medium == Medium::Data)
            mids.push_back(section.mid);
    auto out = begin(end, version, mids);
    for (std::size_t i = 0; i < offer.sections.size(); ++i) {
        const auto& section = offer.sections[i];
        begin_section(out, end, section.medium, section.mid, section.codec, "passive");
        if (section.medium == Medium::Data)
            continue;
        if (!section.codec) {
            out += "a=inactive\r\n";
            continue;
        }
        if (section.medium == Medium::Sound)
            add_sound_codec(out, section.codec, wishes[i], section.repeats);
        else
            add_video_codec(out, section.codec);
        add_extensions(out, section.extensions);
        out += section.sends ? "a=recvonly\r\n" : "a=inactive\r\n";
        add_sizes(out, section.rids);
    }
    return out;
}

std::string write_offer(const ServerEnd& end, int version, const std::vector<OfferedTrack>& tracks) {
    std::vector<std::string_view> mids = {"0"};
    for (const auto& track : tracks)
        mids.push_back(track.mid);
    auto out = begin(end, version, mids);
    begin_section(out, end, Medium::Data, "0", 0, "actpass");
    for (const auto& track : tracks) {
        const bool is_sound = track.medium == Medium::Sound;
        const int codec = is_sound ? opus_number : vp8_number;
        begin_section(out, end, track.medium, track.mid, codec, "actpass");
        if (is_sound)
            add_sound_codec(out, codec, {.stereo = track.stereo}, true);
        else
            add_video_codec(out, codec);
        add_extensions(out, {.transport = transport_extension});
        if (track.track.empty())
            out += "a=inactive\r\n";
        else
            out += fmt::format("a=sendonly\r\na=msid:{0} {1}\r\na=ssrc:{2} cname:{3}\r\n", track.stream,
                               track.track, track.ssrc, track.stream.substr(0, track.stream.find('|')));
    }
    return out;
}

} // namespace velmo::forwarding
