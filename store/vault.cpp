#include "store/vault.h"

#include "core/key_wrap.h"
#include "core/text.h"
#include "core/try.h"
#include "store/account_folder.h"
#include "store/key_files.h"
#include "store/secret_account.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <thread>

namespace velmo {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

using Problem = PinError::Problem;

constexpr unsigned erasing_fail = 10;

std::unexpected<PinError> failure(Problem problem) { return std::unexpected(PinError(problem)); }

/// Whether a wrap exists but is invalid: then the PIN isn't to blame.
bool is_damaged(const std::optional<Bytes>& wrap) {
    return wrap && wrap->size() != std::tuple_size_v<KeyWrap>;
}

std::optional<Secret<32>> open_wrap(const Secret<32>& key, const std::optional<Bytes>& wrap) {
    return wrap ? unwrap_key(key, *wrap) : std::nullopt;
}

/// An unlocked key must not stay beside the lock. If something is still using its file, it gets a moment to
/// let go.
FileResult<void> remove_key(const fs::path& file) {
    for (int tries_left = 5;; --tries_left) {
        auto removed = files::remove(file);
        if (removed || tries_left == 0)
            return removed;
        std::this_thread::sleep_for(20ms);
    }
}

} // namespace

std::string PinError::text() const {
    switch (problem) {
    case Problem::BadFormat:
        return "a PIN is 6 digits";
    case Problem::Wrong:
        return "wrong PIN";
    case Problem::OtherAccount:
        return "that's the other account's PIN";
    case Problem::NotSet:
        return "set a PIN first";
    case Problem::NoPin:
        return "there's no PIN";
    case Problem::Damaged:
        return "the lock's files are damaged";
    case Problem::Store:
        return store->text();
    }
    std::unreachable();
}

Vault::Vault(fs::path folder, KeyWrapper& wrapper, unsigned rounds)
    : m_folder(std::move(folder)), m_wrapper(&wrapper), m_rounds(rounds) {}

std::expected<std::unique_ptr<Store>, StoreError> Vault::open_account(const std::function<void()>& on_key) {
    if (TRY(files::exists(file(account_folder::erasing))))
        TRY(wipe());
    if (TRY(files::exists(file(account_folder::main_wrap))))
        return std::unexpected(StoreError::Locked());
    auto key = TRY(key_files::account_key(m_folder, *m_wrapper));
    on_key();
    auto store = TRY(Store::open(file(account_folder::database), key));
    remove_what_a_lock_left();
    return store;
}

bool Vault::has_pin() const {
    return files::exists(file(account_folder::main_wrap)).value_or(false) &&
           !files::exists(file(account_folder::erasing)).value_or(false);
}

bool Vault::has_quick_unlock() const {
    return has_pin() && files::exists(file(account_folder::quick_key)).value_or(false);
}

bool Vault::has_secret_account() const {
    return files::exists(file(account_folder::secret_wrap)).value_or(false);
}

// Unlocking

PinResult<PinKeys> Vault::pin_keys(std::string_view pin) {
    auto salt = TRY(files::read(file(account_folder::salt)));
    auto device = TRY(key_files::load(file(account_folder::device), *m_wrapper));
    if (!salt || !device) {
        // If it was lost, creating a new one would make every PIN wrong.
        if (TRY(files::exists(file(account_folder::main_wrap))) ||
            TRY(files::exists(file(account_folder::secret_wrap))))
            return failure(Problem::Damaged);
    }
    if (!salt) {
        auto fresh = random_bytes<sizeof(PinSalt)>();
        TRY(files::replace(file(account_folder::salt), fresh));
        salt.emplace(fresh.begin(), fresh.end());
    }
    if (!device) {
        device = Secret<32>::random();
        TRY(key_files::save(file(account_folder::device), *device, *m_wrapper));
    }
    PinSalt salt_bytes;
    if (salt->size() != salt_bytes.size())
        return failure(Problem::Damaged);
    std::ranges::copy(*salt, salt_bytes.begin());
    return PinKeys(stretch_pin(pin, salt_bytes, m_rounds), *device);
}

