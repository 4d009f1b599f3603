#pragma once
#include "net/link_settings.h"
#include "rtc/signaling_frames.h"

#include <boost/asio/any_io_executor.hpp>

#include <chrono>
#include <memory>

namespace velmo::rtc {

/// A fresh id for a side of a connection: 16 hexadecimal digits.
std::string random_id();

/// How long to wait before joining a room again, after so many attempts in a row.
std::chrono::seconds pause_after(int attempts);

/// One connection to a room on the account server, through which those who are there find each other. It
/// never connects again: whoever wants that makes a new one.
///
/// Every function may be called from any thread, and none waits.
class Signaling {
public:
    /// Called for one event after the other, on the executor's threads; also once more while the connection
    /// is being given up. It must not wait. SIZE is that of the message that brought the event.
    using Listener = std::function<void(RoomEvent event, std::size_t size)>;

    /// The URL is the server's full WebSocket address, PEER our own id in the room.
    Signaling(const boost::asio::any_io_executor& executor, std::string url, Room room, std::string peer,
              Listener listener, JoinOptions options = {}, LinkSettings settings = {});
    /// Leaves the room at once.
    ~Signaling();
    Signaling(const Signaling&) = delete;
    Signaling& operator=(const Signaling&) = delete;

    const std::string& peer() const;

    /// Seals something for somebody in the room. Dropped when the connection has ended.
    void send_signal(std::string_view to, const SignalPayload& payload);
    void send(const json::Object& frame);
    /// Takes its leave after whatever was sent before.
    void close();

private:
    class Session;
    std::shared_ptr<Session> m_session;
};

} // namespace velmo::rtc
