#include "messenger/messenger.h"

#include "core/log.h"
#include "messenger/calls/call_files.h"
#include "messenger/calls/start_and_end.h"
#include "messenger/engine/own_identity.h"
#include "messenger/engine/receipts.h"
#include "messenger/engine/state.h"
#include "messenger/voice.h"
#include "rtc/peer_link.h"

#include <boost/asio/post.hpp>
#include <boost/asio/thread_pool.hpp>

#include <algorithm>
#include <future>
#include <thread>

namespace velmo {
namespace {

/// How long an account may take to shut down: slightly more than a transaction waits for a lock at most.
constexpr auto earlier_messenger_ends = std::chrono::seconds(15);
constexpr auto closing_waits = std::chrono::seconds(5);
/// How long to wait until the people in a call with the user know that it has ended.
constexpr auto others_hear = std::chrono::seconds(1);

/// The user's latest actions may still be waiting for their turn.
void finish_operations(MessengerState& state) {
    const auto latest = std::chrono::steady_clock::now() + closing_waits;
    const auto last_turn = std::make_shared<std::promise<void>>();
    asio::post(state.turns(), [last_turn] { last_turn->set_value(); });
    last_turn->get_future().wait_until(latest);
    state.unfinished.wait_until(latest);
}

} // namespace

/// Operations, intake and outbox share a few threads, because they mostly wait for the store or the server.
/// Work that blocks for longer has its own threads.
class Messenger::Threads {
    struct Pool : asio::thread_pool {
        using thread_pool::shutdown;
        using thread_pool::thread_pool;
    };

public:
    void stop() {
        for (auto* each : {&pool, &workers})
            each->stop();
        for (auto* each : {&pool, &workers})
            each->join();
        drop_waiting();
    }
    /// Work that waits in one pool may refer to the other, so it is discarded while both still exist.
    void drop_waiting() {
        for (auto* each : {&pool, &workers})
            each->shutdown();
    }

    Pool pool{std::clamp(std::thread::hardware_concurrency(), 2U, 4U)};
    Pool workers{std::clamp(std::thread::hardware_concurrency(), 2U, 4U)};
    std::future<void> state_is_gone;
    std::promise<void> ended; ///< set when both pools and everything they worked on are gone
    const std::shared_future<void> end_of_all = ended.get_future();
};

Result<std::unique_ptr<Messenger>> Messenger::open(std::unique_ptr<Store> store, std::string server,
                                                   Profile profile, std::shared_ptr<Desktop> desktop) {
    auto claim = DatabaseClaim::take(store->path(), earlier_messenger_ends);
    if (!claim)
        return std::unexpected(MessengerError(MessengerError::Store, "the account is still in use"));
    auto identity = TRY(open_identity(*store));
    auto threads = std::make_unique<Threads>();
    std::promise<void> gone;
    threads->state_is_gone = gone.get_future();
    std::shared_ptr<MessengerState> state(
        new MessengerState(threads->pool.get_executor(), threads->workers.get_executor(), std::move(*claim),
                           std::move(store), identity, std::move(server), profile, std::move(desktop)),
        [gone = std::move(gone)](MessengerState* ended) mutable {
            delete ended;
            gone.set_value();
        });
    calls::remove_left_files(*state);
    return std::unique_ptr<Messenger>(new Messenger(std::move(threads), std::move(state)));
}

Messenger::Messenger(std::unique_ptr<Threads> threads, std::shared_ptr<MessengerState> state)
    : m_threads(std::move(threads)), m_state(std::move(state)) {}

Messenger::~Messenger() {
    const bool on_own_thread = m_threads->pool.get_executor().running_in_this_thread() ||
                               m_threads->workers.get_executor().running_in_this_thread();
    if (const auto told = calls::leave_for_good(m_state); !on_own_thread)
        told.wait_for(others_hear);
    stop();
    operations::discard_voice_note(*this);
    if (!on_own_thread)
        finish_operations(*m_state);
    m_state->receipts.put_away(*m_state);
    const auto end = m_threads->end_of_all;
    std::thread([threads = std::move(m_threads), state = std::move(m_state)]() mutable {
        threads->stop(); // This also destroys coroutines that are still suspended.
        // Something else may hold the state for a moment longer, and with it timers that belong to these
        // threads: a link that is just reporting an event, for example.
        state.reset();
        threads->state_is_gone.wait();
        rtc::wait_for_links();
        threads->drop_waiting();
        auto ended = std::move(threads->ended);
        threads.reset();
        ended.set_value();
    }).detach();
    if (!on_own_thread)
        end.wait_for(closing_waits);
}

void Messenger::close(std::unique_ptr<Messenger> messenger) {
    const auto database = messenger->m_state->store->path();
    const auto end = messenger->m_threads->end_of_all;
    messenger.reset();
    while (end.wait_for(earlier_messenger_ends) != std::future_status::ready)
        log::warn("velmo_messenger", "{} is still open", database.native());
}

void Messenger::start() { m_state->start(); }
void Messenger::stop() { m_state->stop(); }

std::unique_ptr<Subscription> Messenger::subscribe(std::function<void()> bell) const {
    return std::make_unique<Subscription>(m_state->events(), std::move(bell));
}

Messenger::Profile Messenger::profile() const { return m_state->profile; }
const AccountId& Messenger::account() const { return m_state->account(); }
LinkState Messenger::link_state() const { return m_state->net.link_state(); }
std::optional<AccountLimits> Messenger::limits() const { return m_state->net.limits(); }

} // namespace velmo
