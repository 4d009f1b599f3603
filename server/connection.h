#pragma once
#include "core/json.h"

#include <cstddef>
#include <string>

namespace velmo::server {

/// Bytes of the largest frame, both ways.
inline constexpr std::size_t largest_frame = 1'048'576;
/// Of a backlog above which a client gets nothing more from others that isn't stored: they could push it out.
inline constexpr std::size_t most_behind = 1'000'000;

/// One client's connection, as the protocol sees it: frames in order, each of them one JSON object.
class Connection {
public:
    virtual ~Connection() = default;

    /// Queues a frame. A client that leaves too many of them unread is cut off.
    virtual void send_text(std::string frame) = 0;
    void send(const json::Object& frame) {
        // A larger one would end the client's session. Messages are refused before they get that far.
        if (auto text = json::write(frame); text.size() <= largest_frame)
            send_text(std::move(text));
    }
    /// The address of this server at which the client has reached it.
    virtual std::string own_address() const = 0;
    /// Bytes that are queued and not yet written.
    virtual std::size_t backlog() const = 0;
    /// Ends the connection once what is queued is written. Nothing more is received from now on.
    virtual void close() = 0;
    /// Ends it at once, without a word.
    virtual void cut() = 0;
    /// Forgets the client but leaves its socket open, as when a server vanishes from the network.
    virtual void abandon() = 0;
};

/// What a connection turned out to be: an account's session, or a place in a room. It goes with its
/// connection.
class Role {
public:
    virtual ~Role() = default;
    virtual void receive(const json::Object& frame) = 0;
    /// The backlog has been written.
    virtual void caught_up() {}
};

} // namespace velmo::server
