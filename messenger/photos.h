#pragma once
#include "core/bytes.h"
#include "messenger/operation.h"

#include <optional>
#include <string>
#include <string_view>

/// Photos of people and groups: JPEGs or still PNGs of at most 24,576 bytes and 1024 by 1024 pixels. They
/// come from other people, so decode them with care and not on the window's thread.
namespace velmo {

class Messenger;

struct Photo {
    std::string id; ///< unique for each picture
    Bytes data;
    bool operator==(const Photo&) const = default;
};

namespace views {

/// The photo of an account or a group. Read it in the same way as messages: see messenger/messages.h.
std::optional<Photo> photo(const Messenger& messenger, std::string_view id);

} // namespace views

namespace operations {

/// Sets the photo that everybody who can see the user gets; nothing removes it.
Operation<> set_photo(Messenger& messenger, std::optional<Bytes> photo);

} // namespace operations
} // namespace velmo
