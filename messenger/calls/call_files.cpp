#include "messenger/calls/call_files.h"

#include "core/ids.h"
#include "core/log.h"
#include "core/media_types.h"
#include "messenger/engine/state.h"
#include "messenger/transfers/folder_copies.h"
#include "messenger/transfers/folders.h"
#include "messenger/transfers/new_content.h"
#include "messenger/transfers/saving.h"
#include "messenger/transfers/transfers.h"
#include "platform/file_io.h"

namespace velmo::calls {
namespace {

namespace fs = std::filesystem;

constexpr std::int64_t largest_file = 200 << 20;

fs::path folder_of_calls(const MessengerState& state) {
    return state.store->path().parent_path() / "call-files";
}

/// A completely received file and what is needed to save it.
struct Complete {
    fs::path path;
    std::string name;
    std::optional<AccountId> sender;
    std::optional<fs::path> saved_as;
    std::shared_ptr<const fs::path> folder; ///< keeps the file on disk until it is saved
};

std::optional<Complete> find(MessengerState& state, std::string_view id) {
    return state.calls->with([&](Table& table) -> std::optional<Complete> {
        const auto* file = table.current ? table.current->received_file(id) : nullptr;
        if (!file || !file->shown.complete)
            return std::nullopt;
        return Complete{file->path, file->shown.name, file->account, file->shown.saved_as,
                        table.current->folder};
    });
}

void mark_saved(MessengerState& state, const std::string& id, const fs::path& path) {
    const auto call = state.calls->with([&](Table& table) -> std::optional<std::string> {
        auto* file = table.current ? table.current->received_file(id) : nullptr;
        if (!file)
            return std::nullopt;
        file->shown.saved_as = path;
        return table.current->shown.id;
    });
    if (call)
        state.emit(events::CallFile{*call, id});
}

awaitable<Result<fs::path>> folder_for(std::shared_ptr<MessengerState> state, std::optional<AccountId> sender,
                                       std::optional<fs::path> chosen) {
    if (chosen)
        co_return *chosen;
    if (sender)
        co_return co_await folders::of_person(state, *sender);
    co_return folders::downloads(*state);
}

/// Whether to save somebody's files without asking. Files of secret calls are never saved that way.
bool is_wanted(MessengerState& state, std::uint64_t serial, const std::string& id) {
    const auto sender = state.calls->with([&](Table& table) -> std::optional<AccountId> {
        const auto* call = table.current.get();
        if (!call || call->serial != serial || call->is_secret())
            return std::nullopt;
        const auto* file = table.current->received_file(id);
        return file ? file->account : std::nullopt;
    });
    if (!sender || state.profile == Messenger::Profile::Secret)
        return false;
    return state.store->read([&](sqlite::Connection& db) { return saving::wants_files_from(db, *sender); })
        .value_or(false);
}

awaitable<void> save_unasked(std::shared_ptr<MessengerState> state, std::string id) {
    if (const auto saved = co_await save(state, id, {}); !saved)
        log::warn("velmo_messenger::calls", "call: can't save a file: {}", saved.error().message());
}

} // namespace

std::shared_ptr<const fs::path> make_folder(MessengerState& state, const Room& room) {
    const auto remove = [workers = state.workers](const fs::path* folder) {
        asio::post(workers, [path = *folder] { std::ignore = files::remove_folder(path); });
        delete folder;
    };
    return {new fs::path(folder_of_calls(state) / room.id), remove};
}

void remove_left_files(MessengerState& state) {
    asio::post(state.workers,
               [folder = folder_of_calls(state)] { std::ignore = files::remove_folder(folder); });
}

void save_if_wanted(MessengerState& state, std::uint64_t serial, const std::string& file) {
    if (is_wanted(state, serial, file))
        state.spawn(save_unasked(state.shared_from_this(), file));
}

awaitable<Result<fs::path>> save(std::shared_ptr<MessengerState> state, std::string id,
                                 std::optional<fs::path> chosen) {
    const auto turn = co_await state->transfers.saving.lock();
    const auto file = find(*state, id);
    if (!file)
        co_return std::unexpected(MessengerError::NotHere);
    if (file->saved_as)
        co_return *file->saved_as;
    const auto folder = co_await folder_for(state, file->sender, std::move(chosen));
    if (!folder)
        co_return std::unexpected(folder.error());
    const auto saved =
        co_await copies::put_into(state, content::Source::file(file->path), *folder, file->name);
    if (saved) {
        mark_saved(*state, id, *saved);
        co_await on(state->workers, [&] { std::ignore = files::remove(file->path); });
    }
    co_return saved;
}

awaitable<Result<>> send(std::shared_ptr<MessengerState> state, fs::path path) {
    const auto content = co_await on(state->workers, [&] { return NewContent::open(path); });
    if (!content)
        co_return std::unexpected(content.error());
    if (content->size() > largest_file)
        co_return std::unexpected(MessengerError::TooBig);
    auto name = path.filename().string();
    rtc::CallFile file{.id = new_file_id(),
                       .kind = "file",
                       .name = name,
                       .mime = std::string(media_type_of(name)),
                       .path = std::move(path),
                       .size = static_cast<std::uint64_t>(content->size())};
    co_return state->calls->with([&](Table& table) -> Result<> {
        if (!table.current)
            return std::unexpected(MessengerError::NoCall);
        if (table.current->room.server)
            return std::unexpected(
                MessengerError(MessengerError::Unsupported, "files go in a chat in a server call"));
        table.current->line->send_file(std::move(file));
        return {};
    });
}

} // namespace velmo::calls
