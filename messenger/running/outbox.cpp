#include "messenger/running/outbox.h"

#include "core/envelope.h"
#include "core/ids.h"
#include "core/log.h"
#include "core/sealing.h"
#include "messenger/engine/departures.h"
#include "messenger/engine/held_back.h"
#include "messenger/engine/own_status.h"
#include "messenger/engine/receipts.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"
#include "messenger/groups/answers.h"
#include "messenger/groups/short_record.h"
#include "messenger/records/group_words.h"
#include "messenger/records/id_list.h"
#include "messenger/running/outcome.h"

#include <algorithm>
#include <vector>

namespace velmo {
namespace {

using Clock = std::chrono::steady_clock;

constexpr auto log_target = "velmo_messenger";
constexpr auto round_lasts = std::chrono::seconds(15);
constexpr auto until_stored_again = std::chrono::seconds(1);
constexpr auto quiet_round_lasts = std::chrono::minutes(1); ///< while there is nothing to retry
/// The number of people who are sent their copies of a message at the same time. One after the other, each
/// copy would have to wait for the server's answer to the previous one: several seconds in a group of 50.
constexpr std::size_t most_at_once = 8;

/// Whether the account's data could be read or written. If not, the same envelope is tried again later.
template <class Outcome> bool worked(const Outcome& outcome) {
    if (!outcome)
        log::warn(log_target, "outbox: {}", MessengerError(outcome.error()).message());
    return outcome.has_value();
}

/// The next envelopes to send, without those in `passed_over`. Envelopes of the kind "eph" wait until their
/// recipient is online. If the server has stopped storing envelopes for somebody, they only get messages that
/// it hasn't refused yet.
///
/// Looks at each person only once, no matter how much is waiting for them.
sqlite::Result<std::vector<OutboxEntry>> next_entries(sqlite::Connection& db, const Presence& presence,
                                                      const std::vector<std::int64_t>& passed_over) {
    static const auto sql = OutboxEntry::select_sql() + R"( WHERE seq IN (
        WITH RECURSIVE recipient(account) AS (
            SELECT min("to") FROM outbox WHERE parked = 0 UNION ALL
            SELECT (SELECT min("to") FROM outbox WHERE parked = 0 AND "to" > account)
            FROM recipient WHERE account IS NOT NULL),
        candidate(seq) AS MATERIALIZED (
            SELECT (SELECT seq FROM outbox INDEXED BY outbox_waiting WHERE "to" = account AND parked = 0
                    AND (kind <> 'eph' OR account IN (SELECT value FROM json_each(?1)))
                    AND seq NOT IN (SELECT value FROM json_each(?2)) ORDER BY seq LIMIT 1) AS seq
            FROM recipient WHERE account NOT IN (SELECT value FROM json_each(?3))
            UNION ALL
            SELECT seq FROM outbox INDEXED BY outbox_untried
                WHERE parked = 0 AND attempts = 0 AND msgId IS NOT NULL AND "to" IN (SELECT value FROM json_each(?3))
                AND seq NOT IN (SELECT value FROM json_each(?2)))
        SELECT seq FROM candidate WHERE seq IS NOT NULL ORDER BY seq LIMIT ?4) ORDER BY seq)";
    // The search takes a while, and usually nothing is waiting.
    if (!TRY(db.one<bool>("SELECT EXISTS (SELECT 1 FROM outbox INDEXED BY outbox_waiting WHERE parked = 0)")))
        return std::vector<OutboxEntry>();
    return db.all<OutboxEntry>(sql, id_list(presence.online()),
                               json::write(json::Array(passed_over.begin(), passed_over.end())),
                               id_list(presence.held_back()), std::int64_t(most_at_once));
}

/// Whether the answer that makes the user a contact of the recipient is still waiting. Until it arrives,
/// messages are discarded there.
sqlite::Result<bool> comes_before_answer(sqlite::Connection& db, const OutboxEntry& entry) {
    return db.one<bool>(R"(SELECT EXISTS (SELECT 1 FROM outbox INDEXED BY outbox_waiting
        WHERE "to" = ? AND parked = 0 AND seq < ? AND msgId IS NULL
        AND CAST(envelope AS TEXT) ->> 'type' = 'contact-accept'))",
                        entry.to, entry.seq);
}

