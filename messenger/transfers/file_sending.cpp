#include "messenger/transfers/file_sending.h"

#include "core/base64url.h"
#include "core/envelope.h"
#include "core/file_names.h"
#include "core/hash.h"
#include "core/ids.h"
#include "core/log.h"
#include "core/media_types.h"
#include "core/sealing.h"
#include "core/text.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"
#include "messenger/operations/outgoing.h"
#include "messenger/transfers/new_content.h"
#include "messenger/transfers/progress.h"
#include "messenger/transfers/room_on_drive.h"
#include "messenger/transfers/saving.h"
#include "messenger/transfers/transfers.h"
#include "messenger/transfers/upload.h"
#include "store/blocks.h"

#include <algorithm>
#include <cerrno>

namespace velmo::sending {
namespace {

constexpr auto log_target = "velmo_messenger";
constexpr std::int64_t largest_inside = 2048;
constexpr std::int64_t usual_message = 6144; ///< the limit of servers that haven't stated theirs
constexpr std::size_t longest_author = 64;

/// The size up to which the account waits for files that are still being read when it closes. With a larger
/// one, the user would wait in vain.
constexpr std::int64_t largest_awaited = 64LL << 20;
constexpr std::int64_t largest_picture = 64LL << 20;
constexpr std::size_t largest_thumb = 3072;
constexpr int thumb_side = 96;
constexpr int thumb_quality = 50;

constexpr int most_uploads = 3;
constexpr std::chrono::seconds between_uploads{5};
constexpr std::chrono::seconds between_attempts{15};
constexpr std::chrono::seconds presence_comes_within{1};

/// Returns a block of the content to be read. The last one is shorter than the others, if necessary empty.
using ReadBlock = std::function<Result<Bytes>(std::uint32_t block)>;

/// A file as it is first stored, and the source of its content.
struct NewFile {
    FileRow row;
    ReadBlock read;
    Draft message{};
    std::optional<std::string> author{}; ///< the original author of a forwarded file
    std::int64_t ts = 0;
    bool is_only_copy = false; ///< else it can still be read when the program was ended meanwhile
};

/// Returns nothing if the account is closing: drawing a large picture takes seconds, and many may be waiting.
std::optional<Bytes> make_thumb(MessengerState& state, const FileRow& row, const NewContent& content) {
    if (row.kind != FileKind::Image || content.size() > largest_picture || !state.transfers.desktop ||
        state.unfinished.is_urgent())
        return std::nullopt;
    const auto picture = content.read(0, static_cast<std::size_t>(content.size()));
    return picture
               ? std::optional(state.transfers.desktop->small_picture(*picture, thumb_side, thumb_quality))
               : std::nullopt;
}

void describe(FileRow& row, OutgoingFile& file) {
    const auto* path = std::get_if<std::filesystem::path>(&file.content);
    row.id = new_file_id();
    row.name = received_file_name(file.name ? *file.name : path ? path->filename().native() : "file");
    row.mime = file.mime.value_or(std::string(media_type_of(row.name)));
    row.kind = file.kind.value_or(row.mime.starts_with("image/") ? FileKind::Image : FileKind::File);
    row.duration = file.duration;
    if (file.sticker) {
        row.sticker_set = file.sticker->set;
        row.sticker_title = file.sticker->title;
        row.sticker_emoji = file.sticker->emoji;
    }
    row.state = FileState::Uploading;
}

Result<NewFile> prepare(MessengerState& state, OutgoingFile file) {
    NewFile prepared{.row = {},
                     .read = {},
                     .message = std::move(file.message),
                     .is_only_copy = std::holds_alternative<Bytes>(file.content)};
    auto& row = prepared.row;
    const bool is_kind_chosen = file.kind.has_value();
    describe(row, file);
    auto content = std::make_shared<NewContent>(TRY(NewContent::open(std::move(file.content))));
    row.size = content->size();
    if (!has_room(state.store->path(), row.size))
        return std::unexpected(StoreError(FileError{.tried = "keep", .path = row.name, .number = ENOSPC}));
    row.thumb = file.thumb ? std::move(file.thumb) : make_thumb(state, row, *content);
    if (row.thumb && row.thumb->empty() && !is_kind_chosen) // it can't be drawn: as a file it has a name
        row.kind = FileKind::File;
    if (row.thumb && (row.thumb->empty() || row.thumb->size() > largest_thumb))
        row.thumb.reset();
    prepared.read = [content = std::move(content)](std::uint32_t block) {
        return content->read(block * blocks::block_size, blocks::block_size);
    };
    return prepared;
}

/// Runs one at a time because of the small pictures: many at once would keep all workers busy.
awaitable<Result<NewFile>> prepare_in_turn(std::shared_ptr<MessengerState> state, OutgoingFile file) {
    const auto turn = co_await state->transfers.opening.lock();
    co_return co_await on(state->workers, [&] { return prepare(*state, std::move(file)); });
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

/// Stores the file and its message, and gives the message's id. What exists nowhere else is there with them:
/// a pasted picture, or a voice note.
Result<std::string> keep(MessengerState& state, const std::string& conversation, NewFile& file) {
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
        if (file.is_only_copy)
            TRY(store_content(db, file));
        TRY(file.row.insert(db));
        return outgoing::keep(state, db, envelope);
    }));
    outgoing::announce(state, conversation);
    return envelope.id;
}

