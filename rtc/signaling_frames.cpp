#include "rtc/signaling_frames.h"

#include "core/record_reader.h"

#include <algorithm>

namespace velmo {

template <>
inline constexpr auto fields<rtc::RelayCredentials> = std::tuple{
    Field{"urls", &rtc::RelayCredentials::urls},
    Field{"username", &rtc::RelayCredentials::username},
    Field{"credential", &rtc::RelayCredentials::credential},
};

namespace rtc {
namespace {

using Events = std::vector<RoomEvent>;

bool is_visitor(std::string_view peer) { return peer.starts_with(visitor_prefix); }

std::optional<std::string> text(const json::Object& frame, std::string_view key) {
    return frame.text(key).transform([](std::string_view value) { return std::string(value); });
}
std::string text_or(const json::Object& frame, std::string_view key, std::string_view otherwise) {
    return std::string(frame.text(key).value_or(otherwise));
}

std::optional<std::int64_t> amount(const json::Object& frame) {
    return frame.integer(frame.find("minutes") ? "minutes" : "seconds");
}

/// An event that requires somebody's id.
template <class Event> Events about_peer(const json::Object& frame) {
    const auto peer = text(frame, "peer");
    return peer && !is_visitor(*peer) ? Events{Event{*peer}} : Events{};
}

Events relay(const json::Value& value) {
    RelayCredentials credentials;
    return read_record(json::write(value), credentials) ? Events{room_event::Relay{credentials}} : Events{};
}

Events welcome(const json::Object& frame) {
    Events events;
    if (const auto* credentials = frame.find("relay"))
        events = relay(*credentials);
    events.emplace_back(room_event::State{RoomState::Joined});
    room_event::Welcome welcome{text_or(frame, "peer", ""), {}};
    if (const auto* peers = frame.array("peers")) {
        for (const auto& peer : *peers) {
            if (const auto* id = peer.as_text(); id && !is_visitor(*id))
                welcome.peers.push_back(*id);
        }
    }
    events.emplace_back(std::move(welcome));
    return events;
}

Events signal(const json::Object& frame, const Room& room, std::string_view peer) {
    const auto from = text(frame, "from");
    const auto data = frame.text("data");
    if (!from || !data || is_visitor(*from))
        return {};
    const auto opened = open_signal(room, *from, peer, *data);
    auto payload = opened ? read_signal_payload(*opened) : std::nullopt;
    return payload ? Events{room_event::Signal{*from, std::move(*payload)}} : Events{};
}

Events media_room(const json::Object& frame) {
    const auto url = text(frame, "url"), token = text(frame, "token");
    if (!url || !token)
        return {};
    return {room_event::MediaRoom{*url, *token, frame.flag("host").value_or(false)}};
}

Events error(const json::Object& frame) {
    const room_event::Error error{text_or(frame, "code", "error"), text_or(frame, "rid", "")};
    if (error.code == "auth")
        return {room_event::State{RoomState::Unauthorized}, error};
    return {error};
}

json::Object proof_object(const StatementProof& proof) { return {{"pub", proof.pub}, {"sig", proof.sig}}; }

} // namespace

Events read_room_frame(json::Object frame, const Room& room, std::string_view peer) {
    const auto type = frame.text("t");
    if (type == "welcome")
        return welcome(frame);
    if (type == "full")
        return {room_event::State{RoomState::Full}};
    if (type == "error")
        return error(frame);
    if (type == "peer-join")
        return about_peer<room_event::PeerJoined>(frame);
    if (type == "peer-leave")
        return about_peer<room_event::PeerLeft>(frame);
    if (type == "signal")
        return signal(frame, room, peer);
    if (type == "relay")
        return relay(std::move(frame));
    if (type == "relay-off")
        return {room_event::RelayOff{text_or(frame, "reason", "ended")}};
    if (type == "relay-warning")
        return {room_event::RelayWarning{text_or(frame, "reason", ""), amount(frame)}};
    if (type == "call-warning")
        return {room_event::CallWarning{text_or(frame, "reason", ""), amount(frame)}};
    if (type == "room-closed")
        return {room_event::RoomClosed{text_or(frame, "reason", "ended")}};
    if (type == "lk")
        return media_room(frame);
    if (type == "call-ack")
        return {room_event::CallAck{std::move(frame)}};
    return {};
}

json::Object join_frame(std::string_view nonce, const Room& room, std::string_view peer,
                        const JoinOptions& options) {
    const auto proof = sign_join(room, nonce);
    json::Object frame{
        {"t", "join"}, {"room", room.id}, {"peer", peer}, {"pub", proof.pub}, {"sig", proof.sig}};
    if (options.media_server)
        frame.set("kind", "server");
    if (options.name)
        frame.set("name", *options.name);
    if (options.host)
        frame.set("host", proof_object(options.host(nonce)));
    if (options.sponsor)
        frame.set("sponsor", proof_object(options.sponsor(nonce)));
    if (const auto& key = options.place_key)
        frame.set("place", proof_object(sign_statement(*key, signing_public_key(*key),
                                                       place_statement(room.id, nonce))));
    return frame;
}

json::Object signal_frame(const Room& room, std::string_view from, std::string_view to,
                          const SignalPayload& payload) {
    return {
        {"t", "signal"}, {"to", to}, {"data", seal_signal(room, from, to, write_signal_payload(payload))}};
}

} // namespace rtc
} // namespace velmo