/// Whether the envelope describes the state of a group, or says that the user has left it. Every member
/// receives that, including people whom the user has blocked.
bool is_about_group(const OutboxEntry& entry) {
    const auto envelope = Envelope::from_json(entry.envelope);
    return envelope && envelope->type == EnvelopeType::Conv && envelope->conv &&
           conversation_kind(*envelope->conv) == ChatKind::Group;
}

/// Returns nothing if there is no usable key for the recipient.
Result<std::optional<Bytes>> seal(MessengerState& state, const OutboxEntry& entry) {
    auto key = TRY(
        state.store->read([&](sqlite::Connection& db) { return key_of_waiting(db, entry.to, entry.ik); }));
    if (!key && entry.ik && is_about_group(entry))
        key = entry.ik;
    if (!key)
        return std::nullopt;
    auto sealed = seal_message(entry.envelope, state.identity, *key, entry.to);
    return sealed ? std::optional(std::move(*sealed)) : std::nullopt;
}

/// What the server is told about an envelope: whether it is worth waking up the recipient.
json::Object extras(const OutboxEntry& entry) {
    auto envelope = Envelope::from_json(entry.envelope);
    const bool is_new = envelope && entry.kind == "msg";
    return {{"notify", is_new ? envelope->notify_value() : json::Value(false)}};
}

/// Returns the conversation if this is the first copy of a message that the server has accepted.
sqlite::Result<std::optional<std::string>> mark_sent(sqlite::Connection& db, const OutboxEntry& entry) {
    TRY(db.run("DELETE FROM outbox WHERE seq = ?", entry.seq));
    TRY(group_words::mark_sent(db, entry));
    if (!entry.msg_id)
        return std::nullopt;
    TRY(release_copies(db, *entry.msg_id));
    return db.first<std::string>("UPDATE message SET status = 'sent', error = NULL "
                                 "WHERE id = ? AND status IN ('queued', 'failed') RETURNING conv",
                                 entry.msg_id);
}

/// Removes an envelope that the server has accepted. Waits while that can't be stored, for example because
/// the disk is full: sending it again would use up more of the sender's allowance on the server.
awaitable<void> finish(std::shared_ptr<MessengerState> state, OutboxEntry entry) {
    while (true) {
        const auto conversation =
            state->store->write([&](sqlite::Connection& db) { return mark_sent(db, entry); });
        if (worked(conversation)) {
            if (entry.msg_id)
                state->departures.mark_accepted(*entry.msg_id);
            if (*conversation)
                state->emit(events::MessagesChanged{**conversation});
            co_return;
        }
        asio::steady_timer timer(state->executor, until_stored_again);
        co_await timer.async_wait(use_awaitable);
    }
}

/// Returns the conversation if this made the message fail. In a group, a message hasn't failed while another
/// copy is still waiting: usually just one person is blocked or can't be reached.
sqlite::Result<std::optional<std::string>> mark_refused(sqlite::Connection& db, const OutboxEntry& entry,
                                                        const std::string& reason) {
    const auto status =
        TRY(db.first<Word<MessageStatus>>("SELECT status FROM message WHERE id = ?", entry.msg_id));
    const bool can_go_again =
        status && (*status == MessageStatus::Queued || *status == MessageStatus::Failed);
    TRY(db.run(can_go_again ? "UPDATE outbox SET parked = 1 WHERE seq = ?"
                            : "DELETE FROM outbox WHERE seq = ?",
               entry.seq));
    return db.first<std::string>("UPDATE message SET status = 'failed', error = ?1 "
                                 "WHERE id = ?2 AND status = 'queued' AND NOT EXISTS "
                                 "(SELECT 1 FROM outbox WHERE msgId = ?2 AND parked = 0) RETURNING conv",
                                 reason, entry.msg_id);
}

/// Gives up an envelope that the server has refused. Returns false if that can't be stored.
bool give_up(MessengerState& state, const OutboxEntry& entry, const std::string& reason) {
    log::info(log_target, "outbox: dropped one to {} ({})", entry.to, reason);
    auto conversation =
        state.store->write([&](sqlite::Connection& db) { return mark_refused(db, entry, reason); });
    if (!worked(conversation))
        return false;
    if (*conversation) {
        state.emit(events::MessagesChanged{**conversation});
        state.emit(events::Dropped{**conversation, *entry.msg_id, entry.to, reason});
    }
    return true;
}

