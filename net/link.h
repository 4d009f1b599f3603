#pragma once
#include "core/identity.h"
#include "net/net_client.h"
#include "net/queue.h"

#include <boost/asio/cancellation_signal.hpp>
#include <boost/asio/strand.hpp>

#include <unordered_map>

namespace velmo::net {

/// The state shared by a client's commands and the task that keeps its connection, protected by one lock.
class Link {
public:
    /// The time between start() and stop(). A stopped run may still be finishing while the next one works;
    /// anything it reports is ignored.
    struct Run {
        explicit Run(const asio::any_io_executor& executor) : strand(asio::make_strand(executor)) {}
        asio::strand<asio::any_io_executor> strand;
        asio::cancellation_signal stop; ///< only emitted on the strand
        bool stopped = false;           ///< only accessed on the strand
    };
    using Outgoing = Queue<std::string>;
    using ReplySlot = Queue<Reply>;

    Link(const asio::any_io_executor& executor, Identity identity);

    Queue<NetEvent>& events() { return m_events; }

    // For the commands:

    /// Returns false if another run is active.
    bool begin(std::shared_ptr<Run> run);
    /// Ends the session and returns the run to cancel.
    std::shared_ptr<Run> end();

    LinkState state() const;
    std::optional<AccountLimits> limits() const;
    std::optional<std::string> nonce() const;

    /// Queues a frame if the link is online.
    void send(const json::Object& frame);
    /// Queues a frame whose reply goes into the returned slot; returns nothing while the link isn't online.
    std::shared_ptr<ReplySlot> ask(const std::string& rid, const json::Object& frame);
    void stop_asking(const std::string& rid);

    void set_invisible(bool invisible);
    void watch(std::vector<AccountId> accounts);
    /// Returns true for the first one, whose caller must arrange for all of them to be sent.
    bool add_ack(std::string mid);
    void send_acks();

    // For the task. They return false or null if its run is over.

    bool connecting(const Run& run);
    std::shared_ptr<Outgoing> open_session(const Run& run);
    /// Handles a frame. Returns true if it says that the server has accepted the session.
    bool receive(const Run& run, std::string_view text);
    bool close_session(const Run& run);

private:
    bool settle(const Run& run, json::Object& frame, std::size_t text_size);
    void greet(const Run& run, std::string nonce);
    bool report(const Run& run, NetEvent event, std::size_t text_size);

    // Call these with the lock held:
    bool is_current(const Run& run) const { return m_run.get() == &run; }
    void accept(const AccountLimits& limits);
    void change_state(LinkState state);
    void queue(const json::Object& frame);
    void queue(std::string text);
    void drop_session();

    const asio::any_io_executor m_executor;
    const Identity m_identity;
    Queue<NetEvent> m_events;

    /// Protects everything below, and keeps events in the order of what they report.
    mutable std::mutex m_mutex;
    std::shared_ptr<Run> m_run;
    LinkState m_state = LinkState::Offline;
    bool m_invisible = false;
    std::vector<AccountId> m_watch;

    // State of the current session:
    std::shared_ptr<Outgoing> m_outgoing;
    std::optional<std::string> m_nonce;
    std::optional<AccountLimits> m_limits;
    std::unordered_map<std::string, std::shared_ptr<ReplySlot>> m_requests;
    std::vector<std::string> m_acks;
};

} // namespace velmo::net
