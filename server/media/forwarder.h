#pragma once
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <expected>
#include <memory>
#include <string>
#include <string_view>

namespace velmo {

/// A small media server for calls: it forwards everybody's sound and pictures to the other people in a room,
/// without being able to decrypt them, and stores nothing. It speaks LiveKit's protocol and works on its own
/// thread; all functions can be called from any thread.
class Forwarder {
public:
    struct Options {
        std::string address = "127.0.0.1";
        std::uint16_t signal_port = 0; ///< the TCP port for signalling; 0 chooses a free one
        std::uint16_t media = 0;       ///< the UDP port for sound and pictures; 0 chooses a free one
        std::size_t most_people = 20;  ///< in one room
        std::chrono::seconds token_lifetime = std::chrono::hours(1);
    };
    /// Is listening once this returns. The error says what went wrong and on which port.
    static std::expected<std::unique_ptr<Forwarder>, std::string> start(const Options& options);
    /// Ends all calls.
    ~Forwarder();

    std::uint16_t signal_port() const;
    std::uint16_t media() const;

    /// Admits a person to a room and returns the token with which they can join.
    std::string admit(std::string_view room, std::string_view identity, std::string_view name);
    /// The person has left the room on the account server. They may return here as long as nobody else needs
    /// their place.
    void step_out(std::string_view room, std::string_view identity);
    /// Disconnects a person immediately and invalidates their token.
    void remove(std::string_view room, std::string_view identity);
    /// Does the same for everybody in a room.
    void close(std::string_view room);

    /// Faults for tests. They have taken effect when these functions return.
    void lose_packets(int percent); ///< on all paths
    /// Limits a participant's line in each direction; 0: no limit. Returns false if there is no such
    /// participant.
    bool narrow_line(std::string_view identity, std::int64_t bits_per_second);
    /// Breaks a participant's signalling connection and leaves their sound and pictures alone.
    bool break_signal(std::string_view identity);
    /// Nothing more gets through on the path that their sound and pictures used so far, as if a laptop had
    /// switched networks.
    bool block_ways(std::string_view identity);
    /// Gives everybody in a call a new token and expires all others.
    void outdate_tokens();

private:
    struct Running;
    explicit Forwarder(std::unique_ptr<Running> running);
    std::unique_ptr<Running> m_running;
};

} // namespace velmo
