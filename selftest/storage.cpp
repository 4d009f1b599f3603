#include "core/try.h"
#include "platform/wrapping_keys.h"
#include "selftest/checks.h"
#include "selftest/own_thread.h"
#include "store/key_files.h"
#include "store/pin_keys.h"
#include "store/store.h"

namespace velmo::selftest {
namespace {

namespace fs = std::filesystem;

/// Returns the value, or the name of the step that failed with its error.
template <class T> std::expected<T, std::string> step(const char* what, std::expected<T, StoreError> done) {
    if (!done)
        return std::unexpected(fmt::format("{}: {}", what, done.error().text()));
    if constexpr (std::is_void_v<T>)
        return {};
    else
        return std::move(*done);
}

/// The key that encrypts others is created on first use and stays, because accounts will depend on it.
Finding wrap_a_key(const fs::path& folder) {
    const auto wrapper = desktop_key_wrapper();
    const auto file = folder / "selftest.key";
    const auto key = Secret<32>::random();
    TRY(step("kept", key_files::save(file, key, *wrapper)));
    const auto found = TRY(step("read back", key_files::load(file, *wrapper)));
    const auto wrapped = files::read(file);
    if (found != key || !wrapped || !*wrapped)
        return std::unexpected("read back, not the same");
    return fmt::format("wrapped for this user, unwrapped, the same ({})",
                       kept_by_keyring(**wrapped) ? "the keyring keeps the key"
                                                  : "no keyring: a file keeps the key");
}

Finding use_a_database(const fs::path& folder) {
    constexpr auto name = "selftest";
    constexpr std::string_view value = "written";
    const auto file = folder / "selftest.db";
    auto store = TRY(step("made", Store::open(file, Secret<32>::random())));
    TRY(step("written", store->write([&](auto& db) { return Store::set_meta(db, name, bytes_of(value)); })));
    const auto read = TRY(step("read", store->read([&](auto& db) { return Store::get_meta(db, name); })));
    if (!read || text_of(*read) != value)
        return std::unexpected("read back, not the same");
    const auto [version, provider] = TRY(step("cipher", store->cipher_info()));
    store.reset();
    for (const auto* part : {"", "-wal", "-shm"})
        if (const auto removed = files::remove(file.native() + part); !removed)
            return std::unexpected("deleted: " + removed.error().text());
    return fmt::format("made, written, read, deleted (SQLCipher {}, {})", version, provider);
}

} // namespace

void check_storage(const fs::path& folder, CheckList& checks) {
    // The user may have to unlock the keyring.
    checks.time("key wrapping", [&] { return on_own_thread(60s, [folder] { return wrap_a_key(folder); }); });
    checks.time("SQLCipher", [&] { return on_own_thread(5s, [folder] { return use_a_database(folder); }); });
    checks.time("PIN stretching", [] -> Finding {
        stretch_pin("135790", {});
        return fmt::format("PBKDF2-SHA256, {} rounds", pin_rounds);
    });
}

} // namespace velmo::selftest
