#include "store/secret_account.h"

#include "core/key_wrap.h"
#include "core/try.h"
#include "store/account_folder.h"
#include "store/store.h"

namespace velmo::secret_account {

namespace fs = std::filesystem;

namespace {

constexpr auto main_key_name = "main_key";

std::expected<std::optional<Secret<32>>, StoreError> main_key_in(const fs::path& account,
                                                                 const Secret<32>& database_key) {
    auto database = account / account_folder::database;
    if (!TRY(files::exists(database))) // opening it would create one
        return std::nullopt;
    auto store = TRY(Store::open(database, database_key));
    auto value = TRY(store->read([](auto& db) { return Store::get_meta(db, main_key_name); }));
    if (!value)
        return std::nullopt;
    auto main_key = Secret<32>::from(*value);
    wipe(*value);
    return main_key;
}

/// Builds the new account beside the old one; the last step makes it the current one.
std::expected<void, StoreError> build(const fs::path& folder, const Secret<32>& main_key,
                                      const Secret<32>& pin_key) {
    auto account = folder / account_folder::new_secret_account;
    auto key = Secret<32>::random();
    {
        auto store = TRY(Store::open(account / account_folder::database, key));
        TRY(store->write([&](auto& db) { return Store::set_meta(db, main_key_name, main_key.view()); }));
    }
    if (TRY(main_key_in(account, key)) != main_key)
        return std::unexpected(StoreError::WrongKey());
    auto wrap = wrap_key(pin_key, key);
    TRY(files::replace(account / account_folder::secret_wrap, wrap));
    TRY(files::replace_or_undo(folder / account_folder::secret_wrap, wrap));
    return {};
}

} // namespace

FileResult<void> settle(const fs::path& folder) {
    auto fresh = folder / account_folder::new_secret_account;
    if (!TRY(files::exists(fresh)))
        return {};
    auto current = TRY(files::read(folder / account_folder::secret_wrap));
    if (!current || TRY(files::read(fresh / account_folder::secret_wrap)) != current)
        return files::remove_folder(fresh);
    // Nobody has the key of the previous account any more.
    auto place = folder / account_folder::secret_account;
    TRY(files::remove_folder(place));
    return files::rename(fresh, place);
}

std::expected<void, StoreError> replace(const fs::path& folder, const Secret<32>& main_key,
                                        const Secret<32>& pin_key) {
    TRY(settle(folder));
    auto built = build(folder, main_key, pin_key);
    std::ignore = settle(folder); // if this fails, the next unlock does it
    return built;
}

std::expected<std::optional<Secret<32>>, StoreError> main_key(const fs::path& folder,
                                                              const Secret<32>& database_key) {
    return main_key_in(folder / account_folder::secret_account, database_key);
}

FileResult<void> remove(const fs::path& folder) {
    TRY(settle(folder));
    // Once moved away, the account depends only on the wrap: until that is gone, settle() would move the
    // account back.
    auto place = folder / account_folder::secret_account;
    if (TRY(files::exists(place)))
        TRY(files::rename(place, folder / account_folder::new_secret_account));
    auto removed = files::remove(folder / account_folder::secret_wrap);
    TRY(settle(folder));
    return removed;
}

} // namespace velmo::secret_account
