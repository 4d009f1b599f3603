#pragma once
#include "platform/tests/temporary_folder.h"
#include "platform/wrapping_keys.h"
#include "store/account_folder.h"
#include "store/vault.h"

#include <gtest/gtest.h>

namespace velmo {

/// A desktop without a keyring.
struct NoKeyring : WrappingKeys {
    static KeyError none() { return {KeyError::Problem::NoKeyring, "none"}; }
    KeyResult<std::optional<WrappingKey>> any() override { return std::unexpected(none()); }
    KeyResult<std::optional<WrappingKey>> find(const WrappingKey::Id&) override {
        return std::unexpected(none());
    }
    KeyResult<void> add(const WrappingKey&) override { return std::unexpected(none()); }
};

inline PinResult<void> set_name(Store& store, std::string_view name) {
    TRY(store.write([&](auto& db) { return Store::set_meta(db, "name", bytes_of(name)); }));
    return {};
}

inline std::string name_in(Store& store) {
    auto name = store.read([&](auto& db) { return Store::get_meta(db, "name"); }).value();
    return name ? std::string(text_of(*name)) : "(new)";
}

/// Ada's account in a folder, with PINs that are cheap to check.
class VaultTest : public testing::Test {
protected:
    VaultTest() { EXPECT_TRUE(set_name(*vault.open_account().value(), "Ada")); }

    std::filesystem::path file(const char* name) const { return folder / name; }
    bool exists(const char* name) const { return std::filesystem::exists(file(name)); }

    std::string name_in_main(const Secret<32>& key) const {
        return name_in(*Store::open(file(account_folder::database), key).value());
    }
    std::string name_in_secret(const Secret<32>& key) const {
        return name_in(
            *Store::open(file(account_folder::secret_account) / account_folder::database, key).value());
    }

    TemporaryFolder user;
    std::filesystem::path folder = user.path() / "account";
    std::unique_ptr<KeyWrapper> wrapper =
        key_wrapper(std::make_unique<NoKeyring>(), folder_keys(user.path() / "keys"));
    Vault vault{folder, *wrapper, 10};
};

} // namespace velmo
