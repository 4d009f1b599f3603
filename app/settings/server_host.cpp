/*
 * Cuts typed text and full addresses down to a bare host by slicing string views: the scheme goes
 * first, then everything from the first end character on. `server_url_of` builds on that with a
 * strict parse, a fallback to the built-in host and a different address form for local hosts.
 */
#include "app/settings/server_host.h"

#include "core/text.h"
#include "net/server_address.h"

#include <fmt/format.h>

#include <algorithm>

namespace velmo {

namespace {

std::string_view after_scheme(std::string_view address) {
    const auto mark = address.find("://");
    return mark == address.npos ? address : address.substr(mark + 3);
}

std::string_view up_to(std::string_view text, std::string_view ends) {
    return text.substr(0, text.find_first_of(ends));
}

bool may_be_in_host(char character) {
    return (character >= 'a' && character <= 'z') || (character >= '0' && character <= '9') ||
           character == '-' || character == '.';
}

} // namespace

std::optional<std::string> normalise_host_input(std::string_view typed) {
    const auto lower = text::lower(text::trim(typed));
    const auto address = up_to(after_scheme(lower), "/?#");
    const auto host = up_to(address, ":");
    constexpr std::size_t longest_name = 253;
    // More than one colon is refused; otherwise "fe80::1" would pass as the host "fe80".
    if (std::ranges::count(address, ':') > 1 || host.empty() || host.size() > longest_name ||
        host.starts_with('-') || host.starts_with('.') || !std::ranges::all_of(host, may_be_in_host))
        return std::nullopt;
    return std::string(host);
}

std::string server_host_label(std::string_view address) {
    return std::string(up_to(after_scheme(address), "/:"));
}

std::string server_url_of(std::string_view typed_host) {
    const auto host = normalise_host_input(typed_host).value_or(server_host_label(net::normalize_server("")));
    return net::is_local_host(host) ? fmt::format("ws://{}:5281/ws", host) : fmt::format("wss://{}/ws", host);
}

} // namespace velmo
