#include "server/media/room_registry.h"

namespace velmo::forwarding {

Room* RoomRegistry::room_named(std::string_view name) {
    const auto room = m_rooms.find(name);
    return room == m_rooms.end() ? nullptr : &room->second;
}

void RoomRegistry::admit(const std::string& room, const std::string& identity) {
    m_rooms.try_emplace(room, room, Room::Ground{m_port, m_certificate, m_mint, m_most_people})
        .first->second.admit(identity);
}

void RoomRegistry::step_out(const std::string& name, const std::string& identity) {
    if (auto* room = room_named(name))
        room->step_out(identity);
}

void RoomRegistry::send_away(const std::string& name, const std::string& identity) {
    if (auto* room = room_named(name))
        room->send_away(identity);
}

void RoomRegistry::close(const std::string& name, media::Leave::Reason reason) {
    if (auto* room = room_named(name)) {
        room->close(reason);
        m_rooms.erase(name);
    }
}

void RoomRegistry::close_all(media::Leave::Reason reason) {
    while (!m_rooms.empty())
        close(m_rooms.begin()->first, reason);
}

std::optional<AccessToken> RoomRegistry::check(std::string_view text) const {
    auto token = m_mint.read(text);
    const auto room = token ? m_rooms.find(token->room) : m_rooms.end();
    if (room == m_rooms.end() || !room->second.admits(token->identity))
        return std::nullopt;
    return token;
}

std::shared_ptr<Member> RoomRegistry::enter(const AccessToken& token, Member::Arrival arrival) {
    return m_rooms.at(token.room).join(token.identity, token.name, std::move(arrival));
}

std::shared_ptr<Member> RoomRegistry::resume(const AccessToken& token, std::string_view sid,
                                             Member::Arrival arrival) {
    return m_rooms.at(token.room).resume(token.identity, sid, std::move(arrival));
}

Member* RoomRegistry::find(std::string_view identity) const {
    for (const auto& [name, room] : m_rooms)
        if (auto* member = room.find(identity))
            return member;
    return nullptr;
}

bool RoomRegistry::is_empty() const {
    return std::ranges::all_of(m_rooms, [](const auto& entry) { return entry.second.is_empty(); });
}

void RoomRegistry::outdate_tokens() {
    m_mint.outdate();
    for (auto& [name, room] : m_rooms)
        room.renew_tokens();
}

void RoomRegistry::tick(Time now) {
    for (auto& [name, room] : m_rooms)
        room.tick(now);
}

} // namespace velmo::forwarding
