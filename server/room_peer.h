#pragma once
#include "server/rooms.h"

namespace velmo::server {

/// A participant's place in a room. Once it has lost its room, the connection stays open but is ignored.
class RoomPeer final : public Role {
public:
    RoomPeer(Rooms& rooms, OpenRoom* room, Connection& connection, Newcomer who)
        : m_rooms(rooms), m_room(room), m_connection(connection), m_who(std::move(who)) {}
    ~RoomPeer() override;

    void receive(const json::Object& frame) override;

    /// Takes away the place and ends the connection. If a reason is given, the client is told first.
    void dismiss(std::optional<std::string_view> reason = {});

    const std::string& id() const { return m_who.id; }
    const std::optional<std::string>& key() const { return m_who.key; }
    bool is_host() const { return m_who.is_host; }
    Connection& connection() const { return m_connection; }

private:
    void signal(const json::Object& frame);
    void control_call(std::string_view type, const json::Object& frame);

    Rooms& m_rooms;
    OpenRoom* m_room;
    Connection& m_connection;
    Newcomer m_who;
};

} // namespace velmo::server
