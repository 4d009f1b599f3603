#pragma once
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
        std::uint16_t door = 0;  ///< the TCP port at which members knock; 0 picks a free one
        std::uint16_t media = 0; ///< the UDP port for sound and pictures; likewise
    };
    /// Listens once this returns. The error says what went wrong, at which port.
    static std::expected<std::unique_ptr<Forwarder>, std::string> start(const Options& options);
    /// Ends all calls.
    ~Forwarder();

    std::uint16_t door() const;
    std::uint16_t media() const;

    /// Lets a person into a room, and gives the token that opens the door to them.
    std::string admit(std::string_view room, std::string_view identity, std::string_view name);
    /// Cuts a person off at once; their token is worth nothing any more.
    void remove(std::string_view room, std::string_view identity);
    /// The same for everybody in a room.
    void close(std::string_view room);

private:
    struct Running;
    explicit Forwarder(std::unique_ptr<Running> running);
    std::unique_ptr<Running> m_running;
};

} // namespace velmo
