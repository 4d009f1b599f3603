#pragma once
#include "core/base64url.h"
#include "core/secret.h"

#include <string>

namespace velmo::forwarding {

/// Random letters and digits that can't be guessed, with about six bits each.
template <std::size_t length> std::string random_text() {
    auto text = b64url(random_bytes<length * 3 / 4>());
    // Names of connections can't contain the two special characters of base64url.
    for (auto& character : text)
        if (character == '-' || character == '_')
            character = character == '-' ? 'a' : 'Z';
    return text;
}

} // namespace velmo::forwarding
