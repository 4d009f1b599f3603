#pragma once
#include "platform/key_wrapper.h"

#include <optional>

namespace velmo {

/// A key of this user under which others are wrapped.
struct WrappingKey {
    using Id = ByteArray<16>;
    Id id;
    Secret<32> key;

    bool operator==(const WrappingKey&) const = default;
};

/// A place that keeps such keys. It never forgets or replaces one, since whole accounts hang on them.
class WrappingKeys {
public:
    virtual ~WrappingKeys() = default;

    /// The one to wrap with; none when this user has none yet.
    virtual KeyResult<std::optional<WrappingKey>> any() = 0;
    virtual KeyResult<std::optional<WrappingKey>> find(const WrappingKey::Id& id) = 0;
    virtual KeyResult<void> add(const WrappingKey& key) = 0;
};

/// In the desktop's keyring (the Secret Service), where the user's login protects them.
std::unique_ptr<WrappingKeys> keyring_keys();

/// One file each in a folder. Whoever can read the user's files can read them.
std::unique_ptr<WrappingKeys> folder_keys(std::filesystem::path folder);

/// Wraps with a key in the keyring; the folder serves where there is none.
std::unique_ptr<KeyWrapper> key_wrapper(std::unique_ptr<WrappingKeys> keyring,
                                        std::unique_ptr<WrappingKeys> folder);

/// Whether the key that opens this wrapped one is in the keyring, and not in a file.
bool kept_by_keyring(ByteView wrapped);

} // namespace velmo
