#pragma once
#include "server/hooks.h"

#include <expected>
#include <memory>
#include <string>

namespace velmo::server {

/// The hooks for tests in other processes: one command a line on a port of 127.0.0.1, one line for each
/// answer. That is "ok", "ok" and a JSON value, or "error" and what is wrong.
///
///     refuse TYPE COUNT CODE            answer the next frames of a type, such as "send", with this code
///     delay MILLISECONDS                hold back every frame to a client
///     acks ignore|heed
///     drop NAME close|cut|abandon       end an account's session, or a place in a room: with a word, without
///                                       one, or leaving the socket open
///     redeliver ACCOUNT                 send once more what isn't acknowledged
///     freeze, thaw                      stop answering, and go on
///     call-loss PERCENT                 lose packets of the calls that this server holds, each way
///     call-line PARTICIPANT KBITS       let somebody's line take only so many kbit/s each way; 0 ends it
///     call-break PARTICIPANT            break somebody's connection to the media server
///     call-move PARTICIPANT             let their sound and pictures get through only from elsewhere
///     call-outdate                      let the tokens expire with which people came into calls
///     limit NAME VALUE                  one of server/limits.h
///     tier free|paid
///     stored                            the messages that wait, as a list
class ControlPort {
public:
    /// Port 0 picks a free one.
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