PinResult<Secret<32>> Vault::unlock(std::string_view pin) {
    auto wrap = TRY(files::read(file(account_folder::main_wrap)));
    if (!wrap)
        return failure(Problem::NoPin);
    auto keys = TRY(pin_keys(pin));
    auto key = open_wrap(keys.main, wrap);
    if (!key)
        return failure(is_damaged(wrap) ? Problem::Damaged : Problem::Wrong);
    return *key;
}

PinResult<UnlockedKeys> Vault::unlock_with_pin(std::string_view pin) {
    if (!has_pin())
        return failure(Problem::NoPin);
    if (!is_pin(pin))
        return std::unexpected(count_failure());
    auto settled = secret_account::settle(m_folder);
    auto main_wrap = TRY(files::read(file(account_folder::main_wrap)));
    auto secret_wrap = TRY(files::read(file(account_folder::secret_wrap)));

    auto keys = TRY(pin_keys(pin));
    if (auto key = open_wrap(keys.main, main_wrap)) {
        std::ignore = set_fails(0);
        std::ignore = remove_unlocked_copies(*key);
        return UnlockedKeys{*key};
    }
    if (auto key = open_wrap(keys.secret_account, secret_wrap)) {
        std::ignore = set_fails(0);
        TRY(settled); // otherwise the folder may still be that of an earlier secret account
        return open_secret_account(*key);
    }
    if (is_damaged(main_wrap) || is_damaged(secret_wrap))
        return failure(Problem::Damaged);
    return std::unexpected(count_failure());
}

PinResult<UnlockedKeys> Vault::open_secret_account(const Secret<32>& key) {
    auto main_key = TRY(secret_account::main_key(m_folder, key));
    if (!main_key)
        return failure(Problem::Damaged);
    std::ignore = remove_unlocked_copies(*main_key);
    return UnlockedKeys{*main_key, key};
}

PinResult<UnlockedKeys> Vault::unlock_with_quick_key() {
    if (!has_quick_unlock())
        return failure(Problem::NoPin);
    auto key = TRY(key_files::load(file(account_folder::quick_key), *m_wrapper));
    if (!key)
        return failure(Problem::Damaged);
    std::ignore = set_fails(0);
    std::ignore = remove_unlocked_copies(*key);
    return UnlockedKeys{*key};
}

// Failed tries

unsigned Vault::fails() const {
    auto content = files::read(file(account_folder::fails));
    if (!content || !*content)
        return 0;
    auto digits = text::trim(text_of(**content));
    if (digits.starts_with('+'))
        digits.remove_prefix(1);
    unsigned count = 0;
    auto [end, error] = std::from_chars(digits.begin(), digits.end(), count);
    return error == std::errc() && end == digits.end() ? count : 0;
}

FileResult<void> Vault::set_fails(unsigned count) {
    if (count == fails())
        return {};
    return files::replace(file(account_folder::fails), bytes_of(fmt::format("{}", count)));
}

std::chrono::seconds Vault::wait_after(unsigned fails) {
    return fails < 3 ? 0s : std::chrono::seconds(std::min(1U << std::min(fails - 3, 5U), 30U));
}

PinError Vault::count_failure() {
    auto count = std::min(fails(), erasing_fail - 1) + 1;
    if (count < erasing_fail) {
        // If the count couldn't be stored, an attacker could try forever. So there is no answer unless it
        // was.
        if (auto counted = set_fails(count); !counted)
            return counted.error();
    } else if (secret_account::remove(m_folder)) {
        std::ignore = set_fails(0); // if this fails, the next wrong PIN erases again, which does no harm
    }
    PinError error(Problem::Wrong);
    error.fails = count;
    error.wait = wait_after(count);
    return error;
}

// Settings

