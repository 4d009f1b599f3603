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
#include "messenger/transfers/new_content.h"
#include "messenger/transfers/progress.h"
#include "messenger/transfers/room_on_drive.h"
#include "messenger/transfers/saving.h"
#include "messenger/transfers/transfers.h"
#include "store/blocks.h"

#include <algorithm>
#include <cerrno>

namespace velmo::sending {
namespace {

constexpr std::size_t longest_author = 64;

/// The size up to which the account waits for files that are still being read when it closes. With a larger
/// one, the user would wait in vain.
constexpr std::int64_t largest_awaited = 64LL << 20;
constexpr std::int64_t largest_picture = 64LL << 20;
constexpr std::size_t largest_thumb = 3072;
constexpr int thumb_side = 96;
constexpr int thumb_quality = 50;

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
    bool exists_only_here = false; ///< such as a pasted picture: nobody could read it again later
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
                     .exists_only_here = std::holds_alternative<Bytes>(file.content)};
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
        if (file.exists_only_here)
            TRY(store_content(db, file));
        TRY(file.row.insert(db));
        return outgoing::keep(state, db, envelope);
    }));
    outgoing::announce(state, conversation);
    return envelope.id;
}

/// Copies the content of a new file into the account's data.
class ContentCopy {
public:
    ContentCopy(std::shared_ptr<MessengerState> state, std::string conversation, const NewFile& file)
        : m_state(state), m_id(file.row.id), m_read(file.read), m_expected(blocks::count_for(file.row.size)),
          m_progress(std::move(state), std::move(conversation), m_id, false) {}

    /// Returns false after the last block, or if the file was deleted in the meantime.
    Result<bool> copy_some() {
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
awaitable<Result<bool>> copy_content(std::shared_ptr<MessengerState> state, std::string conversation,
                                     NewFile file) {
    const auto turn = co_await state->transfers.reading_in.lock();
    ContentCopy copy(state, std::move(conversation), file);
    for (;;) {
        const auto more = co_await on(state->workers, [&] { return copy.copy_some(); });
        if (!more)
            co_return std::unexpected(more.error());
        if (!*more)
            co_return copy.finish();
    }
}

awaitable<void> copy_and_deliver(std::shared_ptr<MessengerState> state, std::string conversation,
                                 NewFile file, std::shared_ptr<void> unfinished) {
    const auto id = file.row.id;
    Result<bool> ready = false;
    if (const auto claim = state->transfers.claim(id)) {
        const auto awake = state->transfers.stay_awake();
        ready = co_await copy_content(state, conversation, std::move(file));
    }
    unfinished.reset();
    if (!ready)
        give_up(*state, conversation, id, ready.error().message());
    else if (*ready)
        state->transfers.tasks.spawn(deliver(state, id));
}

awaitable<Result<std::string>> start_sending(std::shared_ptr<MessengerState> state, std::string conversation,
                                             NewFile file) {
    auto message = co_await on(state->turns(), [&] { return store_message(*state, conversation, file); });
    if (message && file.exists_only_here) {
        state->transfers.tasks.spawn(deliver(state, file.row.id));
    } else if (message) {
        auto unfinished = file.row.size <= largest_awaited ? state->unfinished.begin() : nullptr;
        state->spawn(
            copy_and_deliver(state, std::move(conversation), std::move(file), std::move(unfinished)));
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
    co_return co_await start_sending(std::move(state), std::move(conversation), std::move(*prepared));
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
