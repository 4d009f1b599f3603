/*
 * Writes a contact link as a web address with a base64url payload after the "#", and reads it
 * back. The payload has a fixed layout and size, which both directions must keep to.
 */
#include "core/contact_link.h"

#include "core/base64url.h"
#include "core/text.h"

namespace velmo {

namespace {

// What the text after the "#" encodes: version, key, account and introduction secret.
constexpr std::uint8_t version = 1;
// These 65 bytes become 87 characters.
constexpr std::size_t payload_size = 1 + 32 + 16 + 16;

} // namespace

std::string contact_link_payload(const ContactLink& link) {
    // An account that can't be decoded adds no bytes, and parse_contact_link refuses the shorter
    // payload.
    const auto account = b64url_decode(link.account).value_or(Bytes());
    Bytes payload{version};
    payload.insert(payload.end(), link.key.begin(), link.key.end());
    payload.insert(payload.end(), account.begin(), account.end());
    payload.insert(payload.end(), link.intro.begin(), link.intro.end());
    return b64url(payload);
}

std::string format_contact_link(const ContactLink& link, std::string_view host) {
    std::string text = "https://";
    return text.append(host).append("/c#").append(contact_link_payload(link));
}

std::optional<ContactLink> parse_contact_link(std::string_view text) {
    text = text::trim(text);
    const auto hash = text.rfind('#');
    if (hash == std::string_view::npos)
        return std::nullopt;
    const auto head = text.substr(0, hash);
    // Any host is accepted, and so is a bare "#" with the payload.
    if (!head.empty() && !head.ends_with("/c") && !head.ends_with("/c/"))
        return std::nullopt;
    const auto payload = b64url_array<payload_size>(text.substr(hash + 1));
    if (!payload || payload->front() != version)
        return std::nullopt;

    const ByteView bytes = *payload;
    ContactLink link;
    // The fields start at 1, 1 + 32 = 33 and 33 + 16 = 49.
    std::ranges::copy(bytes.subspan(1, 32), link.key.begin());
    link.account = b64url(bytes.subspan(33, 16));
    std::ranges::copy(bytes.subspan(49, 16), link.intro.begin());
    return link;
}

} // namespace velmo
