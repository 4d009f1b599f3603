#pragma once
#include <ifaddrs.h>
#include <memory>
#include <net/if.h>
#include <netinet/in.h>

namespace velmo {

/// Whether this PC has an address that others could reach. Some foreign programs don't find even each other
/// by loopback alone.
inline bool has_network() {
    ifaddrs* first = nullptr;
    if (::getifaddrs(&first) != 0)
        return false;
    const std::unique_ptr<ifaddrs, void (*)(ifaddrs*)> addresses(first, ::freeifaddrs);
    for (const auto* each = first; each; each = each->ifa_next) {
        if (!each->ifa_addr || (each->ifa_flags & IFF_LOOPBACK) || !(each->ifa_flags & IFF_UP))
            continue;
        if (each->ifa_addr->sa_family == AF_INET)
            return true;
        if (each->ifa_addr->sa_family == AF_INET6 &&
            !IN6_IS_ADDR_LINKLOCAL(&reinterpret_cast<const sockaddr_in6*>(each->ifa_addr)->sin6_addr))
            return true;
    }
    return false;
}

} // namespace velmo