/// What happens to an envelope that the server doesn't accept now.
enum class Kept { Waiting, Shorter, Not };

/// A message isn't kept while nobody has it: the user sees that it has failed, and decides what to do. If
/// somebody already has it, or it was deleted here, this copy waits for its recipient.
sqlite::Result<Kept> keep(sqlite::Connection& db, const OutboxEntry& entry) {
    if (!entry.msg_id)
        return Kept::Waiting;
    const auto kept =
        TRY(db.run("UPDATE outbox SET attempts = attempts + 1 WHERE seq = ? AND NOT EXISTS "
                   "(SELECT 1 FROM message WHERE id = msgId AND status IN ('queued', 'failed'))",
                   entry.seq));
    return kept > 0 ? Kept::Waiting : Kept::Not;
}

/// Group records have a short form. The full one follows when the recipient is online. Returns false if there
/// is nothing to leave out.
sqlite::Result<bool> shorten(MessengerState& state, sqlite::Connection& db, const OutboxEntry& entry) {
    const auto limits = state.net.limits();
    const auto envelope = Envelope::from_json(entry.envelope);
    if (!envelope || !limits || !entry.ik || !envelope->conv || !envelope->members)
        return false;
    const auto group = TRY(ConversationRow::get(db, *envelope->conv));
    if (!group)
        return false;
    TRY(groups::tell_later(db, *group, entry.to, *entry.ik));
    const auto record = groups::shortened(*envelope, state.account(), limits->max_body - seal_overhead);
    if (record)
        TRY(db.run("UPDATE outbox SET envelope = ? WHERE seq = ?", bytes_of(record->to_json()), entry.seq));
    return record.has_value();
}

/// Chooses what to send next: a single envelope, or copies of the same message for several people. The next
/// message follows only when all of these copies have been tried. Returns nothing if the account's data can't
/// be read.
std::optional<std::vector<OutboxEntry>> choose(MessengerState& state, HeldBack& held_back) {
    const auto choosing = state.departures.hold();
    auto chosen = state.store->read([&](sqlite::Connection& db) -> sqlite::Result<std::vector<OutboxEntry>> {
        auto passed_over = TRY(held_back.entries(db));
        for (std::vector<OutboxEntry> can_go;;) {
            auto entries = TRY(next_entries(db, state.presence, passed_over));
            for (auto& entry : entries)
                if (held_back.hold_if_early(entry) || TRY(comes_before_answer(db, entry)))
                    passed_over.push_back(*entry.seq);
                else if (can_go.empty() || (entry.msg_id == can_go.front().msg_id &&
                                            std::ranges::count(can_go, entry.to, &OutboxEntry::to) == 0))
                    can_go.push_back(std::move(entry));
            if (entries.empty() || !can_go.empty())
                return can_go;
        }
    });
    if (!worked(chosen))
        return std::nullopt;
    for (const auto& entry : *chosen)
        if (entry.msg_id)
            state.departures.begin(*entry.msg_id);
    return std::move(*chosen);
}

/// An envelope that the server hasn't answered yet.
struct Departing {
    OutboxEntry entry;
    Bytes body;
    awaitable<Reply> reply;
    bool was_forwarded = false;
};

/// Takes the place of the server's answer if there is no usable key for the recipient.
awaitable<Reply> no_key() {
    co_return std::unexpected(RequestError{.kind = RequestError::Kind::Server, .code = "no_key"});
}

/// Hands an envelope to the link. Returns nothing if the account's data can't be read.
std::optional<Departing> depart(MessengerState& state, OutboxEntry entry) {
    auto sealed = seal(state, entry);
    if (!worked(sealed))
        return std::nullopt;
    if (!*sealed)
        return Departing{.entry = std::move(entry), .body = {}, .reply = no_key()};
    // Always sent as a message, which the server stores until it is acknowledged: the recipient's connection
    // may break, or their program crash, before they have stored it.
    auto reply = state.net.send_envelope(entry.to, "msg", **sealed, extras(entry));
    return Departing{.entry = std::move(entry), .body = std::move(**sealed), .reply = std::move(reply)};
}

