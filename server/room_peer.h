#pragma once
#include "server/rooms.h"

namespace velmo::server {

/// One participant's place in a room. Without a room, its connection stays open and is heard by nobody.
class RoomPeer final : public Role {
public:
    RoomPeer(Rooms& rooms, OpenRoom* room, Connection& connection, std::string id, bool is_host)
        : m_rooms(rooms), m_room(room), m_connection(connection), m_id(std::move(id)), m_is_host(is_host) {}
    ~RoomPeer() override;

    void receive(const json::Object& frame) override;

    /// Takes the place away and ends the connection. With a reason, the client hears it first.
    void dismiss(std::optional<std::string_view> reason = {});

    const std::string& id() const { return m_id; }
    bool is_host() const { return m_is_host; }
    Connection& connection() const { return m_connection; }

private:
    void signal(const json::Object& frame);
    void control_call(std::string_view type, const json::Object& frame);

    Rooms& m_rooms;
    OpenRoom* m_room;
    Connection& m_connection;
    std::string m_id;
    bool m_is_host;
};

} // namespace velmo::server
