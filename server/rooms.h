#pragma once
#include "core/identity.h"
#include "server/call_hosting.h"
#include "server/client_connection.h"
#include "server/server_limits.h"

#include <boost/asio/steady_timer.hpp>

#include <map>
#include <memory>
#include <optional>
#include <unordered_map>

namespace velmo::server {

class RoomPeer;

/// Somebody who joins a room with an id of their choice.
struct Newcomer {
    std::string id;
    /// Showing it again gives this place back; older clients don't have one.
    std::optional<std::string> key{};
    bool is_host = false;
};

/// People who exchange signals, by the ids they have chosen.
struct OpenRoom {
    std::string id;
    std::map<std::string, RoomPeer*, std::less<>> peers{};

    /// Only server calls have a host, who opened them.
    struct Hosting {
        AccountId host;
        bool locked = false;
        boost::asio::steady_timer host_missing; ///< runs while the host is absent
    };
    std::optional<Hosting> call{};

    void tell_others(const RoomPeer& peer, const json::Object& frame) const;
};

/// Rooms for calls and direct file transfers.
///
/// A direct room opens when the first person joins and closes when the last one leaves. A server call must
/// first be opened by an account, and ends when its host ends it or stays away.
class Rooms {
public:
    Rooms(boost::asio::any_io_executor executor, const ServerLimits& limits, CallMedia media)
        : m_executor(std::move(executor)), m_limits(limits), m_media(std::move(media)) {}

    std::size_t count() const { return m_direct.size() + m_calls.size(); }

    /// Opens a call for an account ("call-new"). Returns the code of a refusal, if any.
    std::optional<std::string_view> open_call(const AccountId& host, const json::Object& frame,
                                              std::string_view nonce);

    /// Handles a "join" and returns the newcomer's place; null if they were refused and told so.
    std::shared_ptr<Role> join(Connection& connection, const json::Object& frame, std::string_view nonce);

    /// The connection of a participant in any room; null if there is none.
    Connection* connection_of(std::string_view peer) const;

private:
    friend RoomPeer;
    std::shared_ptr<Role> join_direct(Connection& connection, const std::string& room, Newcomer who);
    std::shared_ptr<Role> join_call(Connection& connection, const std::string& room, Newcomer who,
                                    const json::Object& frame, std::string_view nonce);
    std::shared_ptr<RoomPeer> welcome(Connection& connection, OpenRoom& room, Newcomer who);
    void leave(OpenRoom& room, const RoomPeer& peer);
    void remove(OpenRoom& room, std::string_view peer);
    void wait_for_host(OpenRoom& room);
    /// Ends a call for everybody.
    void close_call(OpenRoom& room, std::string_view reason);

    boost::asio::any_io_executor m_executor;
    const ServerLimits& m_limits;
    CallMedia m_media;
    std::unordered_map<std::string, OpenRoom> m_direct;
    std::unordered_map<std::string, OpenRoom> m_calls;
};

} // namespace velmo::server
