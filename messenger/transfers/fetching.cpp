#include "messenger/transfers/fetching.h"

#include "core/envelope.h"
#include "core/ids.h"
#include "core/log.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"
#include "messenger/records/conversations.h"
#include "messenger/transfers/content.h"
#include "messenger/transfers/room_on_drive.h"
#include "messenger/transfers/routes.h"
#include "messenger/transfers/saving.h"
#include "messenger/transfers/transfers.h"
#include "store/blocks.h"

#include <algorithm>
#include <set>

namespace velmo::fetching {
namespace {

constexpr std::int64_t small_file = 20LL << 20;
constexpr std::int64_t largest_recording = 200'000'000;
constexpr auto log_target = "velmo_messenger";

bool is_recording(FileKind kind) { return kind == FileKind::Voice || kind == FileKind::Round; }

/// A received file whose content isn't here.
struct Waiting {
    std::string id;
    AccountId author;
    std::string conversation;
    std::int64_t size = 0;
    Word<FileKind> kind;
    bool has_copy = false; ///< the server has a copy

    static constexpr std::string_view sql =
        "SELECT f.id, m.author, m.conv, f.size, f.kind, f.blob IS NOT NULL FROM file f "
        "JOIN message m ON m.id = f.msg WHERE f.state IN ('remote', 'failed') AND m.author <> '' "
        "ORDER BY m.ts DESC";
    static sqlite::Result<Waiting> from_row(const sqlite::Row& row) {
        Waiting file;
        TRY(row.read(0, file.id));
        TRY(row.read(1, file.author));
        TRY(row.read(2, file.conversation));
        TRY(row.read(3, file.size));
        TRY(row.read(4, file.kind));
        TRY(row.read(5, file.has_copy));
        return file;
    }
};

std::optional<SentFile> find(MessengerState& state, const std::string& id) {
    return state.store->read([&](sqlite::Connection& db) { return file_rows::with_message(db, id); })
        .value_or(std::nullopt);
}

/// Whether there is something to fetch. The user's own files can't be fetched from anywhere.
bool is_wanted(const std::optional<SentFile>& sent) {
    return sent && !sent->message.author.empty() && sent->file.state != FileState::Complete &&
           sent->file.state != FileState::Saved;
}

/// Somebody online who sent the file or says that they have it.
std::optional<AccountId> find_holder(MessengerState& state, const SentFile& sent) {
    const auto& id = sent.file.id;
    for (const auto& holder : {state.transfers.searches.take_offer(id), std::optional(sent.message.author)})
        if (holder && state.presence.is_online(*holder) && state.transfers.searches.may_try(id, *holder))
            return holder;
    return std::nullopt;
}

/// Online members who may have a file of their group.
std::vector<AccountId> possible_holders(MessengerState& state, const SentFile& sent) {
    auto members =
        state.store
            ->read([&](sqlite::Connection& db) {
                return db.all<std::string>("SELECT account FROM member WHERE conv = ?", sent.message.conv);
            })
            .value_or(std::vector<AccountId>());
    std::erase_if(members, [&](const AccountId& member) {
        return !state.presence.is_online(member) || !state.transfers.searches.may_ask(sent.file.id, member);
    });
    return members;
}

/// Asks one member after the other until somebody has the file. Hundreds of files may be missing, and the
/// user's messages would have to wait behind all these questions.
awaitable<void> ask_members(std::shared_ptr<MessengerState> state, std::string id) {
    auto waiting = state->transfers.claim("question about " + id);
    if (!waiting)
        co_return;
    const auto turn = co_await state->transfers.questions.lock();
    waiting.reset(); // from now on, people who come online are asked by another attempt
    const auto sent = find(*state, id);
    if (!is_wanted(sent) || sent->file.state == FileState::Transferring)
        co_return;
    auto question = state->envelope(EnvelopeType::FileAsk);
    question.conv = sent->message.conv;
    question.target = sent_id(*state, id);
    for (const auto& member : possible_holders(*state, *sent)) {
        state->transfers.searches.mark_asked(id, member);
        co_await send_and_wait(state, member, question, "eph");
        if (!state->transfers.searches.awaits_offer(id))
            co_return;
    }
}

void ask_group(MessengerState& state, const SentFile& sent) {
    if (conversation_kind(sent.message.conv) == ChatKind::Group)
        state.transfers.tasks.spawn(ask_members(state.shared_from_this(), sent.file.id));
}

sqlite::Result<void> forget_copy(sqlite::Connection& db, const std::string& id) {
    TRY(db.run("UPDATE file SET blob = NULL, getToken = NULL, key = NULL WHERE id = ?", id));
    return {};
}

/// One attempt to fetch a file that the caller has claimed.
class Attempt {
public:
    Attempt(std::shared_ptr<MessengerState> state, SentFile sent)
        : m_state(std::move(state)), m_sent(std::move(sent)),
          m_number(m_state->transfers.searches.begin_attempt(id())) {}

