#include "core/ids.h"
#include "core/text.h"
#include "messenger/engine/account_settings.h"
#include "messenger/engine/operate.h"
#include "messenger/files.h"
#include "messenger/transfers/fetching.h"
#include "messenger/transfers/file_sending.h"
#include "messenger/transfers/folder_copies.h"
#include "messenger/transfers/folders.h"
#include "messenger/transfers/saving.h"
#include "messenger/transfers/transfers.h"

/// What the user does with files.
namespace velmo {

namespace fs = std::filesystem;

namespace {

Result<FileRow> read_row(MessengerState& state, const std::string& id) {
    auto row = TRY(state.store->read([&](sqlite::Connection& db) { return FileRow::get(db, id); }));
    return row ? Result<FileRow>(std::move(*row)) : std::unexpected(MessengerError::UnknownMessage);
}

/// The sender of a file; empty for the user.
AccountId author_of(MessengerState& state, const FileRow& file) {
    return state.store
        ->read([&](sqlite::Connection& db) {
            return db.first<AccountId>("SELECT author FROM message WHERE id = ?", file.msg);
        })
        .value_or(std::nullopt)
        .value_or(AccountId());
}

Result<> fetch_file(MessengerState& state, const std::string& id) {
    const auto file = TRY(read_row(state, id));
    if (author_of(state, file).empty()) // if it isn't here, nobody else has it
        return std::unexpected(MessengerError::NotHere);
    state.transfers.searches.insist(id);
    fetching::begin(state, id);
    return {};
}

awaitable<Result<fs::path>> export_file(std::shared_ptr<MessengerState> state, std::string id,
                                        std::optional<fs::path> folder) {
    const auto file = read_row(*state, id);
    const auto source = file ? saving::find_content(*state, *file) : std::unexpected(file.error());
    if (!source)
        co_return std::unexpected(source.error());
    const auto turn = co_await state->transfers.saving.lock();
    const auto author = author_of(*state, *file);
    auto target = folder                          ? Result<fs::path>(*folder)
                  : !source->saved_copy().empty() ? source->saved_copy().parent_path()
                  : author.empty()                ? co_await folders::of_account(state)
                                                  : co_await folders::of_person(state, author);
    if (!target)
        co_return target;
    co_return co_await copies::put_into(state, *source, *target, file->name);
}

awaitable<Result<>> save_file_as(std::shared_ptr<MessengerState> state, std::string id, fs::path target) {
    const auto file = read_row(*state, id);
    const auto source = file ? saving::find_content(*state, *file) : std::unexpected(file.error());
    if (!source)
        co_return std::unexpected(source.error());
    co_return co_await copies::put_at(state, *source, std::move(target));
}

awaitable<Result<fs::path>> folder_of(std::shared_ptr<MessengerState> state, AccountId account) {
    const auto turn = co_await state->transfers.saving.lock();
    co_return co_await folders::of_person(state, std::move(account));
}

Result<> set_saves_files(MessengerState& state, bool on) {
    return state.store->write([&](sqlite::Connection& db) -> Result<> {
        TRY(Store::set_meta(db, saving::saves_by_default, bytes_of(on ? "1" : "0")));
        return {};
    });
}

Result<> set_saves_files_of(MessengerState& state, const AccountId& account, bool on) {
    TRY(state.store->write([&](sqlite::Connection& db) -> Result<> {
        if (TRY(db.run("UPDATE contact SET saveFiles = ? WHERE account = ?", on, account)) > 0)
            return {};
        auto person = TRY(KnownPeerRow::get(db, account))
                          .value_or(KnownPeerRow{.account = account, .name = {}, .seen_at = now_ms()});
        person.save_files = on;
        TRY(person.upsert(db));
        return {};
    }));
    state.emit(events::ContactsChanged{account});
    return {};
}

Result<> set_downloads_folder(MessengerState& state, const std::optional<fs::path>& folder) {
    TRY(folders::choose_downloads(state, folder.value_or(fs::path())));
    state.transfers.set_downloads_folder(folder);
    return {};
}

} // namespace

namespace operations {

Operation<std::string> send_file(Messenger& messenger, std::string conversation, OutgoingFile file) {
    auto& state = messenger.state();
    // Later messages go below this one, even if the file takes a while to open.
    return before_the_end(state, sending::send, std::move(conversation), std::move(file), state.timestamp());
}
Operation<> fetch_file(Messenger& messenger, std::string id) {
    return at_once(messenger.state(), velmo::fetch_file, std::move(id));
}
Operation<fs::path> export_file(Messenger& messenger, std::string id, std::optional<fs::path> folder) {
    return in_own_time(messenger.state(), velmo::export_file, std::move(id), std::move(folder));
}
Operation<> save_file_as(Messenger& messenger, std::string id, fs::path target) {
    return in_own_time(messenger.state(), velmo::save_file_as, std::move(id), std::move(target));
}
Operation<fs::path> folder_of(Messenger& messenger, AccountId account) {
    return in_own_time(messenger.state(), velmo::folder_of, std::move(account));
}
Operation<> set_saves_files(Messenger& messenger, bool on) {
    return in_turn(messenger.state(), velmo::set_saves_files, on);
}
Operation<> set_saves_files_of(Messenger& messenger, AccountId account, bool on) {
    return in_turn(messenger.state(), velmo::set_saves_files_of, std::move(account), on);
}
Operation<> set_downloads_folder(Messenger& messenger, std::optional<fs::path> folder) {
    return in_turn(messenger.state(), velmo::set_downloads_folder, std::move(folder));
}
void use_downloads_folder(Messenger& messenger, fs::path folder) {
    messenger.state().transfers.set_downloads_folder(std::move(folder));
}

} // namespace operations
} // namespace velmo
