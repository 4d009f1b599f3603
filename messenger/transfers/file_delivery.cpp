#include "messenger/transfers/file_delivery.h"

#include "core/base64url.h"
#include "core/envelope.h"
#include "core/log.h"
#include "core/sealing.h"
#include "messenger/engine/outgoing.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"
#include "messenger/records/file_rows.h"
#include "messenger/transfers/content.h"
#include "messenger/transfers/transfers.h"
#include "messenger/transfers/upload.h"

#include <algorithm>

namespace velmo::sending {
namespace {

constexpr auto log_target = "velmo_messenger";
constexpr std::int64_t largest_inside = 2048;
constexpr std::int64_t usual_message = 6144; ///< the limit of servers that haven't stated theirs
constexpr int most_uploads = 3;
constexpr std::chrono::seconds between_uploads{5};
constexpr std::chrono::seconds between_attempts{15};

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

/// Queues the message of a file within the caller's transaction. Returns false if it is too long with the
/// content included.
Result<bool> queue_message(MessengerState& state, sqlite::Connection& db, const SentFile& sent,
                           const Way& way) {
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

/// Makes one attempt in a transaction of its own, and tells the window.
Result<bool> try_to_queue(MessengerState& state, const std::string& id, const Way& way) {
    std::string conversation;
    const bool queued = TRY(state.store->write([&](sqlite::Connection& db) -> Result<bool> {
        const auto sent = TRY(file_rows::with_message(db, id));
        if (!sent) // deleted in the meantime
            return true;
        conversation = sent->message.conv;
        return queue_message(state, db, *sent, way);
    }));
    if (queued && !conversation.empty()) {
        state.emit(events::FileProgress{conversation, id, 1, false});
        outgoing::announce(state, conversation);
    }
    return queued;
}

/// Tries again as long as the account's data can't be written: the drive may not stay full.
awaitable<Result<bool>> queue_when_possible(std::shared_ptr<MessengerState> state, std::string id, Way way) {
    for (;;) {
        const auto queued = co_await on(state->turns(), [&] { return try_to_queue(*state, id, way); });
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

} // namespace

awaitable<void> deliver(std::shared_ptr<MessengerState> state, std::string id) {
    const auto claim = state->transfers.claim(id);
    const auto sent = claim ? find(*state, id) : std::nullopt;
    if (!sent || sent->file.state != FileState::Uploading)
        co_return;
    const auto awake = state->transfers.stay_awake();
    Result<bool> queued = false;
    if (sent->file.size <= largest_inside)
        if (auto content = content::Source::stored(sent->file).read(*state, 0))
            queued = co_await queue_when_possible(state, id, {.inside = std::move(*content)});
    if (queued && !*queued) {
        auto copy = co_await leave_copy(state, *sent);
        if (state->net.link_state() != LinkState::Online)
            co_return;
        queued = co_await queue_when_possible(state, id, {.copy = std::move(copy)});
    }
    if (!queued)
        give_up(*state, sent->message.conv, id, queued.error().message());
}

void give_up(MessengerState& state, const std::string& conversation, const std::string& file,
             std::string_view reason) {
    log::warn(log_target, "file {} can't be sent: {}", file, reason);
    std::ignore = state.store->write([&](sqlite::Connection& db) { return mark_failed(db, file, reason); });
    state.emit(events::MessagesChanged{conversation});
    content::tidy(state);
}

} // namespace velmo::sending
