#include "server/call_hosting.h"

#include "core/ids.h"
#include "core/log.h"
#include "net/http_client.h"
#include "net/server_address.h"
#include "server/media/forwarder.h"

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>

namespace velmo::server {

namespace {

constexpr auto log_target = "velmo_server";

/// At the same time. A host may go on asking while the server doesn't answer.
constexpr long most_orders = 50;

boost::asio::awaitable<void> post(std::string server, net::HttpRequest request,
                                  std::shared_ptr<const int> /*under_way*/) {
    net::HttpClient site(net::http_base_url(server));
    const auto path = request.path;
    const auto reply = co_await site.ask(std::move(request));
    if (!reply)
        log::warn(log_target, "LiveKit at {}: {}", server, reply.error().text);
    else if (reply->status == 401)
        log::warn(log_target, "LiveKit at {} doesn't accept the key and secret", server);
    else if (reply->status != 200 && reply->status != 404) // Who has left already isn't found.
        log::warn(log_target, "LiveKit at {}: {}: HTTP {}", server, path, reply->status);
}

} // namespace

CallMedia::CallMedia(MediaServer outside, boost::asio::any_io_executor executor)
    : m_media(Outside{std::move(outside), std::move(executor)}) {
    close({}); // There is no such room, but the log says at once when the server can't be used.
}

/// Through LiveKit's HTTP API for its rooms.
void CallMedia::Outside::order(const std::string& what, std::string_view right,
                               const json::Object& details) const {
    if (under_way.use_count() > most_orders)
        return log::warn(log_target, "LiveKit at {} doesn't keep up", server.url);
    const auto token = server.token(details.text("room").value_or(""), {}, {}, now_ms() / 1000, right);
    const auto body = json::write(details);
    net::HttpRequest request{
        .method = "POST",
        .path = "/twirp/livekit.RoomService/" + what,
        .headers = {{"Authorization", "Bearer " + token}, {"Content-Type", "application/json"}},
        .body = {body.begin(), body.end()}};
    boost::asio::co_spawn(executor, post(server.url, std::move(request), under_way), boost::asio::detached);
}

CallMedia::Way CallMedia::admit(std::string_view room, std::string_view participant, std::string_view name,
                                std::string_view address) const {
    if (const auto* outside = std::get_if<Outside>(&m_media))
        return {outside->server.url, outside->server.token(room, participant, name, now_ms() / 1000)};
    auto& own = *std::get<Forwarder*>(m_media);
    const std::string host = address.contains(':') ? "[" + std::string(address) + "]" : std::string(address);
    return {"ws://" + host + ":" + std::to_string(own.signal_port()), own.admit(room, participant, name)};
}

void CallMedia::step_out(std::string_view room, std::string_view participant) const {
    if (auto* const* own = std::get_if<Forwarder*>(&m_media))
        (*own)->step_out(room, participant);
}

void CallMedia::remove(std::string_view room, std::string_view participant) const {
    if (auto* const* own = std::get_if<Forwarder*>(&m_media))
        (*own)->remove(room, participant);
    else
        std::get<Outside>(m_media).order("RemoveParticipant", "roomAdmin",
                                         {{"room", room}, {"identity", participant}});
}

void CallMedia::close(std::string_view room) const {
    if (auto* const* own = std::get_if<Forwarder*>(&m_media))
        (*own)->close(room);
    else
        std::get<Outside>(m_media).order("DeleteRoom", "roomCreate", {{"room", room}});
}

} // namespace velmo::server
