#pragma once
#include "core/bytes.h"
#include "messenger/operation.h"

#include <optional>
#include <string>
#include <string_view>

/// Photos of people and groups: a JPEG or a PNG that doesn't move, of 24,576 bytes and 1024 by 1024 pixels at
/// most. They come from others, so decode them with care and not on the window's thread.
namespace velmo {

class Messenger;

struct Photo {
    std::string id; ///< another picture has another one
    Bytes data;
    bool operator==(const Photo&) const = default;
};

namespace views {

/// The photo of an account or a group. Read as messages are: see messenger/messages.h.
std::optional<Photo> photo(const Messenger& messenger, std::string_view id);

} // namespace views

namespace operations {

/// The user's own, for everybody who sees them; none removes it.
Operation<> set_photo(Messenger& messenger, std::optional<Bytes> photo);

} // namespace operations
} // namespace velmo
