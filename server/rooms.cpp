#include "server/rooms.h"

#include "core/ids.h"
#include "core/statements.h"
#include "core/text.h"
#include "server/proofs.h"
#include "server/room_peer.h"

#include <algorithm>

namespace velmo::server {

namespace {

constexpr std::size_t longest_peer_id = 64;
constexpr std::size_t longest_name = 64;

/// Only somebody who knows a room's secret can sign for it.
bool proves_room(const json::Object& frame, std::string_view room, std::string_view nonce) {
    return signer_of(&frame, join_statement(room, nonce)) == room;
}

std::shared_ptr<Role> refuse(Connection& connection, std::string_view code) {
    connection.send({{"t", "error"}, {"code", code}});
    connection.close();
    return nullptr;
}

bool is_full(const OpenRoom& room, const Newcomer& who, std::int64_t most) {
    return std::cmp_greater_equal(room.peers.size(), most) && !room.peers.contains(who.id);
}

/// The id alone proves nothing, because everybody in the room knows it.
bool comes_back(const OpenRoom& room, const Newcomer& who) {
    auto place = room.peers.find(who.id);
    return place != room.peers.end() && who.key && place->second->key() == who.key;
}

bool wants_place_of_another(const OpenRoom& room, const Newcomer& who) {
    auto place = room.peers.find(who.id);
    return place != room.peers.end() && place->second->key() && place->second->key() != who.key;
}

bool has_host(const OpenRoom& room) {
    return std::ranges::any_of(room.peers, [](const auto& entry) { return entry.second->is_host(); });
}

} // namespace

void OpenRoom::tell_others(const RoomPeer& peer, const json::Object& frame) const {
    for (const auto& [id, other] : peers)
        if (other != &peer)
            other->connection().send(frame);
}

std::optional<std::string_view> Rooms::open_call(const AccountId& host, const json::Object& frame,
                                                 std::string_view nonce) {
    std::string id(frame.text("room").value_or(""));
    if (!proves_room(frame, id, nonce))
        return "auth";
    auto [entry, is_new] = m_calls.try_emplace(id, OpenRoom{.id = id});
    auto& room = entry->second;
    if (is_new) {
        room.call.emplace(host, false, boost::asio::steady_timer(m_executor));
        wait_for_host(room);
    }
    return room.call->host == host ? std::nullopt : std::optional<std::string_view>("bad_request");
}

std::shared_ptr<Role> Rooms::join(Connection& connection, const json::Object& frame, std::string_view nonce) {
    std::string room(frame.text("room").value_or(""));
    std::string peer(frame.text("peer").value_or(""));
    if (peer.empty() || peer.size() > longest_peer_id || !proves_room(frame, room, nonce))
        return refuse(connection, "auth");
    Newcomer who{.id = std::move(peer),
                 .key = signer_of(frame.object("place"), place_statement(room, nonce))};
    if (frame.text("kind") == "server")
        return join_call(connection, room, std::move(who), frame, nonce);
    return join_direct(connection, room, std::move(who));
}

std::shared_ptr<Role> Rooms::join_direct(Connection& connection, const std::string& id, Newcomer who) {
    auto& room = m_direct.try_emplace(id, OpenRoom{.id = id}).first->second;
    if (is_full(room, who, m_limits.direct_room_people)) {
        connection.send({{"t", "full"}});
        return std::make_shared<RoomPeer>(*this, nullptr, connection, std::move(who));
    }
    if (wants_place_of_another(room, who))
        return refuse(connection, "auth");
    return welcome(connection, room, std::move(who));
}

std::shared_ptr<Role> Rooms::join_call(Connection& connection, const std::string& id, Newcomer who,
                                       const json::Object& frame, std::string_view nonce) {
    auto entry = m_calls.find(id);
    if (entry == m_calls.end())
        return refuse(connection, "not_found");
    auto& room = entry->second;
    who.is_host = signer_of(frame.object("host"), host_statement(id, nonce)) == room.call->host;
    if (room.call->locked && !who.is_host && !comes_back(room, who))
        return refuse(connection, "locked");
    if (is_full(room, who, m_limits.call_people))
        return refuse(connection, "full");
    if (wants_place_of_another(room, who))
        return refuse(connection, "auth");

    bool had_host = has_host(room);
    auto place = welcome(connection, room, std::move(who));
    if (place->is_host())
        room.call->host_missing.cancel();
    else if (had_host && !has_host(room)) // It took the host's place.
        wait_for_host(room);
    auto name = text::clip(frame.text("name").value_or(""), longest_name);
    auto way = m_media.admit(id, place->id(), name, connection.own_address());
    connection.send({{"t", "lk"}, {"url", way.url}, {"token", way.token}, {"host", place->is_host()}});
    return place;
}

Connection* Rooms::connection_of(std::string_view peer) const {
    for (const auto* rooms : {&m_direct, &m_calls})
        for (const auto& [id, room] : *rooms)
            if (const auto entry = room.peers.find(peer); entry != room.peers.end())
                return &entry->second->connection();
    return nullptr;
}

std::shared_ptr<RoomPeer> Rooms::welcome(Connection& connection, OpenRoom& room, Newcomer who) {
    auto place = std::make_shared<RoomPeer>(*this, &room, connection, std::move(who));
    const auto& peer = place->id();
    auto* before = std::exchange(room.peers[peer], place.get());
    json::Array others;
    for (const auto& [id, other] : room.peers)
        if (other != place.get())
            others.emplace_back(id);
    connection.send({{"t", "welcome"}, {"peer", peer}, {"peers", std::move(others)}});
    // A returning client has the same id, and may be faster than the end of its old connection.
    if (before)
        before->dismiss();
    else
        room.tell_others(*place, {{"t", "peer-join"}, {"peer", peer}});
    return place;
}

void Rooms::leave(OpenRoom& room, const RoomPeer& peer) {
    room.tell_others(peer, {{"t", "peer-leave"}, {"peer", peer.id()}});
    room.peers.erase(peer.id());
    if (room.call)
        m_media.step_out(room.id, peer.id());
    if (peer.is_host() && !has_host(room))
        wait_for_host(room);
    if (!room.call && room.peers.empty())
        m_direct.erase(room.id);
}

void Rooms::remove(OpenRoom& room, std::string_view id) {
    m_media.remove(room.id, id); // This applies even if their place here is already gone.
    auto entry = room.peers.find(id);
    if (entry == room.peers.end())
        return;
    auto& peer = *entry->second;
    leave(room, peer);
    peer.dismiss("removed");
}

void Rooms::wait_for_host(OpenRoom& room) {
    auto& missing = room.call->host_missing;
    missing.expires_after(std::chrono::milliseconds(m_limits.host_return_ms));
    missing.async_wait([this, id = room.id](boost::system::error_code error) {
        if (error)
            return;
        if (auto entry = m_calls.find(id); entry != m_calls.end() && !has_host(entry->second))
            close_call(entry->second, "host_gone");
    });
}

void Rooms::close_call(OpenRoom& room, std::string_view reason) {
    m_media.close(room.id);
    for (const auto& [id, peer] : room.peers)
        peer->dismiss(reason);
    m_calls.erase(room.id);
}

} // namespace velmo::server
