#pragma once
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

namespace velmo {

class Forwarder;
namespace server {
struct Services;
}

/// What tests may do to a running server. Every function may be called from any thread, and has taken effect
/// when it returns. While the server stands still, all but thaw() wait until it goes on.
class ServerHooks {
public:
    /// FORWARDER: null when another server holds the calls.
    ServerHooks(server::Services& services, Forwarder* forwarder)
        : m_services(services), m_forwarder(forwarder) {}
    ~ServerHooks() { thaw(); }
    ServerHooks(const ServerHooks&) = delete;
    ServerHooks& operator=(const ServerHooks&) = delete;

    /// Answers the next frames of a type, such as "send", with this code.
    void refuse(std::string_view type, std::int64_t count, std::string_view code);
    /// Holds every frame to a client back for so long; 0 ends it.
    void delay_frames(std::chrono::milliseconds delay);
    void ignore_acks(bool ignore);

    enum class Ending {
        Close,   ///< says so, as a server that stops
        Cut,     ///< closes the socket without a word
        Abandon, ///< forgets the client, which still finds its socket open
    };
    /// Ends an account's session, or the connection of a room's participant. False when there is neither.
    bool drop(std::string_view name, Ending ending);
    /// Sends the account once more what it hasn't acknowledged. False when it has no session.
    bool deliver_again(std::string_view account);

    /// Of the sound and the pictures in calls that this server holds, so many in a hundred packets get lost,
    /// each way.
    void lose_call_packets(int percent);
    /// What the line of somebody in such a call takes each way, in kbit/s; 0 ends it. False when they aren't
    /// there.
    bool narrow_call_line(std::string_view peer, std::int64_t kbits);
    /// Breaks their connection to the media server, but leaves sound and pictures alone.
    bool break_call_signal(std::string_view peer);
    /// Their sound and pictures get through only from another port or address from now on, as when a laptop
    /// finds another network.
    bool block_call_ways(std::string_view peer);
    /// The tokens for calls that people came with open nothing any more. They have got new ones.
    void outdate_call_tokens();

    /// Stops reading, writing and answering until thaw(), with all sockets open.
    void freeze();
    void thaw();
    bool is_frozen();

    /// Changes one of ServerLimits by its name, and tells everyone who is connected. False when there is
    /// none.
    bool set_limit(std::string_view name, std::int64_t value);
    /// The kind of every account: "free" or "paid".
    void set_tier(std::string_view tier);

    /// Rooms in which somebody is, or waits.
    std::size_t open_rooms();

    struct Stored {
        std::string mid;
        std::string from;
        std::string to;
        std::int64_t ts = 0;
    };
    /// The messages that wait for an acknowledgement, in the order of their arrival.
    std::vector<Stored> stored();

private:
    template <class Job> auto on_loop(Job job);
    void report_limits();

    server::Services& m_services;
    Forwarder* m_forwarder;
    std::mutex m_mutex;
    std::condition_variable m_changed;
    bool m_frozen = false; ///< as asked for
    bool m_stands_still = false;
};

} // namespace velmo
