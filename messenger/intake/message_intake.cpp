#include "messenger/intake/message_intake.h"

#include "core/envelope.h"
#include "core/group_record.h"
#include "core/log.h"
#include "messenger/engine/own_status.h"
#include "messenger/engine/proven_keys.h"
#include "messenger/engine/receipts.h"
#include "messenger/engine/state.h"
#include "messenger/intake/access.h"
#include "messenger/intake/deferred.h"
#include "messenger/intake/early.h"
#include "messenger/intake/notification.h"
#include "messenger/records/sent_ids.h"

#include <sqlite3.h>

#include <algorithm>

namespace velmo {
namespace {

constexpr auto log_target = "velmo_messenger";
constexpr std::chrono::seconds first_pause{1};
constexpr std::chrono::seconds longest_pause{30};

/// Whether the message would fail every time. Other errors pass, such as a full disk or a locked database.
bool is_for_good(const StoreError& error) {
    const auto* reason = error.as<StoreError::Sql>();
    if (!reason)
        return false;
    const int code = reason->primary();
    return code == SQLITE_CONSTRAINT || code == SQLITE_MISMATCH || code == SQLITE_TOOBIG ||
           code == SQLITE_RANGE;
}

/// Blocked people can't write to the user, but the state of a group must be the same for all its members,
/// whoever changes it.
sqlite::Result<bool> is_ignored(sqlite::Connection& db, const Sender& sender, const Arrival& arrival) {
    if (!sender.blocked)
        return false;
    const auto& envelope = arrival.envelope;
    return !envelope || envelope->type != EnvelopeType::Conv || !envelope->conv ||
           !TRY(is_member(db, *envelope->conv, arrival.sender));
}

/// Whether somebody else may have written this. The keys of members who aren't contacts come from whoever
/// listed them. That person could name a key of their own, and also run the server; but nobody can sign for
/// others.
sqlite::Result<bool> lacks_proof(sqlite::Connection& db, const Arrival& arrival) {
    const auto contact = TRY(ContactRow::get(db, arrival.sender));
    return (!contact || contact->state != ContactState::Active) &&
           record_body(*arrival.envelope, arrival.sender) &&
           !signed_record(*arrival.envelope, arrival.sender);
}

/// Nobody is told that messages have arrived while the user is invisible.
void confirm(MessengerState& state, const std::vector<Aftermath::Received>& received) {
    if (received.empty() || status::mine(state).state == StatusState::Invisible)
        return;
    for (const auto& [sender, conversation, message] : received)
        state.receipts.add(sender, conversation, MessageStatus::Delivered, {message});
}

/// The envelope with the text that its message has now, after everything that arrived with it was stored.
/// Nothing if the sender has withdrawn it.
sqlite::Result<std::optional<Envelope>> what_is_left(sqlite::Connection& db, const Arrival& arrival) {
    auto envelope = *arrival.envelope;
    if (envelope.type == EnvelopeType::Reaction &&
        !TRY(db.one<bool>("SELECT EXISTS (SELECT 1 FROM message m JOIN reaction r ON r.msg = m.id "
                          "WHERE (m.id = ?1 OR m.sentId = ?1) AND r.author = ?2 AND r.emoji = ?3)",
                          envelope.target, arrival.sender, envelope.emoji)))
        return std::nullopt;
    if (!traits_of(envelope.type).message)
        return envelope;
    const auto id = TRY(sent_ids::find_message(db, envelope.id, arrival.sender));
    const auto message = id ? TRY(MessageRow::get(db, *id)) : std::nullopt;
    if (!message)
        return std::nullopt;
    if (message->edited_at)
        envelope.text = message->text;
    return envelope;
}

void notify(MessengerState& state, const Arrival& arrival) {
    auto event = state.store->read(
        [&](sqlite::Connection& db) -> sqlite::Result<std::optional<events::MessageArrived>> {
            const auto envelope = TRY(what_is_left(db, arrival));
            if (!envelope)
                return std::nullopt;
            Aftermath none;
            return notification({state, db, *envelope, arrival.sender, arrival.key, none}, arrival.mid);
        });
    if (event && *event)
        state.emit(std::move(**event));
}

} // namespace

sqlite::Result<void> take_in(MessengerState& state, sqlite::Connection& db, const Arrival& arrival,
                             Aftermath& after) {
    const auto& envelope = arrival.envelope;
    auto sender =
        TRY(find_sender(db, arrival.sender, envelope ? envelope->conv : std::optional<std::string>()));
    if (envelope && sender.key && TRY(proven_keys::learn(db, *envelope, arrival.sender, arrival.key)))
        sender.key = {arrival.key.begin(), arrival.key.end()};
    if (TRY(is_ignored(db, sender, arrival)) || (sender.key && !std::ranges::equal(*sender.key, arrival.key)))
        return deferred::remove(db, arrival);

    const auto handle = envelope ? incoming::handler_of(envelope->type) : nullptr;
    if (!handle) {
        const bool is_worth_keeping = arrival.kind == "msg" && sender.key && !arrival.kept;
        return is_worth_keeping ? deferred::add(db, arrival) : sqlite::Result<void>();
    }
    if (TRY(early::is_early(db, arrival)))
        return early::keep(db, arrival);
    TRY(deferred::remove(db, arrival));
    // Strangers may only send contact requests and add the user to a group.
    if (!sender.key && envelope->type != EnvelopeType::ContactRequest && envelope->type != EnvelopeType::Conv)
        return {};
    if (TRY(lacks_proof(db, arrival)))
        return {};
    Incoming in{state, db, *envelope, arrival.sender, arrival.key, after};
    if (arrival.kind == "msg" && arrival.ts > 0)
        in.stored_at = arrival.ts;
    const bool is_news = TRY(handle(in));
    if (is_news && !arrival.kept && arrival.kind == "msg")
        after.then([arrival](MessengerState& shared) { notify(shared, arrival); });
    return {};
}

MessageIntake::MessageIntake(std::shared_ptr<MessengerState> state) : m_state(std::move(state)) {}

awaitable<void> MessageIntake::process(std::vector<link_event::Message> messages) {
    co_await store(open_all(std::move(messages)));
}

awaitable<void> MessageIntake::take_kept() {
    const auto newest = m_state->store->read(deferred::newest); // some of them are stored again
    for (std::int64_t last = 0; newest;) {
        auto arrivals =
            m_state->store->read([&](sqlite::Connection& db) { return deferred::next(db, last, *newest); });
        if (!arrivals || arrivals->empty())
            co_return;
        last = *arrivals->back().kept;
        co_await store(std::move(*arrivals));
    }
}

std::vector<Arrival> MessageIntake::open_all(std::vector<link_event::Message> messages) {
    // People whom the user has blocked can't cause any work here, unless they are in a group together.
    const auto blocked = m_state->store->read([](sqlite::Connection& db) {
        return db.all<std::string>("SELECT account FROM contact WHERE state = 'blocked' AND account NOT IN "
                                   "(SELECT m.account FROM member m JOIN conversation c ON c.id = m.conv "
                                   "WHERE NOT c.\"left\" AND NOT c.invite)");
    });
    std::vector<Arrival> arrivals;
    arrivals.reserve(messages.size());
    for (auto& message : messages) {
        const auto mid = message.mid;
        auto arrival = blocked && std::ranges::count(*blocked, message.from) > 0
                           ? std::nullopt
                           : open(m_state->identity, std::move(message));
        if (arrival)
            arrivals.push_back(std::move(*arrival));
        else if (mid)
            m_state->net.queue_ack(*mid);
    }
    return arrivals;
}

awaitable<void> MessageIntake::store(std::vector<Arrival> arrivals) {
    // A single transaction for all of them needs only one flush to disk. If it fails, each is tried
    // separately, so that one bad message doesn't affect the others.
    auto together = arrivals.size();
    auto pause = first_pause;
    for (std::span<const Arrival> rest(arrivals); !rest.empty();) {
        const auto part = rest.first(std::min(together, rest.size()));
        const auto outcome = try_to_store(part);
        if (outcome != Outcome::Stored && part.size() > 1) {
            together = 1;
            continue;
        }
        if (outcome == Outcome::NotNow) {
            asio::steady_timer timer(m_state->executor, pause);
            co_await timer.async_wait(use_awaitable);
            pause = std::min(pause * 2, longest_pause);
            continue;
        }
        if (outcome == Outcome::Refused)
            refuse(part.front());
        for (const auto& arrival : part)
            if (arrival.mid)
                m_state->net.queue_ack(*arrival.mid);
        rest = rest.subspan(part.size());
        pause = first_pause;
    }
}

MessageIntake::Outcome MessageIntake::try_to_store(std::span<const Arrival> arrivals) {
    Aftermath after;
    std::string failure;
    auto outcome = Outcome::Refused;
    try {
        auto stored = m_state->store->write([&](sqlite::Connection& db) -> sqlite::Result<void> {
            for (const auto& arrival : arrivals)
                TRY(take_in(*m_state, db, arrival, after));
            return {};
        });
        if (stored) {
            after.run(*m_state);
            confirm(*m_state, after.received());
            return Outcome::Stored;
        }
        failure = stored.error().text();
        outcome = is_for_good(stored.error()) ? Outcome::Refused : Outcome::NotNow;
    } catch (const std::exception& error) {
        failure = error.what();
    }
    if (arrivals.size() == 1)
        log::warn(log_target, "incoming from {}: {}", arrivals.front().sender, failure);
    return outcome;
}

void MessageIntake::refuse(const Arrival& arrival) {
    // If this fails, the envelope is rejected again at the next start.
    std::ignore =
        m_state->store->write([&](sqlite::Connection& db) { return deferred::remove(db, arrival); });
}

} // namespace velmo
