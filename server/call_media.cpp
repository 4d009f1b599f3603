#include "server/call_media.h"

#include "core/ids.h"
#include "server/media/forwarder.h"

namespace velmo::server {

CallMedia::Way CallMedia::admit(std::string_view room, std::string_view participant, std::string_view name,
                                std::string_view address) const {
    if (const auto* outside = std::get_if<MediaServer>(&m_media))
        return {outside->url, outside->token(room, participant, name, now_ms() / 1000)};
    auto& own = *std::get<Forwarder*>(m_media);
    const std::string host = address.contains(':') ? "[" + std::string(address) + "]" : std::string(address);
    return {"ws://" + host + ":" + std::to_string(own.door()), own.admit(room, participant, name)};
}

void CallMedia::step_out(std::string_view room, std::string_view participant) const {
    if (auto* const* own = std::get_if<Forwarder*>(&m_media))
        (*own)->step_out(room, participant);
}

void CallMedia::remove(std::string_view room, std::string_view participant) const {
    if (auto* const* own = std::get_if<Forwarder*>(&m_media))
        (*own)->remove(room, participant);
}

void CallMedia::close(std::string_view room) const {
    if (auto* const* own = std::get_if<Forwarder*>(&m_media))
        (*own)->close(room);
}

} // namespace velmo::server