std::optional<SentFile> find(MessengerState& state, const std::string& id) {
    return state.store->read([&](sqlite::Connection& db) { return file_rows::with_message(db, id); })
        .value_or(std::nullopt);
}

/// Notes that a file can't be sent any more.
sqlite::Result<void> mark_failed(sqlite::Connection& db, const std::string& file, std::string_view reason) {
    TRY(db.run("UPDATE file SET state = 'failed' WHERE id = ?", file));
    TRY(db.run("UPDATE message SET status = 'failed', error = ? WHERE fileId = ? AND status = 'queued'",
               reason, file));
    return {};
}

void give_up(MessengerState& state, const std::string& conversation, const std::string& file,
             std::string_view reason) {
    log::warn(log_target, "file {} can't be sent: {}", file, reason);
    std::ignore = state.store->write([&](sqlite::Connection& db) { return mark_failed(db, file, reason); });
    state.emit(events::MessagesChanged{conversation});
    content::tidy(state);
}

/// Copies a content into the account's data.
class ReadingIn {
public:
    ReadingIn(std::shared_ptr<MessengerState> state, std::string conversation, const NewFile& file)
        : m_state(state), m_id(file.row.id), m_read(file.read), m_expected(blocks::count_for(file.row.size)),
          m_progress(std::move(state), std::move(conversation), m_id, false) {}

    /// Returns false after the last block, or if the file was deleted in the meantime.
    Result<bool> read_some() {
        std::vector<rtc::Block> blocks;
        while (blocks.size() < content::at_once && !m_ended) {
            auto block = TRY(m_read(m_next));
            m_ended = std::cmp_less(block.size(), blocks::block_size);
            if (block.empty() && m_next > 0)
                break;
            m_hash.add(block);
            m_size += std::ssize(block);
            blocks.push_back({m_next++, std::move(block)});
        }
        const auto progress = std::min(1.0, static_cast<double>(m_next) / static_cast<double>(m_expected));
        m_kept = TRY(content::store(*m_state, m_id, blocks, progress));
        m_progress.tell(progress);
        return m_kept && !m_ended;
    }

    /// Returns false if there is nothing left to send.
    Result<bool> finish() {
        if (!m_kept)
            return false;
        return m_state->store->write([&](sqlite::Connection& db) -> Result<bool> {
            return TRY(db.run("UPDATE file SET sha256 = ?, size = ? WHERE id = ?", b64url(m_hash.finish()),
                              m_size, m_id)) > 0;
        });
    }

private:
    const std::shared_ptr<MessengerState> m_state;
    const std::string m_id;
    const ReadBlock m_read;
    const std::int64_t m_expected;
    Progress m_progress;
    Sha256 m_hash;
    std::int64_t m_size = 0;
    std::uint32_t m_next = 0;
    bool m_ended = false;
    bool m_kept = true;
};

/// Returns false if there is nothing to send after all.
awaitable<Result<bool>> read_in(std::shared_ptr<MessengerState> state, std::string conversation,
                                NewFile file) {
    const auto turn = co_await state->transfers.reading_in.lock();
    ReadingIn reading(state, std::move(conversation), file);
    for (;;) {
        const auto more = co_await on(state->workers, [&] { return reading.read_some(); });
        if (!more)
            co_return std::unexpected(more.error());
        if (!*more)
            co_return reading.finish();
    }
}

