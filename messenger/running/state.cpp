#include "messenger/engine/state.h"

#include "core/envelope.h"
#include "core/ids.h"
#include "core/log.h"
#include "messenger/calls/channels.h"
#include "messenger/calls/table.h"
#include "messenger/engine/account_settings.h"
#include "messenger/engine/departures.h"
#include "messenger/engine/own_status.h"
#include "messenger/engine/receipts.h"
#include "messenger/engine/typing.h"
#include "messenger/groups/answers.h"
#include "messenger/groups/history.h"
#include "messenger/groups/own_changes.h"
#include "messenger/notes/live_note.h"
#include "messenger/notes/live_notes.h"
#include "messenger/running/expiry.h"
#include "messenger/running/outbox.h"
#include "messenger/running/receive_loop.h"
#include "messenger/stickers/exchange.h"
#include "messenger/transfers/transfers.h"
#include "messenger/voice/recording.h"
#include "net/server_address.h"

#include <boost/asio/co_spawn.hpp>

namespace velmo {
namespace {

constexpr std::int64_t day = 24LL * 60 * 60 * 1000;

/// The latest time that was ever used, even if the clock has been set back since.
std::int64_t last_time(Store& store) {
    const auto newest = store.read([](sqlite::Connection& db) {
        return db.one<std::optional<std::int64_t>>("SELECT max(ts) FROM message WHERE ts < ?",
                                                   now_ms() + day);
    });
    return newest ? newest->value_or(0) : 0;
}

} // namespace

struct MessengerState::Areas {
    Areas(Store& store, const asio::any_io_executor& executor, std::shared_ptr<Desktop> desktop)
        : departures(store), transfers(executor, std::move(desktop)) {}

    TypingTable typing;
    Receipts receipts;
    Departures departures;
    History history;
    groups::OwnChanges own_group_changes;
    notes::LiveNotes notes;
    StickerExchange sticker_exchange;
    Recording recording;
    Transfers transfers;
};

MessengerState::MessengerState(asio::any_io_executor threads, asio::any_io_executor workers,
                               DatabaseClaim claim, std::unique_ptr<Store> store, const Identity& identity,
                               std::string server, Messenger::Profile profile,
                               std::shared_ptr<Desktop> desktop)
    : m_claim(std::move(claim)), executor(std::move(threads)), workers(std::move(workers)),
      store(std::move(store)), identity(identity), server(std::move(server)),
      host(net::normalize_server(this->server)), profile(profile), net(executor, this->server, identity),
      m_areas(std::make_unique<Areas>(*this->store, executor, std::move(desktop))), typing(m_areas->typing),
      receipts(m_areas->receipts), departures(m_areas->departures), history(m_areas->history),
      own_group_changes(m_areas->own_group_changes), notes(m_areas->notes),
      sticker_exchange(m_areas->sticker_exchange), recording(m_areas->recording),
      transfers(m_areas->transfers), calls(std::make_shared<calls::KnownCalls>(executor)),
      voice_channels(std::make_shared<calls::Channels>()), m_turns(asio::make_strand(executor)),
      m_last_ts(last_time(*this->store)), m_outbox_bell(executor), m_news_bell(executor),
      m_expiry_bell(executor), m_intake(executor, "intake"), m_outbox(executor, "outbox"),
      m_answers(executor, "answers to groups"), m_expiry(executor, "expiry") {}

MessengerState::~MessengerState() = default;

std::string MessengerState::direct_conversation(std::string_view account) const {
    return direct_conversation_id(identity.account(), account);
}

void MessengerState::emit(Event event) {
    if (std::holds_alternative<events::MessagesChanged>(event))
        m_expiry_bell.ring();
    m_events->send(std::move(event));
}

void MessengerState::forget_presence(const AccountId& account) {
    const bool had_status = presence.go(account);
    emit(events::Presence{account, false});
    if (had_status)
        emit(events::ContactStatus{account, std::nullopt});
    history.pass_over(*this, account);
    calls::channels::forget(*this, account);
}

void MessengerState::forget_presence() {
    for (const auto& notice : typing.remove_all())
        emit(events::TypingStopped{notice.conversation, notice.account});
    history.forget();
    const auto forgotten = presence.forget();
    for (const auto& account : forgotten.online)
        emit(events::Presence{account, false});
    for (const auto& account : forgotten.with_status)
        emit(events::ContactStatus{account, std::nullopt});
}

Envelope MessengerState::envelope(EnvelopeType type) {
    auto envelope = Envelope::make(type);
    envelope.ts = timestamp(envelope.ts);
    return envelope;
}

std::int64_t MessengerState::timestamp(std::int64_t ts) {
    const auto next = [ts](std::int64_t last) { return last < ts + day ? std::max(ts, last + 1) : ts; };
    auto last = m_last_ts.load();
    while (!m_last_ts.compare_exchange_weak(last, next(last))) {
    }
    return next(last);
}

std::int64_t MessengerState::timestamp() { return timestamp(now_ms()); }

void MessengerState::spawn(awaitable<void> work) {
    asio::co_spawn(asio::make_strand(executor), std::move(work), log_failure);
}

void MessengerState::start() {
    std::lock_guard lock(m_running_lock);
    if (m_running || !settings::text(*this, deleted_account).empty())
        return;
    m_running = true;
    // The running tasks keep the state alive until the messenger stops them.
    m_intake.start([state = shared_from_this()] { return receive_loop(state); });
    m_outbox.start([state = shared_from_this()] { return outbox_loop(state); });
    m_answers.start([state = shared_from_this()] { return groups::answer_loop(state); });
    m_expiry.start([state = shared_from_this()] { return expiry_loop(state); });
    net.set_invisible(status::mine(*this).state == StatusState::Invisible);
    net.start();
}

void MessengerState::stop() {
    std::lock_guard lock(m_running_lock);
    if (!std::exchange(m_running, false))
        return;
    m_intake.stop();
    m_outbox.stop();
    m_answers.stop();
    m_expiry.stop();
    transfers.tasks.stop();
    const auto was_offline = net.link_state() == LinkState::Offline;
    net.stop();
    for (const auto& note : notes.all())
        note->disconnect();
    if (!was_offline)
        emit(events::LinkState{LinkState::Offline});
    forget_presence();
}

} // namespace velmo
