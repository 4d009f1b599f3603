#pragma once
#include <boost/asio/ip/address.hpp>

#include <string>

namespace velmo {

/// An address in the form that the other side uses, even if an IPv4 address arrived at a socket for both
/// versions.
inline boost::asio::ip::address without_mapping(const boost::asio::ip::address& address) {
    if (address.is_v6() && address.to_v6().is_v4_mapped())
        return boost::asio::ip::make_address_v4(boost::asio::ip::v4_mapped, address.to_v6());
    return address;
}

/// The same as text, without the name of the network interface, which only has a meaning on this machine.
inline std::string plain_address(const boost::asio::ip::address& address) {
    auto text = without_mapping(address).to_string();
    return text.substr(0, text.find('%'));
}

} // namespace velmo
