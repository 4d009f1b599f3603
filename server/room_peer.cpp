#include "server/room_peer.h"

namespace velmo::server {

RoomPeer::~RoomPeer() {
    if (m_room)
        m_rooms.leave(*m_room, *this);
}

void RoomPeer::dismiss(std::optional<std::string_view> reason) {
    m_room = nullptr;
    if (reason)
        m_connection.send({{"t", "room-closed"}, {"reason", *reason}});
    m_connection.close();
}

void RoomPeer::receive(const json::Object& frame) {
    if (!m_room)
        return;
    auto type = frame.text("t").value_or("");
    if (type == "signal")
        signal(frame);
    else if (type == "call-lock" || type == "call-kick" || type == "call-end")
        control_call(type, frame);
}

void RoomPeer::signal(const json::Object& frame) {
    auto data = frame.text("data");
    auto to = m_room->peers.find(frame.text("to").value_or(""));
    if (data && to != m_room->peers.end() && to->second->connection().backlog() <= most_behind)
        to->second->connection().send({{"t", "signal"}, {"from", id()}, {"data", *data}});
}

void RoomPeer::control_call(std::string_view type, const json::Object& frame) {
    auto rid = frame.text("rid");
    if (!is_host())
        return m_connection.send({{"t", "error"}, {"rid", rid}, {"code", "not_allowed"}});
    m_connection.send({{"t", "call-ack"}, {"rid", rid}});
    if (type == "call-lock")
        m_room->call->locked = frame.flag("locked").value_or(false);
    else if (type == "call-kick")
        m_rooms.remove(*m_room, frame.text("peer").value_or(""));
    else
        m_rooms.close_call(*m_room, "ended");
}

} // namespace velmo::server
