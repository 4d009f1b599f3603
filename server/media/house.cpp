#include "server/media/house.h"

#include "core/ids.h"

namespace velmo::forwarding {

namespace {

constexpr std::int64_t token_seconds = 3600;
constexpr std::string_view issuer = "velmo-server";

} // namespace

void House::admit(const std::string& room, const std::string& identity) {
    m_rooms.try_emplace(room, room, m_port, m_certificate).first->second.admit(identity);
}

void House::send_away(const std::string& name, const std::string& identity) {
    if (const auto room = m_rooms.find(name); room != m_rooms.end())
        room->second.send_away(identity);
}

void House::close(const std::string& room) { m_rooms.erase(room); }

std::string House::token(std::string_view room, std::string_view identity, std::string_view name) const {
    const AccessToken token{.issuer = std::string(issuer),
                            .room = std::string(room),
                            .identity = std::string(identity),
                            .name = std::string(name),
                            .expires = now_ms() / 1000 + token_seconds};
    return token.sign(text_of(m_secret.view()));
}

std::optional<AccessToken> House::check(std::string_view text) const {
    auto token = AccessToken::read(text, text_of(m_secret.view()), now_ms() / 1000);
    const auto room = token ? m_rooms.find(token->room) : m_rooms.end();
    if (room == m_rooms.end() || !room->second.admits(token->identity))
        return std::nullopt;
    return token;
}

std::shared_ptr<Member> House::enter(const AccessToken& token, Member::Arrival arrival) {
    return m_rooms.at(token.room).join(token.identity, token.name, std::move(arrival));
}

std::shared_ptr<Member> House::resume(const AccessToken& token, std::string_view sid,
                                      Member::Arrival arrival) {
    return m_rooms.at(token.room).resume(token.identity, sid, std::move(arrival));
}

void House::tick(Time now) {
    for (auto& [name, room] : m_rooms)
        room.tick(now);
}

bool House::is_empty() const {
    return std::ranges::all_of(m_rooms, [](const auto& entry) { return entry.second.is_empty(); });
}

} // namespace velmo::forwarding