PinResult<void> Vault::set_pin(std::optional<std::string_view> current, std::string_view pin) {
    if (!is_pin(pin))
        return failure(Problem::BadFormat);
    auto plain_key = file(account_folder::plain_key);
    auto main_wrap = file(account_folder::main_wrap);
    bool had_pin = TRY(files::exists(main_wrap));
    if (had_pin && !current)
        return failure(Problem::Wrong);

    Secret<32> key;
    if (had_pin) {
        key = TRY(unlock(*current));
        TRY(remove_unlocked_copies(key));
    } else {
        key = TRY(key_files::account_key(m_folder, *m_wrapper));
        remove_what_a_lock_left();
    }
    auto keys = TRY(pin_keys(pin));
    if (open_wrap(keys.secret_account, TRY(files::read(file(account_folder::secret_wrap)))))
        return failure(Problem::OtherAccount);
    // From here on the PIN opens the account, and only then is the plain key removed.
    TRY(files::replace_or_undo(main_wrap, wrap_key(keys.main, key)));
    if (had_pin)
        return {};
    auto removed = remove_key(plain_key);
    if (!removed && files::exists(plain_key).value_or(false))
        std::ignore = files::remove(main_wrap); // go back to the plain key, which still opens the account
    TRY(removed);
    return {};
}

PinResult<void> Vault::remove_pin(std::string_view pin) {
    auto plain_key = file(account_folder::plain_key);
    auto main_wrap = file(account_folder::main_wrap);
    auto key = TRY(unlock(pin));
    PinResult<void> opened = key_files::save(plain_key, key, *m_wrapper);
    if (opened)
        opened = files::remove(main_wrap);
    // What counts is whether the lock still exists, not whether each step succeeded: while it does, the plain
    // key must go again; once it doesn't, the plain key is the only one.
    if (TRY(files::exists(main_wrap))) {
        std::ignore = remove_key(plain_key);
        return opened;
    }
    remove_what_a_lock_left();
    return {};
}

PinResult<void> Vault::turn_on_quick_unlock(std::string_view pin) {
    auto key = TRY(unlock(pin));
    auto saved = key_files::save(file(account_folder::quick_key), key, *m_wrapper);
    if (!saved)
        std::ignore = turn_off_quick_unlock();
    TRY(saved);
    return {};
}

PinResult<void> Vault::turn_off_quick_unlock() {
    TRY(remove_key(file(account_folder::quick_key)));
    return {};
}

PinResult<void> Vault::set_secret_pin(std::string_view secret_pin, std::string_view pin) {
    if (!has_pin())
        return failure(Problem::NotSet);
    if (!is_pin(secret_pin))
        return failure(Problem::BadFormat);
    auto main_key = TRY(unlock(pin));
    auto keys = TRY(pin_keys(secret_pin));
    if (open_wrap(keys.main, TRY(files::read(file(account_folder::main_wrap)))))
        return failure(Problem::OtherAccount);
    TRY(secret_account::replace(m_folder, main_key, keys.secret_account));
    return {};
}

// Cleaning up

/// After a kill or a failed removal, the account's key can be left unlocked beside the lock.
PinResult<void> Vault::remove_unlocked_copies(const Secret<32>& key) {
    auto plain_key = file(account_folder::plain_key);
    TRY(files::remove_unfinished(plain_key));
    TRY(files::remove_unfinished(file(account_folder::quick_key)));
    auto found = key_files::load(plain_key, *m_wrapper);
    // A different key isn't a copy of this one: it may be the only key to a backup that somebody restored.
    if (found && *found && **found == key)
        TRY(remove_key(plain_key));
    return {};
}

/// Without a lock, files that belonged to one are useless, and would take effect again with the next lock.
void Vault::remove_what_a_lock_left() {
    std::ignore = secret_account::remove(m_folder);
    std::ignore = files::remove(file(account_folder::quick_key));
    std::ignore = set_fails(0);
}

std::expected<void, StoreError> Vault::wipe() {
    // A lock without its account would never open anything. If the drive is so full that this marker can't be
    // written, go on without it.
    std::ignore = files::replace(file(account_folder::erasing), {});
    TRY(secret_account::remove(m_folder));
    // The databases go first: keys without a database don't prevent a new account, but a database without its
    // key does.
    for (auto suffix : {"-wal", "-shm", ""})
        TRY(files::remove(file(account_folder::database) += suffix));
    for (auto name :
         {account_folder::main_wrap, account_folder::quick_key, account_folder::plain_key,
          account_folder::device, account_folder::salt, account_folder::fails, account_folder::erasing})
        TRY(files::remove(file(name)));
    return {};
}

} // namespace velmo