    awaitable<void> run() {
        auto delivery = m_sent.file.blob ? co_await fetch_copy() : Delivery::NoCopy;
        if (delivery == Delivery::NoCopy)
            delivery = co_await fetch_from_somebody();
        if (!m_begun)
            co_return;
        if (delivery == Delivery::Whole && co_await is_the_file() && complete())
            co_await saving::save(m_state, id());
        else
            fail();
    }

private:
    const std::string& id() const { return m_sent.file.id; }
    const std::string& conversation() const { return m_sent.message.conv; }

    awaitable<Delivery> fetch_copy() {
        const auto place = co_await m_state->transfers.downloads.lock();
        auto missing = begin();
        if (!missing)
            co_return Delivery::NotWhole;
        const auto delivery = co_await download(m_state, m_sent, std::move(*missing));
        if (delivery == Delivery::NoCopy)
            std::ignore =
                m_state->store->write([&](sqlite::Connection& db) { return forget_copy(db, id()); });
        co_return delivery;
    }

    awaitable<Delivery> fetch_from_somebody() {
        const auto place = co_await m_state->transfers.receptions.lock();
        m_holder = find_holder(*m_state, m_sent);
        auto missing = m_holder ? begin() : std::nullopt;
        if (missing)
            co_return co_await receive(m_state, m_sent, std::move(*missing), *m_holder);
        if (!m_holder)
            ask_group(*m_state, m_sent);
        co_return Delivery::NotWhole;
    }

    /// Returns the missing blocks; nothing if the file can't be fetched now, because it was deleted while
    /// waiting or there isn't enough space.
    std::optional<std::vector<std::uint32_t>> begin() {
        if (m_state->net.link_state() != LinkState::Online || !is_wanted(find(*m_state, id())))
            return std::nullopt;
        m_begun = true;
        m_state->transfers.clear_not_kept(id());
        if (!has_room(m_state->store->path(), m_sent.file.size - bytes_stored())) {
            m_state->transfers.mark_no_room(id());
            return std::nullopt;
        }
        auto missing = blocks::missing(*m_state->store, id(), m_sent.file.size);
        const auto marked = m_state->store->write([&](sqlite::Connection& db) {
            return db.run("UPDATE file SET state = 'transferring' WHERE id = ?", id());
        });
        if (!missing || !marked)
            return std::nullopt;
        m_stored_before = all_blocks() - std::ssize(*missing);
        m_state->emit(events::MessagesChanged{conversation()});
        return std::move(*missing);
    }

    std::int64_t all_blocks() const { return blocks::count_for(m_sent.file.size); }
    std::int64_t blocks_stored() const {
        return m_state->store->read([&](sqlite::Connection& db) { return blocks::count(db, id()); })
            .value_or(0);
    }
    std::int64_t bytes_stored() const { return blocks_stored() * blocks::block_size; }

    awaitable<bool> is_the_file() {
        if (blocks_stored() != all_blocks())
            co_return false;
        const auto digest = co_await content::digest(m_state, content::Source::stored(m_sent.file));
        if (digest && *digest == m_sent.file.sha256)
            co_return true;
        log::warn(log_target, "file {} isn't what was announced", id());
        co_await content::clear(m_state, id());
        co_return false;
    }

    /// Returns false if that can't be stored.
    bool complete() {
        const auto sent_as = sent_id(*m_state, id());
        const auto completed = m_state->store->write([&](sqlite::Connection& db) -> sqlite::Result<bool> {
            const auto changed =
                TRY(db.run("UPDATE file SET state = 'complete', progress = 1, savedRef = NULL "
                           "WHERE id = ? AND state = 'transferring'",
                           id()));
            // Its message may have come from its author meanwhile, and not only with the group's history.
            const auto sent = TRY(file_rows::with_message(db, id()));
            if (sent && TRY(saving::is_wanted(*m_state, db, *sent)))
                TRY(saving::mark_wanted(db, id()));
            if (changed > 0)
                TRY(queue_receipt(*m_state, db, m_sent.message, sent_as));
            return changed > 0;
        });
        if (!completed) {
            m_state->transfers.mark_not_kept(id(), completed.error());
            return false;
        }
        m_state->transfers.searches.forget(id());
        if (!*completed) // deleted in the meantime
            return true;
        m_state->wake_outbox();
        m_state->emit(events::FileProgress{conversation(), id(), 1, true});
        m_state->emit(events::FileDone{conversation(), id()});
        m_state->emit(events::MessagesChanged{conversation()});
        return true;
    }

    void fail() {
        const auto stored = blocks_stored();
        const auto progress = static_cast<double>(stored) / static_cast<double>(all_blocks());
        const auto marked = m_state->store->write([&](sqlite::Connection& db) {
            return db.run("UPDATE file SET state = 'failed', progress = ? WHERE id = ?", progress, id());
        });
        if (marked == 0) // deleted in the meantime
            return;
        const auto reason = m_state->transfers.why_not_kept(id());
        if (m_holder && !reason)
            m_state->transfers.searches.mark_tried(id(), *m_holder);
        if (const auto pause =
                m_state->transfers.searches.pause_after_failure(id(), stored > m_stored_before))
            m_state->transfers.tasks.spawn(try_again(m_state, id(), m_number, *pause));
        if (reason)
            m_state->emit(events::FileFailed{conversation(), id(), *reason});
        else
            ask_group(*m_state, m_sent);
        m_state->emit(events::MessagesChanged{conversation()});
    }

