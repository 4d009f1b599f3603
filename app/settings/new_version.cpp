#include "app/settings/new_version.h"

#include "core/record_reader.h"
#include "core/text.h"
#include "net/fetch.h"
#include "platform/file_io.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <vector>

namespace velmo {

template <>
inline constexpr auto fields<NewVersion> = std::tuple{
    Field{"version", &NewVersion::version},
    Field{"url", &NewVersion::url},
    Field{"sha256", &NewVersion::sha256},
};

namespace {

using Document = std::expected<Bytes, std::string>;

constexpr std::size_t largest_document = 65'536;

Document fetch(const std::string& address) {
    const auto answer = net::fetch(address, largest_document, std::chrono::seconds(20));
    if (answer && answer->status < 400)
        return answer->body;
    if (answer)
        return std::unexpected(fmt::format("the site said {}", answer->status));
    switch (answer.error().kind) {
    case net::HttpError::Silent:
        return std::unexpected("the site didn't answer");
    case net::HttpError::BrokeOff:
        return std::unexpected("the answer broke off");
    default:
        return std::unexpected("the site can't be reached");
    }
}

Document read(std::string_view path) {
    constexpr std::string_view scheme = "file://";
    if (path.starts_with(scheme))
        path.remove_prefix(scheme.size());
    const auto content = files::read(path);
    if (!content || !*content)
        return std::unexpected("the version file can't be read");
    return **content;
}

std::vector<std::uint64_t> numbers_in(std::string_view version) {
    std::vector<std::uint64_t> numbers;
    for (version = text::trim(version);;) {
        const auto end = std::min(version.find_first_of(".+-"), version.size());
        std::uint64_t number = 0;
        const auto [stop, error] = std::from_chars(version.data(), version.data() + end, number);
        numbers.push_back(error == std::errc() && stop == version.data() + end ? number : 0);
        if (end == version.size())
            return numbers;
        version.remove_prefix(end + 1);
    }
}

} // namespace

std::optional<NewVersion> NewVersion::parse(std::string_view document) {
    constexpr std::string_view secure = "https://";
    NewVersion found;
    if (!read_record(document, found) || found.url.size() <= secure.size() ||
        text::lower(found.url.substr(0, secure.size())) != secure)
        return std::nullopt;
    return found;
}

std::expected<NewVersion, std::string> NewVersion::find(const std::string& address) {
    const bool is_website = address.starts_with("http://") || address.starts_with("https://");
    const auto document = TRY(is_website ? fetch(address) : read(address));
    auto found = parse(text_of(document));
    if (!found)
        return std::unexpected("the site's answer isn't one velmo reads");
    return *std::move(found);
}

bool is_newer(std::string_view version, std::string_view own) {
    auto candidate = numbers_in(version);
    auto current = numbers_in(own);
    const auto length = std::max(candidate.size(), current.size());
    candidate.resize(length);
    current.resize(length);
    return candidate > current;
}

} // namespace velmo
