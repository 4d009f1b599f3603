#include "core/key_wrap.h"
#include "core/try.h"
#include "platform/user_folders.h"
#include "platform/wrapping_keys.h"

#include <cstddef>
#include <cstring>

namespace velmo {

namespace {

using Problem = KeyError::Problem;

/// Where the wrapping key is stored. Written into every wrapped key.
enum class Keeper : std::uint8_t { Keyring = 1, Folder = 2 };

/// A wrapped key as stored. It consists only of bytes, so its layout in memory is its format on disk.
struct WrappedKey {
    static constexpr ByteArray<9> magic_and_version = {'V', 'E', 'L', 'M', 'O', 'K', 'E', 'Y', 1};

    ByteArray<9> format = magic_and_version;
    Keeper keeper{};
    WrappingKey::Id id{}; ///< the id of the key that opens it
    KeyWrap wrap{};

    /// The data that the wrap authenticates: everything that precedes it, and the purpose of the key.
    Bytes associated(std::string_view label) const {
        auto header = ByteView(reinterpret_cast<const std::uint8_t*>(this), offsetof(WrappedKey, wrap));
        Bytes data(header.begin(), header.end());
        data.insert(data.end(), label.begin(), label.end());
        return data;
    }
};
static_assert(sizeof(WrappedKey) == 86 && std::is_trivially_copyable_v<WrappedKey>);

std::optional<WrappedKey> read_wrapped(ByteView bytes) {
    WrappedKey wrapped;
    if (bytes.size() != sizeof wrapped)
        return std::nullopt;
    std::memcpy(&wrapped, bytes.data(), sizeof wrapped);
    bool known = wrapped.keeper == Keeper::Keyring || wrapped.keeper == Keeper::Folder;
    return known && wrapped.format == WrappedKey::magic_and_version ? std::optional(wrapped) : std::nullopt;
}

std::unexpected<KeyError> failure(KeyError::Problem problem, std::string text) {
    return std::unexpected(KeyError(problem, std::move(text)));
}

/// The user's key at this place, created on first use. A new key is only used once it has been read back
/// successfully, because accounts will depend on it.
KeyResult<WrappingKey> own_key(WrappingKeys& keys) {
    if (auto known = TRY(keys.any()))
        return *known;
    WrappingKey fresh{random_bytes<16>(), Secret<32>::random()};
    TRY(keys.add(fresh));
    if (TRY(keys.find(fresh.id)) != fresh)
        return failure(Problem::KeyringFailed, "the keyring didn't keep the key");
    return fresh;
}

class DesktopKeyWrapper final : public KeyWrapper {
public:
    DesktopKeyWrapper(std::unique_ptr<WrappingKeys> keyring, std::unique_ptr<WrappingKeys> folder)
        : m_keyring(std::move(keyring)), m_folder(std::move(folder)) {}

    KeyResult<Bytes> wrap(const Secret<32>& key, std::string_view label) override {
        WrappedKey wrapped{.keeper = Keeper::Keyring};
        auto wrapping_key = own_key(*m_keyring);
        // A file is only used on desktops without a keyring. A locked keyring can be unlocked.
        if (!wrapping_key && wrapping_key.error().problem == Problem::NoKeyring) {
            wrapped.keeper = Keeper::Folder;
            wrapping_key = own_key(*m_folder);
        }
        if (!wrapping_key)
            return std::unexpected(wrapping_key.error());

        wrapped.id = wrapping_key->id;
        wrapped.wrap = wrap_key(wrapping_key->key, key, wrapped.associated(label));
        const auto* bytes = reinterpret_cast<const std::uint8_t*>(&wrapped);
        return Bytes(bytes, bytes + sizeof wrapped);
    }

    KeyResult<Secret<32>> unwrap(ByteView bytes, std::string_view label) override {
        auto wrapped = read_wrapped(bytes);
        if (!wrapped)
            return failure(Problem::Damaged, "not a key");
        auto& keys = wrapped->keeper == Keeper::Keyring ? *m_keyring : *m_folder;
        auto wrapping_key = TRY(keys.find(wrapped->id));
        if (!wrapping_key)
            return failure(Problem::NotInKeyring, "not in this user's keyring (another user's or PC's key?)");
        auto key = unwrap_key(wrapping_key->key, wrapped->wrap, wrapped->associated(label));
        if (!key)
            return failure(Problem::Damaged, "the key was changed");
        return *key;
    }

private:
    std::unique_ptr<WrappingKeys> m_keyring;
    std::unique_ptr<WrappingKeys> m_folder;
};

} // namespace

std::unique_ptr<KeyWrapper> key_wrapper(std::unique_ptr<WrappingKeys> keyring,
                                        std::unique_ptr<WrappingKeys> folder) {
    return std::make_unique<DesktopKeyWrapper>(std::move(keyring), std::move(folder));
}

std::unique_ptr<KeyWrapper> desktop_key_wrapper() {
    return key_wrapper(keyring_keys(), folder_keys(user_data_folder() / "velmo-keys"));
}

bool kept_by_keyring(ByteView wrapped) {
    const auto read = read_wrapped(wrapped);
    return read && read->keeper == Keeper::Keyring;
}

} // namespace velmo
