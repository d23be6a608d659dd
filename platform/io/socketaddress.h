// Between our addresses and the system's, for the sockets of this library.
#pragma once
#include "platform/io/socket.h"
#include <netinet/in.h>
#include <sys/socket.h>

// $QUIRN_HOST; null when it is not set.
const IpAddress &queryGivenHostAddress();

// In the form of the socket's family; an IPv4 address becomes a mapped one for an IPv6 socket. The length, or 0 when
// the address cannot be reached by such a socket.
inline socklen_t toSockaddr(const SocketEndpoint &endpoint, int family, sockaddr_storage &out)
{
    out = {};
    if (family == AF_INET) {
        auto &to = reinterpret_cast<sockaddr_in &>(out);
        to.sin_family = AF_INET;
        to.sin_port = htons(endpoint.port);
        to.sin_addr.s_addr = htonl(endpoint.address.queryIPv4());
        return endpoint.address.isIPv4() || endpoint.address.isNull() ? sizeof(to) : 0;
    }
    auto &to = reinterpret_cast<sockaddr_in6 &>(out);
    to.sin6_family = AF_INET6;
    to.sin6_port = htons(endpoint.port);
    memcpy(to.sin6_addr.s6_addr, endpoint.address.queryBytes(), 16);
    return sizeof(to);
}

inline void fromSockaddr(const sockaddr_storage &from, SocketEndpoint &out)
{
    if (from.ss_family == AF_INET) {
        auto &in = reinterpret_cast<const sockaddr_in &>(from);
        out = SocketEndpoint(IpAddress(ntohl(in.sin_addr.s_addr)), ntohs(in.sin_port));
    } else if (from.ss_family == AF_INET6) {
        auto &in = reinterpret_cast<const sockaddr_in6 &>(from);
        out.address.setBytes(in.sin6_addr.s6_addr);
        out.port = ntohs(in.sin6_port);
    } else {
        out = SocketEndpoint();
    }
}
