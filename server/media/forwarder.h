#pragma once
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <expected>
#include <memory>
#include <string>
#include <string_view>

namespace velmo {

/// A small media server for calls: it passes on the sound and the pictures of everybody in a room to
/// everybody else, without being able to open them, and keeps nothing. It speaks LiveKit's protocol and works
/// on a thread of its own; every function may be called from any thread.
class Forwarder {
public:
    struct Options {
        std::string address = "127.0.0.1";
        std::uint16_t signal_port = 0; ///< the TCP port at which members knock; 0 picks a free one
        std::uint16_t media = 0;       ///< the UDP port for sound and pictures; likewise
        std::size_t most_people = 20;  ///< in one room
        std::chrono::seconds token_lifetime = std::chrono::hours(1);
    };
    /// Listens once this returns. The error says what went wrong, at which port.
    static std::expected<std::unique_ptr<Forwarder>, std::string> start(const Options& options);
    /// Ends all calls.
    ~Forwarder();

    std::uint16_t signal_port() const;
    std::uint16_t media() const;

    /// Lets a person into a room, and gives the token that opens the door to them.
    std::string admit(std::string_view room, std::string_view identity, std::string_view name);
    /// The person has left the room at the account server. They may come back here as long as nobody needs
    /// their place.
    void step_out(std::string_view room, std::string_view identity);
    /// Cuts a person off at once; their token is worth nothing any more.
    void remove(std::string_view room, std::string_view identity);
    /// The same for everybody in a room.
    void close(std::string_view room);

    /// Faults for tests. They have taken effect when these return.
    void lose_packets(int percent); ///< on all ways
    /// How much a member's line takes each way; 0 ends it. False when there is no such member.
    bool narrow_line(std::string_view identity, std::int64_t bits_per_second);
    /// Breaks a member's connection to the door, and leaves their sound and pictures alone.
    bool break_signal(std::string_view identity);
    /// Nothing more gets through to or from where their sound and pictures came: as when a laptop finds
    /// another network.
    bool block_ways(std::string_view identity);
    /// Whoever is in a call gets a new token, and all others have expired.
    void outdate_tokens();

private:
    struct Running;
    explicit Forwarder(std::unique_ptr<Running> running);
    std::unique_ptr<Running> m_running;
};

} // namespace velmo
