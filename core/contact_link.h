#pragma once
#include "core/identity.h"

#include <optional>
#include <string>
#include <string_view>

namespace velmo {

/// The content of a contact link: the account to write to, its key, and the secret that lets a contact
/// request through.
struct ContactLink {
    AccountId account;
    PublicKey key{};
    ByteArray<16> intro{};
    bool operator==(const ContactLink&) const = default;
};

std::string contact_link_payload(const ContactLink& link);
std::string format_contact_link(const ContactLink& link, std::string_view host);
std::optional<ContactLink> parse_contact_link(std::string_view text);

} // namespace velmo
