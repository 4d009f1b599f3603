#include "messenger/transfers/file_sending.h"

#include "core/base64url.h"
#include "core/envelope.h"
#include "core/file_names.h"
#include "core/hash.h"
#include "core/ids.h"
#include "core/media_types.h"
#include "core/text.h"
#include "messenger/engine/outgoing.h"
#include "messenger/engine/state.h"
#include "messenger/transfers/file_delivery.h"
#include "messenger/transfers/reading_in.h"
#include "messenger/transfers/room_on_drive.h"
#include "messenger/transfers/saving.h"
#include "messenger/transfers/transfers.h"
#include "store/blocks.h"

#include <algorithm>
#include <cerrno>

namespace velmo::sending {
namespace {

constexpr std::size_t longest_author = 64;

/// The size up to which the account waits for files that are still being read when it closes: they may lie on
/// a drive that the user is about to remove. With a larger one, the user would wait in vain.
constexpr std::int64_t largest_awaited = 64LL << 20;
constexpr std::int64_t largest_picture = 64LL << 20;
constexpr std::size_t largest_thumb = 3072;
constexpr int thumb_side = 96;
constexpr int thumb_quality = 50;

constexpr std::chrono::seconds presence_comes_within{1};

/// A file as it is first stored, and the source of its content.
struct NewFile {
    FileRow row;
    ReadBlock read;
    std::optional<Origin> origin; ///< nothing if the content exists only here, such as a pasted picture
    Draft message{};
    std::optional<std::string> author{}; ///< the original author of a forwarded file
    std::int64_t ts = 0;
    /// Whether a picture that can't be drawn should be sent as a file, which has a name.
    bool may_be_plain = false;
};

void describe(FileRow& row, OutgoingFile& file) {
    const auto* path = std::get_if<std::filesystem::path>(&file.content);
    row.id = new_file_id();
    row.name = received_file_name(file.name ? *file.name : path ? path->filename().native() : "file");
    row.mime = file.mime.value_or(std::string(media_type_of(row.name)));
    row.kind = file.kind.value_or(row.mime.starts_with("image/") ? FileKind::Image : FileKind::File);
    row.duration = file.duration;
    if (file.thumb && !file.thumb->empty() && file.thumb->size() <= largest_thumb)
        row.thumb = std::move(file.thumb);
    if (file.sticker) {
        row.sticker_set = file.sticker->set;
        row.sticker_title = file.sticker->title;
        row.sticker_emoji = file.sticker->emoji;
    }
    row.state = FileState::Uploading;
}

Result<NewFile> prepare(MessengerState& state, OutgoingFile file) {
    NewFile prepared{.row = {}, .read = {}, .origin = {}, .message = std::move(file.message)};
    prepared.may_be_plain = !file.kind;
    auto& row = prepared.row;
    describe(row, file);
    if (const auto* path = std::get_if<std::filesystem::path>(&file.content))
        prepared.origin = Origin{.path = std::filesystem::absolute(*path)};
    auto content = TRY(NewContent::open(std::move(file.content)));
    if (prepared.origin)
        prepared.origin->modified = content.modified();
    row.size = content.size();
    if (!has_room(state.store->path(), row.size))
        return std::unexpected(StoreError(FileError{.tried = "keep", .path = row.name, .number = ENOSPC}));
    prepared.read = reader_of(state, std::move(content), row);
    return prepared;
}

/// The whole content of a picture; nothing if it is too large to be drawn.
Result<Bytes> read_picture(const NewFile& file) {
    Bytes picture;
    for (std::uint32_t block = 0; std::cmp_less(block, blocks::count_for(file.row.size)); ++block) {
        const auto bytes = TRY(file.read(block));
        picture.insert(picture.end(), bytes.begin(), bytes.end());
    }
    return picture;
}

/// Gives a picture the small one that is shown until it has arrived.
void draw(MessengerState& state, const NewFile& file) {
    // Drawing a large picture takes seconds, and many may be waiting while the account closes.
    if (state.unfinished.is_urgent())
        return;
    const auto picture = read_picture(file);
    if (!picture)
        return;
    const auto small = state.transfers.desktop->small_picture(*picture, thumb_side, thumb_quality);
    std::ignore = state.store->write([&](sqlite::Connection& db) -> sqlite::Result<void> {
        if (small.empty() && file.may_be_plain)
            TRY(db.run("UPDATE file SET kind = ? WHERE id = ?", word_of(FileKind::File), file.row.id));
        else if (!small.empty() && small.size() <= largest_thumb)
            TRY(db.run("UPDATE file SET thumb = ? WHERE id = ?", small, file.row.id));
        return {};
    });
}

/// Runs one at a time: many at once would keep all workers busy.
awaitable<void> draw_in_turn(std::shared_ptr<MessengerState> state, NewFile file) {
    if (file.row.kind != FileKind::Image || file.row.thumb || file.row.size > largest_picture ||
        !state->transfers.desktop)
        co_return;
    const auto turn = co_await state->transfers.opening.lock();
    co_await on(state->workers, [&] { draw(*state, file); });
}

/// Stores the whole content at once.
Result<> store_content(sqlite::Connection& db, NewFile& file) {
    Sha256 hash;
    for (std::uint32_t block = 0; std::cmp_less(block, blocks::count_for(file.row.size)); ++block) {
        const auto bytes = TRY(file.read(block));
        hash.add(bytes);
        TRY(blocks::put(db, file.row.id, block, bytes));
    }
    file.row.sha256 = b64url(hash.finish());
    file.row.progress = 1;
    return {};
}

/// Stores the file and its message, and returns the message's id. Content that exists only here, such as a
/// pasted picture or a voice note, is stored with them.
Result<std::string> store_message(MessengerState& state, const std::string& conversation, NewFile& file) {
    auto envelope = Envelope::make(EnvelopeType::File);
    envelope.ts = file.ts;
    envelope.conv = conversation;
    envelope.file.emplace().id = file.row.id;
    if (!file.message.text.empty())
        envelope.text = file.message.text;
    envelope.reply = file.message.reply;
    if (file.author)
        envelope.fwd = text::clip(*file.author, longest_author);
    file.row.msg = envelope.id;
    TRY(state.store->write([&](sqlite::Connection& db) -> Result<> {
        TRY(outgoing::add_mentions(state, db, envelope, file.message.mentions, file.message.everyone));
        if (!file.origin)
            TRY(store_content(db, file));
        TRY(file.row.insert(db));
        if (file.origin)
            TRY(add_origin(db, file.row.id, *file.origin));
        return outgoing::keep(state, db, envelope);
    }));
    return envelope.id;
}

/// The caller has claimed the file, so that nobody sends it before it has been read.
awaitable<void> read_and_deliver(std::shared_ptr<MessengerState> state, std::string conversation,
                                 NewFile file, std::optional<AtEnd> claim, std::shared_ptr<void> unfinished) {
    const auto id = file.row.id;
    Result<bool> ready = true;
    if (file.row.sha256.empty()) {
        const auto awake = state->transfers.stay_awake();
        co_await on(state->turns(), [] {}); // the messages of files that were sent together are stored first
        ready = co_await read_in(state, conversation, std::move(file.row), std::move(file.read));
    }
    unfinished.reset();
    if (!ready)
        co_return give_up(*state, conversation, id, ready.error().message());
    claim.reset();
    if (*ready)
        state->transfers.tasks.spawn(deliver(state, id));
}

/// Whether the account should wait for the file when it closes. Most of the large ones can be read after the
/// next start, but packed folders lie beside the account's data and will be gone.
bool is_awaited(const MessengerState& state, const NewFile& file) {
    const auto folder = std::filesystem::absolute(state.store->path()).parent_path() / "";
    return file.row.size <= largest_awaited ||
           (file.origin && file.origin->path.native().starts_with(folder.native()));
}

/// The message is stored before anything that takes time, so that a file is never lost without a word.
awaitable<Result<std::string>> start_sending(std::shared_ptr<MessengerState> state, std::string conversation,
                                             NewFile file) {
    auto claim = state->transfers.claim(file.row.id);
    auto message = co_await on(state->turns(), [&] { return store_message(*state, conversation, file); });
    if (!message)
        co_return message;
    co_await draw_in_turn(state, file);
    outgoing::announce(*state, conversation);
    auto unfinished = is_awaited(*state, file) ? state->unfinished.begin() : nullptr;
    state->spawn(read_and_deliver(state, std::move(conversation), std::move(file), std::move(claim),
                                  std::move(unfinished)));
    co_return message;
}

/// Goes on with a file that an earlier run left in the middle.
awaitable<void> resume(std::shared_ptr<MessengerState> state, std::string id) {
    auto claim = state->transfers.claim(id);
    const auto sent =
        claim ? state->store->read([&](sqlite::Connection& db) { return file_rows::with_message(db, id); })
                    .value_or(std::nullopt)
              : std::nullopt;
    if (!sent || sent->file.state != FileState::Uploading)
        co_return;
    const auto& [row, message] = *sent;
    const auto read = co_await on(state->workers, [&] {
        return row.sha256.empty() ? open_again(*state, row)
                                  : Result<ReadBlock>(reader_of(*state, content::Source::stored(row)));
    });
    if (!read)
        co_return give_up(*state, message.conv, id, "interrupted");
    NewFile file{.row = row, .read = *read, .origin = {}, .may_be_plain = true};
    co_await draw_in_turn(state, file);
    state->emit(events::MessagesChanged{message.conv});
    co_await read_and_deliver(state, message.conv, std::move(file), std::move(claim), nullptr);
}

} // namespace

awaitable<Result<std::string>> send(std::shared_ptr<MessengerState> state, std::string conversation,
                                    OutgoingFile file, std::int64_t ts) {
    auto prepared = co_await on(state->workers, [&] { return prepare(*state, std::move(file)); });
    if (!prepared)
        co_return std::unexpected(prepared.error());
    prepared->ts = ts;
    co_return co_await start_sending(std::move(state), std::move(conversation), std::move(*prepared));
}

awaitable<Result<std::string>> forward(std::shared_ptr<MessengerState> state, std::string conversation,
                                       FileRow file, Draft message, std::string author, std::int64_t ts) {
    const auto source = saving::find_content(*state, file);
    if (!source)
        co_return std::unexpected(source.error());
    const Origin origin{.forwarded = file.id};
    NewFile copy{.row = std::move(file),
                 .read = reader_of(*state, *source),
                 .origin = origin,
                 .message = std::move(message),
                 .author = std::move(author),
                 .ts = ts};
    auto& row = copy.row;
    row.id = new_file_id();
    row.state = FileState::Uploading;
    row.sha256.clear();
    row.progress = 0;
    row.preview = std::nullopt;
    row.key = std::nullopt;
    row.blob = row.get_token = row.saved_ref = std::nullopt;
    co_return co_await start_sending(std::move(state), std::move(conversation), std::move(copy));
}

void go_on(MessengerState& state) {
    static constexpr auto run = [](std::shared_ptr<MessengerState> state) -> awaitable<void> {
        // The server has only just started to say who is online; these people don't need a copy there.
        asio::steady_timer pause(co_await asio::this_coro::executor, presence_comes_within);
        co_await pause.async_wait(use_awaitable);
        const auto files = state->store->read_aside([](sqlite::Connection& db) {
            return db.all<std::string>("SELECT f.id FROM file f JOIN message m ON m.id = f.msg "
                                       "WHERE f.state = 'uploading' AND f.sha256 <> '' ORDER BY m.ts");
        });
        if (files)
            for (const auto& file : *files)
                state->transfers.tasks.spawn(deliver(state, file));
    };
    state.transfers.tasks.spawn(run(state.shared_from_this()));
}

void go_on_reading(MessengerState& state) {
    static constexpr auto run = [](std::shared_ptr<MessengerState> state) -> awaitable<void> {
        const auto files = state->store->read_aside([](sqlite::Connection& db) {
            return db.all<std::string>(
                "SELECT f.id FROM file f JOIN message m ON m.id = f.msg WHERE f.state = 'uploading' "
                "AND (f.sha256 = '' OR (f.kind = 'image' AND f.thumb IS NULL)) ORDER BY m.ts");
        });
        if (files)
            for (const auto& file : *files)
                co_await resume(state, file);
    };
    state.spawn(run(state.shared_from_this()));
}

} // namespace velmo::sending
