#pragma once
#include "core/json.h"

#include <cstddef>
#include <string>

namespace velmo::server {

/// The size of the largest frame in either direction, in bytes.
inline constexpr std::size_t largest_frame = 1'048'576;
/// If a client's backlog exceeds this, it only receives stored messages: otherwise others could cause it to
/// be disconnected.
inline constexpr std::size_t most_behind = 1'000'000;

/// A client's connection as seen by the protocol: frames in order, each containing one JSON object.
class Connection {
public:
    virtual ~Connection() = default;

    /// Queues a frame. A client that leaves too many of them unread is disconnected.
    virtual void send_text(std::string frame) = 0;
    void send(const json::Object& frame) {
        // A larger frame would end the client's session. Messages are rejected before it gets that far.
        if (auto text = json::write(frame); text.size() <= largest_frame)
            send_text(std::move(text));
    }
    /// The address of this server under which the client has reached it.
    virtual std::string own_address() const = 0;
    /// Bytes that are queued but not written yet.
    virtual std::size_t backlog() const = 0;
    /// Ends the connection once everything queued has been written. Nothing more is received from now on.
    virtual void close() = 0;
    /// Ends the connection immediately without a closing message.
    virtual void cut() = 0;
    /// Forgets the client but leaves its socket open, as if the server had vanished from the network.
    virtual void abandon() = 0;
};

/// What a connection is used for: an account's session, or a place in a room. Destroyed with its connection.
class Role {
public:
    virtual ~Role() = default;
    virtual void receive(const json::Object& frame) = 0;
    /// The backlog has been written.
    virtual void caught_up() {}
};

} // namespace velmo::server
