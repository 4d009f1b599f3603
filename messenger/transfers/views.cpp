#include "messenger/engine/account_settings.h"
#include "messenger/engine/operate.h"
#include "messenger/engine/read.h"
#include "messenger/engine/sending.h"
#include "messenger/files.h"
#include "messenger/records/file_rows.h"
#include "messenger/records/id_list.h"
#include "messenger/records/names.h"
#include "messenger/transfers/content.h"
#include "messenger/transfers/file_views.h"
#include "messenger/transfers/folders.h"
#include "messenger/transfers/saving.h"
#include "messenger/transfers/transfers.h"

#include <algorithm>
#include <tuple>

namespace velmo {
namespace {

using std::chrono::steady_clock;

/// After this time without a sign of life, somebody's transfer counts as interrupted.
constexpr std::chrono::seconds pauses_after{16};
/// Anything larger is neither shown nor played.
constexpr std::int64_t largest_shown = 512LL << 20;

/// The details of a file that a list of messages doesn't show.
struct RestOfFile : Record<RestOfFile> {
    std::string id;
    std::optional<std::string> msg;
    std::optional<Bytes> preview;
    Word<FileState> state;
    std::optional<std::string> saved_ref;
    double progress = 0;

    static constexpr std::string_view table = "file";
    static constexpr std::tuple columns{
        key_column("id", &RestOfFile::id),          column("msg", &RestOfFile::msg),
        column("preview", &RestOfFile::preview),    column("state", &RestOfFile::state),
        column("savedRef", &RestOfFile::saved_ref), column("progress", &RestOfFile::progress),
    };
};

sqlite::Result<std::optional<FileDetails>> details(MessengerState& state, sqlite::Connection& db,
                                                   const std::string& id) {
    auto views = TRY(file_views(state, db, id_list(std::vector{id})));
    auto rest = TRY(RestOfFile::get(db, id));
    if (views.empty() || !rest)
        return std::nullopt;
    FileDetails details{.file = std::move(views.begin()->second),
                        .progress = rest->progress,
                        .preview = std::move(rest->preview),
                        .message = rest->msg,
                        .mine = true};
    if (rest->state == FileState::Saved && rest->saved_ref)
        details.saved_as = *rest->saved_ref;
    if (const auto message = rest->msg ? TRY(MessageRow::get(db, *rest->msg)) : std::nullopt) {
        details.conversation = message->conv;
        details.ts = message->ts;
        details.mine = message->author.empty();
    }
    return details;
}

FileRecipient describe(MessengerState& state, const std::string& file, const AccountId& account,
                       bool has_it) {
    FileRecipient recipient{.account = account};
    const auto progress = state.transfers.recipient_progress(file, account);
    if (has_it) {
        recipient.state = FileRecipient::State::HasIt;
        recipient.progress = 1;
    } else if (progress) {
        const bool is_moving = steady_clock::now() - progress->time < pauses_after;
        recipient.state = is_moving ? FileRecipient::State::Receiving : FileRecipient::State::Paused;
        recipient.progress = progress->fraction;
    }
    return recipient;
}

sqlite::Result<std::optional<std::vector<FileRecipient>>>
read_recipients(MessengerState& state, sqlite::Connection& db, const std::string& id) {
    const auto sent = TRY(file_rows::with_message(db, id));
    const auto chat = sent ? TRY(ConversationRow::get(db, sent->message.conv)) : std::nullopt;
    if (!chat || !sent->message.author.empty())
        return std::nullopt;
    const auto accounts = TRY(recipients(db, *chat));
    const auto holders = TRY(file_rows::holders(db, id));
    auto names = TRY(names::display_names(db, accounts));
    std::vector<FileRecipient> all;
    for (const auto& account : accounts) {
        all.push_back(describe(state, id, account, holders.contains(account)));
        all.back().name = std::move(names.at(account));
    }
    std::ranges::sort(all, {}, [](const FileRecipient& recipient) {
        return std::tie(recipient.state, recipient.name, recipient.account);
    });
    return all;
}

std::optional<Bytes> read_copy(const std::filesystem::path& path) {
    std::error_code error;
    const auto size = std::filesystem::file_size(path, error);
    if (error || std::cmp_greater(size, largest_shown))
        return std::nullopt;
    return files::read(path).value_or(std::nullopt);
}

/// Includes a saved copy that was changed, since that is what the user has now.
Result<Bytes> read_content(MessengerState& state, const std::string& id) {
    auto file = TRY(state.store->read_aside([&](sqlite::Connection& db) { return FileRow::get(db, id); }));
    if (!file)
        return std::unexpected(MessengerError::UnknownMessage);
    if (file->state == FileState::Saved && file->saved_ref)
        if (auto copy = read_copy(*file->saved_ref))
            return std::move(*copy);
    if (file->state == FileState::Complete && file->size <= largest_shown)
        if (auto content = TRY(state.store->read_aside(
                [&](sqlite::Connection& db) { return FileRow::read_content(db, id); })))
            return std::move(*content);
    return file->preview ? Result<Bytes>(std::move(*file->preview))
                         : std::unexpected(MessengerError::NotHere);
}

} // namespace

namespace views {

std::optional<FileDetails> file(const Messenger& messenger, std::string_view id) {
    return read(messenger, "a file",
                [&](MessengerState& state, sqlite::Connection& db) -> Result<std::optional<FileDetails>> {
                    return TRY(details(state, db, std::string(id)));
                })
        .value_or(std::nullopt);
}

std::optional<std::vector<FileRecipient>> file_recipients(const Messenger& messenger, std::string_view id) {
    return read(messenger, "who has a file",
                [&](MessengerState& state,
                    sqlite::Connection& db) -> Result<std::optional<std::vector<FileRecipient>>> {
                    return TRY(read_recipients(state, db, std::string(id)));
                })
        .value_or(std::nullopt);
}

Operation<Bytes> file_content(const Messenger& messenger, std::string id) {
    return operate(messenger.state(), messenger.state().workers, read_content, std::move(id));
}

bool saves_files(const Messenger& messenger) {
    return settings::text(messenger.state(), saving::saves_by_default) != "0";
}

bool saves_files_of(const Messenger& messenger, const AccountId& account) {
    return messenger.state()
        .store->read([&](sqlite::Connection& db) { return saving::wants_files_from(db, account); })
        .value_or(false);
}

std::filesystem::path downloads_folder(const Messenger& messenger) {
    return folders::downloads(messenger.state());
}

std::filesystem::path account_folder(const Messenger& messenger) {
    auto& state = messenger.state();
    return folders::downloads(state) / folders::name_of_account(state);
}

} // namespace views
} // namespace velmo
