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

/// What tests can do to a running server. All functions can be called from any thread, and have taken effect
/// when they return. While the server is frozen, all except thaw() wait until it continues.
class ServerHooks {
public:
    /// `forwarder` is null if another server hosts the calls.
    ServerHooks(server::Services& services, Forwarder* forwarder)
        : m_services(services), m_forwarder(forwarder) {}
    ~ServerHooks() { thaw(); }
    ServerHooks(const ServerHooks&) = delete;
    ServerHooks& operator=(const ServerHooks&) = delete;

    /// Answers the next frames of a type, such as "send", with this code.
    void refuse(std::string_view type, std::int64_t count, std::string_view code);
    /// Delays every frame to a client by this long; 0: no delay.
    void delay_frames(std::chrono::milliseconds delay);
    void ignore_acks(bool ignore);

    enum class Ending {
        Close,   ///< sends a closing message, like a server that stops
        Cut,     ///< closes the socket without a message
        Abandon, ///< forgets the client, whose socket stays open
    };
    /// Ends an account's session, or the connection of a participant in a room. Returns false if there is
    /// neither.
    bool drop(std::string_view name, Ending ending);
    /// Sends the account everything again that it hasn't acknowledged. Returns false if it has no session.
    bool deliver_again(std::string_view account);

    /// Loses this percentage of the sound and picture packets in calls that this server hosts, in each
    /// direction.
    void lose_call_packets(int percent);
    /// Limits the line of somebody in such a call to this many kbit/s in each direction; 0: no limit. Returns
    /// false if they aren't there.
    bool narrow_call_line(std::string_view peer, std::int64_t kbits);
    /// Breaks their signalling connection to the media server, but leaves sound and pictures alone.
    bool break_call_signal(std::string_view peer);
    /// From now on, their sound and pictures only get through from another port or address, as if a laptop
    /// had switched networks.
    bool block_call_ways(std::string_view peer);
    /// Expires the tokens with which people joined calls. They have already received new ones.
    void outdate_call_tokens();

    /// Stops reading, writing and responding until thaw(), with all sockets open.
    void freeze();
    void thaw();
    bool is_frozen();

    /// Changes one of ServerLimits by its name and tells everybody who is connected. Returns false if there
    /// is no such limit.
    bool set_limit(std::string_view name, std::int64_t value);
    /// Sets the kind of every account: "free" or "paid".
    void set_tier(std::string_view tier);

    /// The number of rooms that somebody is in or waiting for.
    std::size_t open_rooms();

    struct Stored {
        std::string mid;
        std::string from;
        std::string to;
        std::int64_t ts = 0;
    };
    /// The messages that haven't been acknowledged, in the order they arrived.
    std::vector<Stored> stored();

private:
    template <class Job> auto on_loop(Job job);
    void report_limits();

    server::Services& m_services;
    Forwarder* m_forwarder;
    std::mutex m_mutex;
    std::condition_variable m_changed;
    bool m_frozen = false; ///< as requested
    bool m_stands_still = false;
};

} // namespace velmo
