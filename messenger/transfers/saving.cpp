#include "messenger/transfers/saving.h"

#include "core/file_names.h"
#include "core/ids.h"
#include "core/log.h"
#include "core/text.h"
#include "messenger/engine/account_settings.h"
#include "messenger/engine/state.h"
#include "messenger/records/conversations.h"
#include "messenger/transfers/content.h"
#include "messenger/transfers/folder_copies.h"
#include "messenger/transfers/folders.h"
#include "messenger/transfers/room_on_drive.h"
#include "messenger/transfers/transfers.h"
#include "platform/file_io.h"

namespace velmo::saving {

namespace fs = std::filesystem;

namespace {

constexpr auto log_target = "velmo_messenger";
constexpr std::int64_t largest_picture = 64LL << 20;
constexpr int preview_side = 1600;
constexpr int preview_quality = 70;

/// Notes where a complete file is about to be saved. Nothing means that it won't be saved; an empty path
/// means that the place isn't known yet.
sqlite::Result<void> store_place(sqlite::Connection& db, const std::string& file,
                                 const std::optional<std::string>& place) {
    TRY(db.run("UPDATE file SET savedRef = ? WHERE id = ? AND state = 'complete'", place, file));
    return {};
}

Result<> store_place(MessengerState& state, const std::string& file,
                     const std::optional<std::string>& place) {
    return state.store->write([&](sqlite::Connection& db) -> Result<> {
        TRY(store_place(db, file, place));
        return {};
    });
}

/// The small picture that is shown for a saved file.
std::optional<Bytes> make_preview(MessengerState& state, const FileRow& file) {
    if (file.kind != FileKind::Image || file.size > largest_picture || !state.transfers.desktop)
        return std::nullopt;
    const auto picture =
        state.store->read_aside([&](sqlite::Connection& db) { return FileRow::read_content(db, file.id); });
    if (!picture || !*picture)
        return std::nullopt;
    auto preview = state.transfers.desktop->small_picture(**picture, preview_side, preview_quality);
    return preview.empty() ? std::nullopt : std::optional(std::move(preview));
}

/// Whether an interrupted run has already saved the file there.
awaitable<bool> is_there(std::shared_ptr<MessengerState> state, FileRow file) {
    const fs::path place = *file.saved_ref;
    if (place.empty())
        co_return false;
    std::ignore = files::remove_unfinished(place);
    file.state = FileState::Saved;
    const auto copy = content::Source::find(file);
    const auto digest = copy ? co_await content::digest(state, *copy) : Result<std::string>();
    co_return copy&& digest == file.sha256;
}

awaitable<Result<fs::path>> put_into_folder(std::shared_ptr<MessengerState> state, SentFile sent) {
    const auto turn = co_await state->transfers.saving.lock();
    if (co_await is_there(state, sent.file))
        co_return fs::path(*sent.file.saved_ref);
    const auto folder = co_await folders::of_person(state, sent.message.author);
    if (!folder)
        co_return std::unexpected(folder.error());
    if (!has_room(*folder, sent.file.size))
        co_return std::unexpected(MessengerError(MessengerError::Store, "the drive is full"));
    auto note = [state, file = sent.file.id](const fs::path& path) -> Result<> {
        if (!text::is_valid_utf8(path.native())) // the file couldn't be found again
            return std::unexpected(MessengerError(MessengerError::Failed, "the folder has no proper name"));
        return store_place(*state, file, path.native());
    };
    co_return co_await copies::put_into(state, content::Source::stored(sent.file), *folder, sent.file.name,
                                        std::move(note));
}

/// Returns false if the message was deleted in the meantime.
Result<bool> mark_saved(MessengerState& state, const FileRow& file, const fs::path& path) {
    const auto preview = make_preview(state, file);
    return state.store->write([&](sqlite::Connection& db) -> Result<bool> {
        return TRY(db.run("UPDATE file SET state = 'saved', preview = ?, savedRef = ? "
                          "WHERE id = ? AND state = 'complete'",
                          preview, path.native(), file.id)) > 0;
    });
}

/// The saved copy is missing, so the file can be fetched again from the people who have it.
void miss(MessengerState& state, const SentFile& sent) {
    const auto& [file, message] = sent;
    if (file.state != FileState::Saved || message.author.empty()) // nobody else has the user's own files
        return;
    const auto missed = state.store->write([&](sqlite::Connection& db) {
        return db.run("UPDATE file SET state = 'remote', progress = 0 WHERE id = ? AND state = 'saved'",
                      file.id);
    });
    if (missed.value_or(0) > 0)
        state.emit(events::MessagesChanged{message.conv});
}

} // namespace

sqlite::Result<bool> wants_files_from(sqlite::Connection& db, const AccountId& account) {
    const auto contact = TRY(ContactRow::get(db, account));
    const auto known = TRY(KnownPeerRow::get(db, account));
    if (contact && contact->save_files)
        return *contact->save_files;
    if (known && known->save_files)
        return *known->save_files;
    if (settings::text(db, saves_by_default) == "0" || (contact && contact->state == ContactState::Blocked))
        return false;
    return (contact && contact->state == ContactState::Active) ||
           TRY(conversations::shares_group(db, account));
}

sqlite::Result<bool> is_wanted(MessengerState& state, sqlite::Connection& db, const SentFile& sent) {
    const auto& [file, message] = sent;
    if (state.profile == Messenger::Profile::Secret || conversation_kind(message.conv) == ChatKind::Secret ||
        message.author.empty() || message.status.text() == "history")
        return false;
    if (message.expires_at) // messages that disappear must not leave a copy behind
        return false;
    if (file.kind == FileKind::Sticker || file.kind == FileKind::Voice || file.kind == FileKind::Round)
        return false;
    return wants_files_from(db, message.author);
}

sqlite::Result<void> mark_wanted(sqlite::Connection& db, const std::string& file) {
    return store_place(db, file, std::string());
}

awaitable<void> save(std::shared_ptr<MessengerState> state, std::string id) {
    const auto sent =
        state->store->read([&](sqlite::Connection& db) { return file_rows::with_message(db, id); });
    if (!sent || !*sent || (*sent)->file.state != FileState::Complete || !(*sent)->file.saved_ref)
        co_return;
    const auto& [file, message] = **sent;
    const auto path = co_await put_into_folder(state, **sent);
    if (!path) {
        log::warn(log_target, "can't save a file: {}", path.error().message());
        std::ignore = store_place(*state, id, std::nullopt);
        co_return;
    }
    const auto marked = co_await on(state->workers, [&] { return mark_saved(*state, file, *path); });
    if (!marked)
        co_return; // the next start continues
    if (!*marked) {
        std::ignore = files::remove(*path);
        co_return;
    }
    state->emit(events::FileSaved{message.conv, id, path->native()});
    state->emit(events::MessagesChanged{message.conv});
    co_await content::clear(state, id);
}

void begin(MessengerState& state, const std::string& file) {
    static constexpr auto run = [](std::shared_ptr<MessengerState> state,
                                   std::string file) -> awaitable<void> {
        if (const auto claim = state->transfers.claim(file))
            co_await save(state, file);
    };
    state.spawn(run(state.shared_from_this(), file));
}

void go_on(MessengerState& state) {
    const auto files = state.store->read_aside([](sqlite::Connection& db) {
        return db.all<std::string>("SELECT id FROM file WHERE state = 'complete' AND savedRef IS NOT NULL");
    });
    if (files)
        for (const auto& file : *files)
            begin(state, file);
}

Result<content::Source> find_content(MessengerState& state, const FileRow& file) {
    if (auto source = content::Source::find(file))
        return std::move(*source);
    const auto sent =
        TRY(state.store->read([&](sqlite::Connection& db) { return file_rows::with_message(db, file.id); }));
    if (sent)
        miss(state, *sent);
    return std::unexpected(MessengerError::NotHere);
}

bool find_again(MessengerState& state, const SentFile& sent) {
    auto file = sent.file;
    file.state = FileState::Saved;
    if (!content::Source::find(file))
        return false;
    const auto found = state.store->write([&](sqlite::Connection& db) {
        return db.run("UPDATE file SET state = 'saved', progress = 1 WHERE id = ?", file.id);
    });
    state.emit(events::MessagesChanged{sent.message.conv});
    content::tidy(state); // the same blocks may have been fetched again in the meantime
    return found.value_or(0) > 0;
}

} // namespace velmo::saving
