#pragma once
#include "server/hooks.h"

#include <expected>
#include <memory>
#include <string>

namespace velmo::server {

/// Lets tests in other processes use the hooks: one command per line on a port of 127.0.0.1, and one line for
/// each answer, which is "ok", "ok" and a JSON value, or "error" and an explanation.
///
///     refuse TYPE COUNT CODE            answer the next frames of a type, such as "send", with this code
///     delay MILLISECONDS                delay every frame to a client
///     acks ignore|heed
///     drop NAME close|cut|abandon       end an account's session, or a place in a room: with a closing
///                                       message, without one, or leaving the socket open
///     redeliver ACCOUNT                 send everything again that isn't acknowledged
///     freeze, thaw                      stop responding, and continue
///     call-loss PERCENT                 lose packets of this server's calls, in each direction
///     call-line PARTICIPANT KBITS       limit somebody's line to this rate in each direction; 0: no limit
///     call-break PARTICIPANT            break somebody's connection to the media server
///     call-move PARTICIPANT             only let their sound and pictures through from another address
///     call-outdate                      expire the tokens with which people joined calls
///     limit NAME VALUE                  one of server/server_limits.h
///     tier free|paid
///     stored                            the waiting messages, as a list
class ControlPort {
public:
    /// Port 0 chooses a free one.
    static std::expected<std::unique_ptr<ControlPort>, std::string> open(ServerHooks& hooks,
                                                                         std::uint16_t port);
    ~ControlPort();
    std::uint16_t port() const;

private:
    struct Running;
    explicit ControlPort(std::unique_ptr<Running> running);
    std::unique_ptr<Running> m_running;
};

} // namespace velmo::server