/// Lets an envelope wait that the server doesn't store for its recipient now. Returns false if that can't be
/// stored here.
bool postpone(MessengerState& state, HeldBack& held_back, const OutboxEntry& entry,
              const std::string& reason) {
    const bool is_too_large = reason == "too_big";
    const auto kept = state.store->write([&](sqlite::Connection& db) -> sqlite::Result<Kept> {
        return is_too_large && TRY(shorten(state, db, entry)) ? Kept::Shorter : keep(db, entry);
    });
    if (!worked(kept))
        return false;
    if (is_too_large)
        state.wake_answers(); // the full form of a group's record will follow
    if (*kept == Kept::Not)
        return give_up(state, entry, reason);
    if (*kept == Kept::Waiting)
        is_too_large ? held_back.hold(entry, state.presence.is_online(entry.to))
                     : state.presence.hold_back(entry.to);
    return true;
}

Attempt describe(const MessengerState& state, const Departing& departing) {
    const auto limits = state.net.limits();
    return {.size = departing.body.size(),
            .most_stored = limits ? std::optional(limits->max_body) : std::nullopt,
            .is_message = departing.entry.msg_id.has_value(),
            .is_online = state.presence.is_online(departing.entry.to),
            .was_forwarded = departing.was_forwarded};
}

/// Waits for the server's answer. Returns true if this entry is settled, so that the next ones can be sent.
awaitable<bool> arrive(std::shared_ptr<MessengerState> state, HeldBack& held_back, Departing departing) {
    const auto& entry = departing.entry;
    const auto reply = co_await std::move(departing.reply);
    const auto reason = reply ? std::string() : reply.error().code;
    if (!reply && entry.msg_id)
        reason.empty() ? state->departures.mark_unanswered(*entry.msg_id)
                       : state->departures.mark_refused(*entry.msg_id);
    switch (outcome_of(reply, describe(*state, departing))) {
    case Outcome::Sent:
        co_await finish(state, std::move(departing.entry));
        co_return true;
    case Outcome::Repeat:
        co_return false;
    case Outcome::Forward:
        departing.reply = state->net.send_envelope(entry.to, "sync", departing.body);
        departing.was_forwarded = true;
        co_return co_await arrive(state, held_back, std::move(departing));
    case Outcome::Postpone:
        co_return postpone(*state, held_back, entry, reason);
    case Outcome::CrowdedOut:
        held_back.hold(entry, true);
        co_return true;
    case Outcome::Refused:
        co_return give_up(*state, entry, reason);
    }
}

/// Sends the next envelopes, or a receipt if there are none. Returns false if there is nothing more to do for
/// now.
awaitable<bool> send_next(std::shared_ptr<MessengerState> state, HeldBack& held_back) {
    if (state->net.link_state() != LinkState::Online)
        co_return false;
    auto next = choose(*state, held_back);
    if (!next)
        co_return false;
    if (next->empty())
        co_return co_await Receipts::send_next(state);
    std::vector<std::optional<Departing>> under_way;
    for (auto& entry : *next)
        under_way.push_back(depart(*state, std::move(entry)));
    bool can_go_on = true;
    for (auto& departing : under_way)
        can_go_on &= departing && co_await arrive(state, held_back, std::move(*departing));
    co_return can_go_on;
}

/// Whether something is waiting for its time or for another attempt.
bool something_waits(MessengerState& state) {
    const auto status = status::mine(state);
    return status.state_until || status.text_until || !state.presence.held_back().empty() ||
           state.store
               ->read([](sqlite::Connection& db) {
                   return db.one<bool>("SELECT EXISTS (SELECT 1 FROM outbox INDEXED BY outbox_waiting "
                                       "WHERE parked = 0 AND kind <> 'eph')");
               })
               .value_or(true);
}

} // namespace

awaitable<void> outbox_loop(std::shared_ptr<MessengerState> state) {
    HeldBack held_back(state->presence);
    for (auto round = Clock::now() - round_lasts;;) {
        if (Clock::now() >= round + round_lasts) {
            round = Clock::now();
            status::lapse(*state);
            state->presence.release_held_back();
        }
        if (!co_await send_next(state, held_back))
            co_await state->outbox_bell().wait_until(
                round + (something_waits(*state) ? round_lasts : quiet_round_lasts));
    }
}

} // namespace velmo
