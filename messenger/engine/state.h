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
class KnownCalls;
class Channels;
} // namespace calls
namespace groups {
class OwnChanges;
}
namespace notes {
class LiveNotes;
}

/// One open account, as shared by all parts of the messenger: operations, intake, outbox and views. It lives
/// for as long as any of them runs.
///
/// Every change follows the same steps:
///  1. A single write transaction does all of it: rows, previews, and the envelopes that tell others
///     (sending.h). Anything it depends on is read through the same connection.
///  2. After the commit, send the events in order, and then call wake_outbox() if envelopes were queued.
///
/// The tables in this class have their own locks, which are held only briefly: they can be used inside a
/// transaction, but no transaction may start while one of these locks is held.
class MessengerState : public std::enable_shared_from_this<MessengerState> {
    DatabaseClaim m_claim; // declared first, so that it is released after the store has closed

public:
    MessengerState(asio::any_io_executor executor, asio::any_io_executor workers, DatabaseClaim claim,
                   std::unique_ptr<Store> store, const Identity& identity, std::string server,
                   Messenger::Profile profile, std::shared_ptr<Desktop> desktop);
    ~MessengerState();

    /// The messenger's threads. Messages wait behind whatever runs here, so nothing may take longer than a
    /// few milliseconds.
    const asio::any_io_executor executor;
    /// Threads for longer work, such as reading files, hashing or decoding: co_await on(workers, job).
    const asio::any_io_executor workers;
    const std::unique_ptr<Store> store;
    const Identity identity;
    const std::string server; ///< the full WebSocket address as it was given
    const std::string host;   ///< the server's name as shown in contact links
    const Messenger::Profile profile;

    NetClient net;
    Presence presence;
    /// Held while the user's status is read and sent, so that nobody receives an older one after a newer one.
    std::mutex telling_status;
    /// Held while the list of watched people is read and sent, so that no older list follows a newer one.
    std::mutex choosing_watched;
    profile::Questions photo_questions;
    profile::Questions owner_questions; ///< asking who owns a group; see groups/succession.h
    Unfinished unfinished;              ///< what the user has entrusted to the messenger, until it is stored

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
    const std::shared_ptr<calls::KnownCalls> calls;
    const std::shared_ptr<calls::Channels> voice_channels;

    const AccountId& account() const { return identity.account(); }
    /// The id of the chat with this account.
    std::string direct_conversation(std::string_view account) const;

    void emit(Event event);
    const std::shared_ptr<EventRing>& events() const { return m_events; }

    /// Somebody went offline, or the user no longer wants to know about them. Every area that counted on them
    /// learns of it.
    void forget_presence(const AccountId& account);
    /// The link went down, so nobody is known to be online or typing.
    void forget_presence();

    /// A new envelope with a timestamp.
    Envelope envelope(EnvelopeType type);
    /// The timestamp for an envelope created at `ts`, in milliseconds since 1970: later than all earlier
    /// ones, even if the clock stands still or is set back. Only if the clock was a day or more ahead is that
    /// forgotten once it is corrected, because others reject timestamps that far in the future.
    std::int64_t timestamp(std::int64_t ts);
    std::int64_t timestamp(); ///< for something that is created now

    /// Call this after committing a transaction that queued envelopes.
    void wake_outbox() { m_outbox_bell.ring(); }
    Bell& outbox_bell() { return m_outbox_bell; }

    /// Call this when somebody may have to be told the state of a group; see groups/answers.h.
    void wake_answers() { m_news_bell.ring(); }
    Bell& news_bell() { return m_news_bell; }

    /// Rings when messages have changed, since another one may now be the next to expire.
    Bell& expiry_bell() { return m_expiry_bell; }

    /// Runs a coroutine until it finishes or the messenger ends. It must own the state that it works on:
    /// state.spawn(later(state.shared_from_this(), ...)).
    void spawn(awaitable<void> work);

    /// Operations that change the same things run here in the order they were called; see operate.h.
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
