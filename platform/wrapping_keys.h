#pragma once
#include "platform/key_wrapper.h"

#include <optional>

namespace velmo {

/// A key of this user that encrypts other keys.
struct WrappingKey {
    using Id = ByteArray<16>;
    Id id;
    Secret<32> key;

    bool operator==(const WrappingKey&) const = default;
};

/// A place that stores such keys. It never deletes or replaces one, since whole accounts depend on them.
class WrappingKeys {
public:
    virtual ~WrappingKeys() = default;

    /// The key to use for wrapping; nothing if the user doesn't have one yet.
    virtual KeyResult<std::optional<WrappingKey>> any() = 0;
    virtual KeyResult<std::optional<WrappingKey>> find(const WrappingKey::Id& id) = 0;
    virtual KeyResult<void> add(const WrappingKey& key) = 0;
};

/// Stores them in the desktop's keyring (the Secret Service), protected by the user's login.
std::unique_ptr<WrappingKeys> keyring_keys();

/// Stores each in a file of its own. Anybody who can read the user's files can read them.
std::unique_ptr<WrappingKeys> folder_keys(std::filesystem::path folder);

/// Wraps with a key from the keyring, or from the folder if there is no keyring.
std::unique_ptr<KeyWrapper> key_wrapper(std::unique_ptr<WrappingKeys> keyring,
                                        std::unique_ptr<WrappingKeys> folder);

/// Whether the key that opens this wrapped one is in the keyring rather than in a file.
bool kept_by_keyring(ByteView wrapped);

} // namespace velmo