FileRef reference_of(const FileRow& row) {
    FileRef file;
    file.id = row.id;
    file.name = row.name;
    file.mime = row.mime;
    file.size = row.size;
    file.kind = row.kind.text();
    file.sha256 = row.sha256;
    file.duration = row.duration;
    if (row.thumb)
        file.thumb = b64url(*row.thumb);
    if (row.kind == FileKind::Sticker && row.sticker_set && row.sticker_title)
        file.sticker =
            StickerRef{.set = *row.sticker_set, .title = *row.sticker_title, .emoji = row.sticker_emoji};
    return file;
}

/// Whether the server would store a message of this size for somebody who is offline.
bool fits(MessengerState& state, const Envelope& envelope) {
    const auto limits = state.net.limits();
    const auto most = limits ? limits->max_body : usual_message;
    return std::cmp_less_equal(envelope.to_json().size() + seal_overhead, most);
}

/// How the others get the content: inside the message, from the server, or neither.
struct Way {
    std::optional<Bytes> inside{};
    std::optional<ServerCopy> copy{};
};

/// Returns false if the message is too long with the content included.
Result<bool> queue(MessengerState& state, sqlite::Connection& db, const SentFile& sent, const Way& way) {
    auto file = reference_of(sent.file);
    if (way.inside)
        file.inline_content = b64url(*way.inside);
    if (way.copy) {
        file.blob = way.copy->blob;
        file.get = way.copy->get;
        file.key = way.copy->key;
    }
    auto message = TRY(outgoing::compose(state, db, sent.message, file));
    if (file.thumb && !fits(state, message.envelope)) {
        file.thumb.reset();
        message = TRY(outgoing::compose(state, db, sent.message, file));
    }
    if (way.inside && !fits(state, message.envelope))
        return false;
    TRY(outgoing::send(db, message));
    TRY(outgoing::follow_up(state, db, sent.message));
    TRY(db.run("UPDATE file SET state = 'complete', progress = 1 WHERE id = ?", sent.file.id));
    return true;
}

/// Queues the message of a file that is ready. Returns false if it is too long with the content included.
Result<bool> queue(MessengerState& state, const std::string& id, const Way& way) {
    std::string conversation;
    const bool queued = TRY(state.store->write([&](sqlite::Connection& db) -> Result<bool> {
        const auto sent = TRY(file_rows::with_message(db, id));
        if (!sent) // deleted in the meantime
            return true;
        conversation = sent->message.conv;
        return queue(state, db, *sent, way);
    }));
    if (queued && !conversation.empty()) {
        state.emit(events::FileProgress{conversation, id, 1, false});
        outgoing::announce(state, conversation);
    }
    return queued;
}

/// If the account's data can't be written now because the drive is full, it may work later.
awaitable<Result<bool>> queue_in_turn(std::shared_ptr<MessengerState> state, std::string id, Way way) {
    for (;;) {
        const auto queued = co_await on(state->turns(), [&] { return queue(*state, id, way); });
        if (queued || queued.error().kind() != MessengerError::Store)
            co_return queued;
        asio::steady_timer pause(co_await asio::this_coro::executor, between_attempts);
        co_await pause.async_wait(use_awaitable);
    }
}

bool somebody_is_offline(MessengerState& state, const std::string& conversation) {
    const auto others =
        state.store->read([&](sqlite::Connection& db) -> sqlite::Result<std::vector<AccountId>> {
            const auto chat = TRY(ConversationRow::get(db, conversation));
            return chat ? readers(db, *chat) : std::vector<AccountId>();
        });
    return others && std::ranges::any_of(*others, [&](const AccountId& account) {
               return !state.presence.is_online(account);
           });
}

bool needs_copy(MessengerState& state, const std::string& conversation) {
    const auto limits = state.net.limits();
    return limits && limits->blobs && somebody_is_offline(state, conversation);
}

