/*
 * Loads and saves a database key in wrapped form, with KeyWrapper doing the encryption and
 * store_error translating its failures. Both directions use the same label, so a key wrapped by
 * save can be unwrapped by load. On top of these, account_key decides whether a missing file means
 * a new account or a lost key.
 */
#include "store/key_files.h"

#include "core/labels.h"
#include "core/try.h"
#include "store/account_folder.h"

namespace velmo::key_files {

namespace {

using Problem = StoreError::Key::Problem;

StoreError store_error(KeyError error) {
    switch (error.problem) {
    case KeyError::Problem::File:
        return std::move(error.file);
    case KeyError::Problem::KeyringLocked:
        return StoreError::Key{Problem::KeyringLocked, std::move(error.text)};
    case KeyError::Problem::NoKeyring:
    // Callers can't tell a failing keyring from an absent one, except by the text.
    case KeyError::Problem::KeyringFailed:
        return StoreError::Key{Problem::NoKeyring, std::move(error.text)};
    case KeyError::Problem::NotInKeyring:
        return StoreError::Key{Problem::NotInKeyring, std::move(error.text)};
    case KeyError::Problem::Damaged:
        return StoreError::Key{Problem::Damaged, std::move(error.text)};
    }
    // A problem added to KeyError needs a case above, since reaching this line is undefined
    // behaviour.
    std::unreachable();
}

std::expected<Secret<32>, StoreError> unwrap(ByteView wrapped, KeyWrapper& wrapper) {
    auto key = wrapper.unwrap(wrapped, labels::database_key);
    if (!key)
        return std::unexpected(store_error(std::move(key).error()));
    return *key;
}

} // namespace

std::expected<std::optional<Secret<32>>, StoreError> load(const std::filesystem::path& file,
                                                          KeyWrapper& wrapper) {
    auto wrapped = TRY(files::read(file));
    if (!wrapped)
        return std::nullopt;
    return TRY(unwrap(*wrapped, wrapper));
}

std::expected<void, StoreError> save(const std::filesystem::path& file, const Secret<32>& key,
                                     KeyWrapper& wrapper) {
    auto wrapped = wrapper.wrap(key, labels::database_key);
    if (!wrapped)
        return std::unexpected(store_error(std::move(wrapped).error()));
    // Tests the wrapped bytes while the old file is still in place, so a failure here leaves the
    // earlier key usable.
    if (TRY(unwrap(*wrapped, wrapper)) != key)
        return std::unexpected(StoreError::Key{Problem::Damaged, "the key didn't come back as it was"});
    TRY(files::replace(file, *wrapped));
    return {};
}

std::expected<Secret<32>, StoreError> account_key(const std::filesystem::path& folder, KeyWrapper& wrapper) {
    auto file = folder / account_folder::plain_key;
    if (auto key = TRY(load(file, wrapper)))
        return *key;
    if (TRY(files::exists(folder / account_folder::database)))
        return std::unexpected(StoreError::Key{Problem::Missing, "velmo.key is missing"});
    TRY(files::create_private_folder(folder));
    auto key = Secret<32>::random();
    // The key is returned only once it is on disk; otherwise a database could be encrypted with a
    // key that is lost when the process ends.
    TRY(save(file, key, wrapper));
    return key;
}

} // namespace velmo::key_files
