// Converts between our addresses and those of the system, for the sockets of this library.
#pragma once
#include "platform/io/socket.h"
#include <netinet/in.h>
#include <sys/socket.h>

// Returns the address in $QUIRN_HOST, or a null address if it is not set.
const IpAddress &queryGivenHostAddress();

// Converts an address to the form of the socket's family. For an IPv6 socket, an IPv4 address becomes a mapped one.
// Returns the length, or 0 if such a socket cannot reach the address.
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
