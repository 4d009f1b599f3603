#pragma once
#include "core/identity.h"
#include "net/net_client.h"
#include "net/queue.h"

#include <boost/asio/cancellation_signal.hpp>
#include <boost/asio/strand.hpp>

#include <unordered_map>

namespace velmo::net {

/// What a client's commands and the task that keeps its connection have in common, behind one lock.
class Link {
public:
    /// One stretch from start to stop. A run that was stopped may still be finishing while the next one
    /// works: whatever it reports is ignored.
    struct Run {
        explicit Run(const asio::any_io_executor& executor) : strand(asio::make_strand(executor)) {}
        asio::strand<asio::any_io_executor> strand;
        asio::cancellation_signal stop; ///< emitted on the strand only
        bool stopped = false;           ///< the same
    };
    using Outgoing = Queue<std::string>;
    using ReplySlot = Queue<Reply>;

    Link(const asio::any_io_executor& executor, Identity identity);

    Queue<NetEvent>& events() { return m_events; }

    // For the commands:

    /// False while another run is on.
    bool begin(std::shared_ptr<Run> run);
    /// Ends the session, and gives the run that is to be cancelled.
    std::shared_ptr<Run> end();

    LinkState state() const;
    std::optional<AccountLimits> limits() const;
    std::optional<std::string> nonce() const;

    /// Queues a frame when the link is online.
    void send(const json::Object& frame);
    /// Queues a frame whose reply goes to the slot; none while the link isn't online.
    std::shared_ptr<ReplySlot> ask(const std::string& rid, const json::Object& frame);
    void stop_asking(const std::string& rid);

    void set_invisible(bool invisible);
    void watch(std::vector<AccountId> accounts);
    /// True for the first one, which is to see to it that all are sent.
    bool add_ack(std::string mid);
    void send_acks();

    // For the task. False or null: its run is over.

    bool connecting(const Run& run);
    std::shared_ptr<Outgoing> open_session(const Run& run);
    /// Does what a frame wants. True when it says that the server accepts the session.
    bool receive(const Run& run, std::string_view text);
    bool close_session(const Run& run);

private:
    bool settle(const Run& run, json::Object& frame, std::size_t text_size);
    void greet(const Run& run, std::string nonce);
    bool report(const Run& run, NetEvent event, std::size_t text_size);

    // With the lock held:
    bool is_current(const Run& run) const { return m_run.get() == &run; }
    void accept(const AccountLimits& limits);
    void change_state(LinkState state);
    void queue(const json::Object& frame);
    void queue(std::string text);
    void drop_session();

    const asio::any_io_executor m_executor;
    const Identity m_identity;
    Queue<NetEvent> m_events;

    mutable std::mutex m_mutex; ///< guards all that follows, and keeps events in the order of what they tell
    std::shared_ptr<Run> m_run;
    LinkState m_state = LinkState::Offline;
    bool m_invisible = false;
    std::vector<AccountId> m_watch;

    // Of the present session:
    std::shared_ptr<Outgoing> m_outgoing;
    std::optional<std::string> m_nonce;
    std::optional<AccountLimits> m_limits;
    std::unordered_map<std::string, std::shared_ptr<ReplySlot>> m_requests;
    std::vector<std::string> m_acks;
};

} // namespace velmo::net
