#pragma once
#include "core/identity.h"
#include "messenger/engine/async.h"
#include "messenger/engine/database_claim.h"
#include "messenger/engine/event_ring.h"
#include "messenger/engine/own_profile.h"
#include "messenger/engine/presence.h"
#include "messenger/messenger.h"
#include "net/net_client.h"
#include "store/store.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <string>

namespace velmo {

class Departures;
class History;
class Receipts;
class Recording;
class StickerExchange;
class Transfers;
class TypingTable;
struct Envelope;
enum class EnvelopeType : std::uint8_t;

namespace calls {
class Calls;
class Channels;
} // namespace calls
namespace groups {
class OwnChanges;
}
namespace notes {
class LiveNotes;
}

/// One open account as the messenger's own parts share it: operations, intake, outbox and views all work on
/// this. It lives for as long as any of them runs.
///
/// How a change is made, everywhere:
///  1. One write transaction holds all of it: rows, previews, and the envelopes that tell others (sending.h).
///     What it decides upon, it reads from its own connection.
///  2. After the commit go the events, in their order, and then wake_outbox() when envelopes were queued.
///
/// The tables of this class have locks of their own, held for a look-up only: they may be asked inside a
/// transaction, and no transaction begins while one of them is held.
class MessengerState : public std::enable_shared_from_this<MessengerState> {
    DatabaseClaim m_claim; // first, so that it ends after the store has closed

public:
    MessengerState(asio::any_io_executor executor, asio::any_io_executor workers, DatabaseClaim claim,
                   std::unique_ptr<Store> store, const Identity& identity, std::string server,
                   Messenger::Profile profile, std::shared_ptr<Desktop> desktop);
    ~MessengerState();

    /// The messenger's threads. Messages wait behind whatever runs here: some milliseconds at most.
    const asio::any_io_executor executor;
    /// Threads for what takes longer, such as reading files, hashing or decoding: co_await on(workers, job).
    const asio::any_io_executor workers;
    const std::unique_ptr<Store> store;
    const Identity identity;
    const std::string server; ///< the full WebSocket address, as it was given
    const std::string host;   ///< the name under which contact links show it
    const Messenger::Profile profile;

    NetClient net;
    Presence presence;
    /// Held while the user's own status is read and told: nobody hears an older one after a newer one.
    std::mutex telling_status;
    /// Held while it is read whose presence matters, and told to the server: no older list follows a newer
    /// one.
    std::mutex choosing_watched;
    profile::Questions photo_questions;
    profile::Questions owner_questions; ///< who owns a group; see groups/succession.h
    Unfinished unfinished;              ///< what the user gives away, until it is stored

private:
    struct Areas;
    const std::unique_ptr<Areas> m_areas;

public:
    TypingTable& typing;
    Receipts& receipts;
    Departures& departures;
    History& history;
    groups::OwnChanges& own_group_changes;
    notes::LiveNotes& notes;
    StickerExchange& sticker_exchange;
    Recording& recording;
    Transfers& transfers;
    const std::shared_ptr<calls::Calls> calls;
    const std::shared_ptr<calls::Channels> voice_channels;

    const AccountId& account() const { return identity.account(); }
    /// The id of the chat with somebody.
    std::string direct_conversation(std::string_view account) const;

    void emit(Event event);
    const std::shared_ptr<EventRing>& events() const { return m_events; }

    /// A new envelope, stamped.
    Envelope envelope(EnvelopeType type);
    /// The time for an envelope that was made at that time, in milliseconds since 1970: later than every one
    /// before it, even when the clock stands still or steps back. Only a clock that was a day ahead or more
    /// is forgotten once it was set right: others refuse what comes from so far ahead.
    std::int64_t timestamp(std::int64_t ts);

    /// To be called after the commit of a transaction that queued envelopes.
    void wake_outbox() { m_outbox_bell.ring(); }
    Bell& outbox_bell() { return m_outbox_bell; }

    /// To be called when somebody may have to hear how a group stands; see groups/answers.h.
    void wake_answers() { m_news_bell.ring(); }
    Bell& news_bell() { return m_news_bell; }

    /// Rings when messages have changed: the next one to disappear may be another now.
    Bell& expiry_bell() { return m_expiry_bell; }

    /// Runs a coroutine to its end, or until the messenger goes. It owns the state that it works on:
    /// state.spawn(later(state.shared_from_this(), ...)).
    void spawn(awaitable<void> work);

    /// Operations that change the same things take turns here, in the order in which they were called; see
    /// operate.h.
    const asio::strand<asio::any_io_executor>& turns() const { return m_turns; }

    void start();
    void stop();

private:
    const std::shared_ptr<EventRing> m_events = std::make_shared<EventRing>();
    const asio::strand<asio::any_io_executor> m_turns;
    std::atomic<std::int64_t> m_last_ts;
    Bell m_outbox_bell;
    Bell m_news_bell;
    Bell m_expiry_bell;

    std::mutex m_running_lock; ///< held for the whole of start() and stop()
    bool m_running = false;
    BackgroundTask m_intake;
    BackgroundTask m_outbox;
    BackgroundTask m_answers;
    BackgroundTask m_expiry;
};

} // namespace velmo
