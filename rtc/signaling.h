#pragma once
#include "net/link_settings.h"
#include "rtc/signaling_frames.h"

#include <boost/asio/any_io_executor.hpp>

#include <chrono>
#include <memory>

namespace velmo::rtc {

/// A random id for one side of a connection: 16 hexadecimal digits.
std::string random_id();
/// For somebody who joins a room only to look whether anybody is there, so that the others don't notice.
std::string visitor_id();

/// How long to wait before joining a room again after this many consecutive attempts.
std::chrono::seconds pause_after(int attempts);

/// A connection to a room on the account server, through which the people in it find each other. It never
/// reconnects; create a new one for that.
///
/// All functions can be called from any thread, and none blocks.
class Signaling {
public:
    /// Called for one event after the other on the executor's threads, possibly once more while the
    /// connection is being destroyed. It must not block. `size` is that of the message that contained the
    /// event.
    using Listener = std::function<void(RoomEvent event, std::size_t size)>;

    /// `url` is the server's full WebSocket address, `peer` our own id in the room.
    Signaling(const boost::asio::any_io_executor& executor, std::string url, Room room, std::string peer,
              Listener listener, JoinOptions options = {}, LinkSettings settings = {});
    /// Leaves the room immediately.
    ~Signaling();
    Signaling(const Signaling&) = delete;
    Signaling& operator=(const Signaling&) = delete;

    const std::string& peer() const;

    /// Seals a signal for somebody in the room. It is dropped if the connection has ended.
    void send_signal(std::string_view to, const SignalPayload& payload);
    void send(const json::Object& frame);
    /// Ends the connection after everything queued has been sent.
    void close();

private:
    class Session;
    std::shared_ptr<Session> m_session;
};

} // namespace velmo::rtc
