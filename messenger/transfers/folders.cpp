#include "messenger/transfers/folders.h"

#include "core/file_names.h"
#include "core/ids.h"
#include "core/json.h"
#include "core/log.h"
#include "core/text.h"
#include "messenger/engine/account_settings.h"
#include "messenger/engine/state.h"
#include "messenger/records/id_list.h"
#include "messenger/records/names.h"
#include "messenger/transfers/transfers.h"
#include "platform/file_io.h"
#include "platform/user_folders.h"

#include <algorithm>
#include <ranges>

namespace velmo::folders {

namespace fs = std::filesystem;

namespace {

constexpr auto log_target = "velmo_messenger";
constexpr std::string_view chosen_downloads = "downloads_dir";
constexpr std::string_view account_folder = "downloads_folder";
constexpr std::string_view moved_folder = "moved_folder";

/// Saved pictures have large rows, so only a few are updated at a time to keep texts from waiting.
constexpr std::size_t moved_at_once = 8;

/// A folder that was renamed while files in it are still stored with their old paths.
struct Move {
    std::string from;
    std::string to;
};

std::optional<Move> read_move(MessengerState& state) {
    const auto stored = json::parse(settings::text(state, moved_folder));
    const auto* names = stored ? stored->as_array() : nullptr;
    if (!names || names->size() != 2 || !names->front().as_text() || !names->back().as_text())
        return std::nullopt;
    return Move{.from = *names->front().as_text(), .to = *names->back().as_text()};
}

sqlite::Result<void> write_move(sqlite::Connection& db, const std::optional<Move>& move) {
    const auto text = move ? json::write(json::Array{move->from, move->to}) : std::string();
    return Store::set_meta(db, moved_folder, bytes_of(text));
}

/// The files whose stored path is in a folder that was renamed.
Result<std::vector<std::string>> files_in(MessengerState& state, const std::string& folder) {
    return state.store->read_aside([&](sqlite::Connection& db) -> Result<std::vector<std::string>> {
        return TRY(db.all<std::string>("SELECT id FROM file WHERE state IN ('saved', 'remote', 'failed') AND "
                                       "substr(savedRef, 1, length(?1)) = ?1",
                                       folder + "/"));
    });
}

sqlite::Result<void> move_files(sqlite::Connection& db, std::span<const std::string> files,
                                const Move& move) {
    TRY(db.run("UPDATE file SET savedRef = ?1 || substr(savedRef, length(?2) + 1) "
               "WHERE id IN (SELECT value FROM json_each(?3)) AND substr(savedRef, 1, length(?2)) = ?2",
               move.to + "/", move.from + "/", id_list(files)));
    return {};
}

bool is_folder(const fs::path& path) {
    std::error_code error;
    return fs::is_directory(fs::symlink_status(path, error));
}

/// Renames a folder if it exists and the new name is unused. The secret account never does this: the main
/// account may have saved files in the same folder, which it would then consider lost.
awaitable<void> rename(std::shared_ptr<MessengerState> state, fs::path from, fs::path to) {
    std::error_code error;
    if (state->profile == Messenger::Profile::Secret || from == to || !is_folder(from) ||
        (fs::exists(to, error) && !fs::equivalent(from, to, error)))
        co_return;
    // Noted before renaming: if the old place were forgotten, every file in the folder would seem lost.
    const Move move{.from = from, .to = to};
    const auto noted = state->store->write([&](sqlite::Connection& db) { return write_move(db, move); });
    if (!noted || !text::is_valid_utf8(move.from))
        co_return;
    if (const auto renamed = files::rename(from, to); !renamed)
        log::warn(log_target, "{}", renamed.error().text());
    co_await finish_move(state);
}

/// The current and the intended name of a person's folder.
struct PersonFolder {
    std::optional<std::string> name;
    std::string wanted;
};

sqlite::Result<PersonFolder> folder_of(sqlite::Connection& db, const AccountId& account) {
    PersonFolder folder;
    folder.name = TRY(db.first<std::optional<std::string>>(
                          "SELECT folder FROM (SELECT account, folder FROM contact UNION ALL "
                          "SELECT account, folder FROM knownPeer) WHERE account = ? AND folder IS NOT NULL",
                          account))
                      .value_or(std::nullopt);
    auto taken =
        TRY(db.all<std::string>("SELECT folder FROM contact WHERE folder IS NOT NULL AND account <> ?1 "
                                "UNION SELECT folder FROM knownPeer "
                                "WHERE folder IS NOT NULL AND account <> ?1",
                                account));
    std::ranges::transform(taken, taken.begin(), text::lower);
    auto name = folder_name(TRY(names::display_name(db, account)));
    if (name.empty())
        name = "Unknown";
    folder.wanted = name;
    for (int number = 2; std::ranges::count(taken, text::lower(folder.wanted)) > 0; ++number)
        folder.wanted = fmt::format("{} {}", name, number);
    return folder;
}

sqlite::Result<void> store_folder(sqlite::Connection& db, const AccountId& account,
                                  const std::string& folder) {
    if (TRY(db.run("UPDATE contact SET folder = ? WHERE account = ?", folder, account)) > 0)
        return {};
    auto person = TRY(KnownPeerRow::get(db, account))
                      .value_or(KnownPeerRow{.account = account, .name = {}, .seen_at = now_ms()});
    person.folder = folder;
    return person.upsert(db);
}

} // namespace

fs::path downloads(MessengerState& state) {
    if (auto folder = state.transfers.downloads_folder())
        return *folder;
    const auto chosen = settings::text(state, chosen_downloads);
    return chosen.empty() ? user_downloads_folder() : fs::path(chosen);
}

Result<> choose_downloads(MessengerState& state, const fs::path& folder) {
    return state.store->write([&](sqlite::Connection& db) -> Result<> {
        TRY(Store::set_meta(db, chosen_downloads, bytes_of(folder.native())));
        return {};
    });
}

std::string name_of_account(MessengerState& state) {
    const auto name = folder_name(settings::text(state, "name"));
    return name.empty() ? "velmo" : "velmo-" + name;
}

awaitable<Result<fs::path>> of_account(std::shared_ptr<MessengerState> state) {
    const auto wanted = name_of_account(*state);
    const auto last = settings::text(*state, account_folder);
    const auto parent = downloads(*state);
    if (last != wanted) {
        if (!last.empty())
            co_await rename(state, parent / last, parent / wanted);
        const auto stored = state->store->write(
            [&](sqlite::Connection& db) { return Store::set_meta(db, account_folder, bytes_of(wanted)); });
        if (!stored)
            co_return std::unexpected(MessengerError(stored.error()));
    }
    co_return parent / wanted;
}

awaitable<Result<fs::path>> of_person(std::shared_ptr<MessengerState> state, AccountId account) {
    const auto root = co_await of_account(state);
    if (!root)
        co_return root;
    const auto folder = state->store->read([&](sqlite::Connection& db) { return folder_of(db, account); });
    if (!folder)
        co_return std::unexpected(MessengerError(folder.error()));
    const auto path = *root / folder->wanted;
    if (folder->name && folder->name != folder->wanted)
        co_await rename(state, *root / *folder->name, path);
    if (const auto made = files::create_private_folder(path); !made)
        co_return std::unexpected(MessengerError(StoreError(made.error())));
    if (folder->name != folder->wanted) {
        const auto stored = state->store->write(
            [&](sqlite::Connection& db) { return store_folder(db, account, folder->wanted); });
        if (!stored)
            co_return std::unexpected(MessengerError(stored.error()));
    }
    co_return path;
}

awaitable<void> finish_move(std::shared_ptr<MessengerState> state) {
    const auto move = read_move(*state);
    if (!move)
        co_return;
    // If the old folder still exists, nothing was moved.
    auto files =
        is_folder(move->from) ? std::vector<std::string>() : (co_await on(state->workers, [&] {
                                                                 return files_in(*state, move->from);
                                                             })).value_or(std::vector<std::string>());
    for (std::span<const std::string> rest = files; !rest.empty();) {
        const auto some = rest.first(std::min(rest.size(), moved_at_once));
        rest = rest.subspan(some.size());
        const auto moved = co_await on(state->workers, [&] {
            return state->store->write([&](sqlite::Connection& db) { return move_files(db, some, *move); });
        });
        if (!moved)
            co_return; // the next start continues
    }
    std::ignore = state->store->write([](sqlite::Connection& db) { return write_move(db, std::nullopt); });
}

} // namespace velmo::folders