/// Returns nothing if the server doesn't accept a copy; then the others have to fetch the file from here.
awaitable<std::optional<ServerCopy>> leave_copy(std::shared_ptr<MessengerState> state, SentFile sent) {
    const auto place = co_await state->transfers.uploads.lock();
    for (int attempt = 1; needs_copy(*state, sent.message.conv); ++attempt) {
        auto copy = co_await upload(state, sent);
        if (copy)
            co_return std::move(*copy);
        log::warn(log_target, "file {} can't be left on the server: {}", sent.file.id, copy.error().reason);
        if (copy.error().refused || attempt == most_uploads)
            break;
        asio::steady_timer pause(co_await asio::this_coro::executor, between_uploads);
        co_await pause.async_wait(use_awaitable);
    }
    co_return std::nullopt;
}

/// Sends a file that has been read. While the server can't be reached, the file waits: see go_on().
awaitable<void> deliver(std::shared_ptr<MessengerState> state, std::string id) {
    const auto claim = state->transfers.claim(id);
    const auto sent = claim ? find(*state, id) : std::nullopt;
    if (!sent || sent->file.state != FileState::Uploading)
        co_return;
    const Transfers::Movement movement(state->transfers);
    Result<bool> queued = false;
    if (sent->file.size <= largest_inside)
        if (auto content = content::Source::stored(sent->file).read(*state, 0))
            queued = co_await queue_in_turn(state, id, {.inside = std::move(*content)});
    if (queued && !*queued) {
        auto copy = co_await leave_copy(state, *sent);
        if (state->net.link_state() != LinkState::Online)
            co_return;
        queued = co_await queue_in_turn(state, id, {.copy = std::move(copy)});
    }
    if (!queued)
        give_up(*state, sent->message.conv, id, queued.error().message());
}

awaitable<void> read_in_and_deliver(std::shared_ptr<MessengerState> state, std::string conversation,
                                    NewFile file, std::shared_ptr<void> unfinished) {
    const auto id = file.row.id;
    Result<bool> ready = false;
    if (const auto claim = state->transfers.claim(id)) {
        const Transfers::Movement movement(state->transfers);
        ready = co_await read_in(state, conversation, std::move(file));
    }
    unfinished.reset();
    if (!ready)
        give_up(*state, conversation, id, ready.error().message());
    else if (*ready)
        state->transfers.tasks.spawn(deliver(state, id));
}

awaitable<Result<std::string>> begin(std::shared_ptr<MessengerState> state, std::string conversation,
                                     NewFile file) {
    auto message = co_await on(state->turns(), [&] { return keep(*state, conversation, file); });
    if (message && file.is_only_copy) {
        state->transfers.tasks.spawn(deliver(state, file.row.id));
    } else if (message) {
        auto unfinished = file.row.size <= largest_awaited ? state->unfinished.begin() : nullptr;
        state->spawn(
            read_in_and_deliver(state, std::move(conversation), std::move(file), std::move(unfinished)));
    }
    co_return message;
}

} // namespace

awaitable<Result<std::string>> send(std::shared_ptr<MessengerState> state, std::string conversation,
                                    OutgoingFile file, std::int64_t ts) {
    auto prepared = co_await prepare_in_turn(state, std::move(file));
    if (!prepared)
        co_return std::unexpected(prepared.error());
    prepared->ts = ts;
    co_return co_await begin(std::move(state), std::move(conversation), std::move(*prepared));
}

awaitable<Result<std::string>> forward(std::shared_ptr<MessengerState> state, std::string conversation,
                                       FileRow file, Draft message, std::string author, std::int64_t ts) {
    const auto source = saving::find_content(*state, file);
    if (!source)
        co_return std::unexpected(source.error());
    NewFile copy{.row = std::move(file),
                 .read = [source = *source,
                          state = state.get()](std::uint32_t block) { return source.read(*state, block); },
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
    co_return co_await begin(std::move(state), std::move(conversation), std::move(copy));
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

void give_up_lost(MessengerState& state) {
    const auto files = state.store->read_aside([](sqlite::Connection& db) {
        return db.all<std::tuple<std::string, std::string>>(
            "SELECT f.id, m.conv FROM file f JOIN message m ON m.id = f.msg "
            "WHERE f.state = 'uploading' AND f.sha256 = ''");
    });
    if (files)
        for (const auto& [file, conversation] : *files)
            if (const auto claim = state.transfers.claim(file))
                give_up(state, conversation, file, "interrupted");
}

} // namespace velmo::sending
