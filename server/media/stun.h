#pragma once
#include "core/bytes.h"

#include <boost/asio/ip/udp.hpp>

#include <optional>
#include <string_view>

namespace velmo::forwarding {

/// A participant's check whether packets get through on this path (RFC 8445). Its name and signature prove
/// that it knows the description we sent. Points into the packet, which must stay valid.
class BindingRequest {
public:
    static std::optional<BindingRequest> read(ByteView packet);

    /// The name by which it addresses us.
    std::string_view asked_name() const { return m_asked_name; }
    bool is_signed_with(std::string_view password) const;
    /// The answer, which says where the request came from.
    Bytes answer(const boost::asio::ip::udp::endpoint& from, std::string_view password) const;

private:
    BindingRequest(ByteView packet, std::string_view asked_name, std::size_t signature_at)
        : m_packet(packet), m_asked_name(asked_name), m_signature_at(signature_at) {}

    ByteView m_packet;
    std::string_view m_asked_name;
    std::size_t m_signature_at;
};

} // namespace velmo::forwarding