    static awaitable<void> try_again(std::shared_ptr<MessengerState> state, std::string file,
                                     std::size_t attempt, std::chrono::seconds pause) {
        asio::steady_timer timer(co_await asio::this_coro::executor, pause);
        co_await timer.async_wait(use_awaitable);
        if (!state->transfers.searches.was_last(file, attempt))
            co_return;
        state->transfers.searches.begin_anew(file);
        fetching::begin(*state, file);
    }

    const std::shared_ptr<MessengerState> m_state;
    const SentFile m_sent;
    const std::size_t m_number;
    bool m_begun = false; ///< the file's row says that it is being transferred
    std::int64_t m_stored_before = 0;
    std::optional<AccountId> m_holder;
};

/// Returns false if something is already working on the file.
awaitable<bool> attempt(std::shared_ptr<MessengerState> state, std::string id) {
    const auto claim = state->transfers.claim(id);
    if (!claim)
        co_return false;
    state->transfers.searches.take_insistence(id);
    auto sent = find(*state, id);
    if (is_wanted(sent) && saving::find_again(*state, *sent))
        co_return true;
    if (state->net.link_state() == LinkState::Online && is_wanted(sent)) {
        const auto awake = state->transfers.stay_awake();
        co_await Attempt(state, std::move(*sent)).run();
    }
    co_return true;
}

awaitable<void> fetch(std::shared_ptr<MessengerState> state, std::string id) {
    while (co_await attempt(state, id) && state->transfers.searches.take_insistence(id)) {
    }
}

/// The files whose content isn't here; if an account is given, those that this person may have.
sqlite::Result<std::vector<Waiting>> find_waiting(sqlite::Connection& db,
                                                  const std::optional<AccountId>& account) {
    auto files = TRY(db.all<Waiting>(Waiting::sql));
    if (!account || files.empty())
        return files;
    const auto groups = TRY(db.all<std::string>("SELECT conv FROM member WHERE account = ?", *account));
    std::erase_if(files, [&](const Waiting& file) {
        return file.author != *account && std::ranges::count(groups, file.conversation) == 0;
    });
    return files;
}

/// Whether a waiting file is available and should be fetched automatically.
bool can_come(const MessengerState& state, const Waiting& file) {
    const bool is_group = conversation_kind(file.conversation) == ChatKind::Group;
    const bool is_wanted =
        is_recording(file.kind) ? file.size <= largest_recording : file.size <= small_file || !is_group;
    return is_wanted && (file.has_copy || is_group || state.presence.is_online(file.author));
}

} // namespace

void begin(MessengerState& state, const std::string& file) {
    state.transfers.tasks.spawn(fetch(state.shared_from_this(), file));
}

sqlite::Result<bool> is_wanted_at_once(sqlite::Connection& db, const FileRow& file, const AccountId& sender) {
    if (is_recording(file.kind))
        return file.size <= largest_recording;
    if (file.size <= small_file)
        return true;
    const auto contact = TRY(ContactRow::get(db, sender));
    return (contact && contact->state == ContactState::Active) ||
           TRY(conversations::shares_group(db, sender));
}

// This isn't worth one of the few messages that the server stores for people who are offline.
sqlite::Result<void> queue_receipt(MessengerState& state, sqlite::Connection& db, const MessageRow& message,
                                   const std::string& sent_as) {
    auto receipt = state.envelope(EnvelopeType::FileGot);
    receipt.conv = message.conv;
    receipt.target = sent_as;
    const auto json = receipt.to_json();
    OutboxEntry entry;
    entry.to = message.author;
    entry.kind = "eph";
    entry.envelope = {json.begin(), json.end()};
    entry.created_at = now_ms();
    entry.ik = TRY(member_identity_key(db, message.author, receipt.conv));
    return entry.insert(db);
}

void go_on(MessengerState& state, const std::optional<AccountId>& account) {
    static constexpr auto run = [](std::shared_ptr<MessengerState> state,
                                   std::optional<AccountId> account) -> awaitable<void> {
        const auto files = co_await on(state->workers, [&] {
            return state->store->read_aside(
                [&](sqlite::Connection& db) { return find_waiting(db, account); });
        });
        if (files)
            for (const auto& file : *files)
                if (can_come(*state, file))
                    begin(*state, file.id);
    };
    state.transfers.tasks.spawn(run(state.shared_from_this(), account));
}

void take_offer(MessengerState& state, const std::string& file, const AccountId& holder) {
    if (state.transfers.searches.accept(file, holder))
        begin(state, file);
}

} // namespace velmo::fetching
