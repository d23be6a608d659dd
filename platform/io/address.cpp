/*
 * Converts between text, system socket structures and IP addresses, and finds out which addresses
 * belong to this machine. IPv4 and IPv6 share one 16-byte form, so that the same copying and
 * comparing serves both. An address given in the environment takes precedence over the interfaces
 * that the system lists. Without one, the host address is chosen when it is first needed and
 * shared by all threads through an atomic pointer, which a preferred subnet can replace later.
 * Endpoints and subnets build on the same parsing.
 */
#include "platform/core/descriptor.h"
#include "platform/io/ownaddresses.h"
#include "platform/io/socketaddress.h"
#include "platform/observe/log.h"
#include "platform/observe/repeated.h"
#include <arpa/inet.h>
#include <atomic>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <ifaddrs.h>
#include <memory>
#include <net/if.h>
#include <netdb.h>
#include <netinet/in.h>
#include <optional>
#include <string>

namespace {

constexpr byte mappedPrefix[12] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF};

// Leaves `out` alone if it returns false. Interfaces can have no address or one of another family,
// and such entries are passed over this way.
bool readAddress(const sockaddr *from, IpAddress &out)
{
    if (from && from->sa_family == AF_INET)
        out = IpAddress(ntohl(reinterpret_cast<const sockaddr_in *>(from)->sin_addr.s_addr));
    else if (from && from->sa_family == AF_INET6)
        out.setBytes(reinterpret_cast<const sockaddr_in6 *>(from)->sin6_addr.s6_addr);
    else
        return false;
    return true;
}

// Visits the addresses of this machine in the system's order until `visit` returns true. Returns whether it did, or
// nothing if the system does not list them, as for a service that may not use netlink sockets.
std::optional<bool> anyOwnAddress(const std::function<bool(const IpAddress &)> &visit)
{
    ifaddrs *list = nullptr;
    if (getifaddrs(&list) != 0) {
        const char *reason = strerrordesc_np(errno);
        if (isDueAgain(reason))
            logOperatorWarning("The system does not list the addresses of this machine: %s", reason);
        // "Not listed" must stay distinct from "not found", because callers fall back differently:
        // isOnThisMachine() tries to bind, and canOthersUseIPv6() assumes yes.
        return {};
    }
    std::unique_ptr<ifaddrs, void (*)(ifaddrs *)> owner(list, freeifaddrs);
    IpAddress address;
    for (ifaddrs *entry = list; entry; entry = entry->ifa_next)
        if ((entry->ifa_flags & IFF_UP) && readAddress(entry->ifa_addr, address) && visit(address))
            return true;
    return false;
}

// Finds out in another way whether an address is one of this machine's: the system binds sockets to no others.
bool canBind(const IpAddress &address)
{
    const int family = address.isIPv4() ? AF_INET : AF_INET6;
    sockaddr_storage to;
    // With port 0 the system picks a free port, so a port in use cannot spoil the test.
    const socklen_t length = toSockaddr(SocketEndpoint(address, 0), family, to);
    const Descriptor probe(socket(family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    if (probe.query() >= 0 && bind(probe.query(), reinterpret_cast<const sockaddr *>(&to), length) == 0)
        return true;
    if (errno != EADDRNOTAVAIL && errno != EAFNOSUPPORT) // otherwise this machine's own files would count as missing
        throwSystemError(errno, "Could not find out", "the addresses of this machine");
    return false;
}

// Tries in turn the given address, the preferred subnet, IPv4, IPv6 and at last loopback. Each
// attempt walks the list anew, and the first match in the system's order wins.
IpAddress findHostAddress(const IpSubnet *preferred)
{
    if (!queryGivenHostAddress().isNull())
        return queryGivenHostAddress();
    IpAddress found;
    // Sets `found` to the first address that is not loopback and that `accept` allows. If the
    // system lists nothing, that counts as no match, so the search goes on to the loopback
    // address.
    auto take = [&](auto accept) {
        const auto visit = [&](const IpAddress &address) {
            if (address.isLoopback() || !accept(address))
                return false;
            found = address;
            return true;
        };
        return anyOwnAddress(visit).value_or(false);
    };
    if (preferred && take([&](const IpAddress &address) { return preferred->contains(address); }))
        return found;
    if (take([](const IpAddress &address) { return address.isIPv4(); }))
        return found;
    // Link-local IPv6 addresses are valid only on one network link, so other hosts cannot use them.
    if (take([](const IpAddress &address) { return address.queryBytes()[0] != 0xFE; }))
        return found;
    return IpAddress(INADDR_LOOPBACK);
}

std::atomic<const IpAddress *> hostAddress{nullptr}; // set by the first thread that needs it

} // namespace

// The environment is read once, and later changes have no effect. Unset or empty text gives a null
// address, which means that none was given. Host names are refused. After bad text the static
// stays uninitialized, so the next call tries again.
const IpAddress &queryGivenHostAddress()
{
    static const IpAddress given = [] {
        const char *text = getenv("QUIRN_HOST");
        IpAddress address;
        if (text && *text && !address.setNumeric(text))
            throwErrorf(MSGAUD_operator, SocketBadAddress, "QUIRN_HOST is not an address: %s", text);
        return address;
    }();
    return given;
}

// Takes host byte order: 0x7F000001 is 127.0.0.1.
IpAddress::IpAddress(uint32_t ipv4) : known(true)
{
    memcpy(bytes, mappedPrefix, sizeof(mappedPrefix));
    uint32_t network = htonl(ipv4);
    memcpy(bytes + sizeof(mappedPrefix), &network, sizeof(network));
}

void IpAddress::setBytes(const byte ipv6[16])
{
    memcpy(bytes, ipv6, sizeof(bytes));
    known = true;
}

// Asks no name service. The earlier value is lost even if the text is not an address.
bool IpAddress::setNumeric(const char *text)
{
    *this = IpAddress();
    in_addr ipv4;
    in6_addr ipv6;
    if (text && inet_pton(AF_INET, text, &ipv4) == 1)
        *this = IpAddress(ntohl(ipv4.s_addr));
    else if (text && inet_pton(AF_INET6, text, &ipv6) == 1)
        setBytes(ipv6.s6_addr);
    return known;
}

bool IpAddress::set(const char *text)
{
    if (setNumeric(text) || !text || !*text)
        return known;
    if (strcmp(text, ".") == 0) {
        *this = queryHostAddress();
        return true;
    }
    addrinfo hints{};
    hints.ai_socktype = SOCK_STREAM; // otherwise every address would be returned once for each type of socket
    // IPv4 comes first, so a name with addresses of both kinds gets an IPv4 one. If one family
    // fails, the other is still tried.
    for (int family : {AF_INET, AF_INET6}) {
        hints.ai_family = family;
        addrinfo *results = nullptr;
        if (getaddrinfo(text, nullptr, &hints, &results) != 0)
            continue;
        std::unique_ptr<addrinfo, void (*)(addrinfo *)> owner(results, freeaddrinfo);
        if (results && readAddress(results->ai_addr, *this))
            return true;
    }
    return false;
}

bool IpAddress::isIPv4() const { return known && memcmp(bytes, mappedPrefix, sizeof(mappedPrefix)) == 0; }

bool IpAddress::isLoopback() const
{
    return isIPv4() ? bytes[12] == 127 : known && IN6_IS_ADDR_LOOPBACK(reinterpret_cast<const in6_addr *>(bytes));
}

bool IpAddress::isLocal() const
{
    const IpAddress &given = queryGivenHostAddress();
    return given.isNull() ? isOnThisMachine() : *this == given;
}

bool IpAddress::isOnThisMachine() const
{
    // Covers two cases: a null address gives false, and a loopback address true.
    if (!known || isLoopback())
        return known;
    const std::optional<bool> isListed = anyOwnAddress([&](const IpAddress &own) { return own == *this; });
    return isListed ? *isListed : canBind(*this);
}

uint32_t IpAddress::queryIPv4() const
{
    uint32_t network = 0;
    if (isIPv4())
        memcpy(&network, bytes + sizeof(mappedPrefix), sizeof(network));
    return ntohl(network);
}

bool IpAddress::advance(unsigned steps)
{
    if (!isIPv4())
        return steps == 0;
    byte next[4];
    memcpy(next, bytes + 12, 4);
    uint64_t carry = steps;
    for (int digit = 3; digit >= 0 && carry; digit--) {
        carry += next[digit] ? next[digit] - 1 : 0;
        next[digit] = byte(carry % 254 + 1);
        carry /= 254;
    }
    if (carry)
        return false;
    memcpy(bytes + 12, next, 4);
    return true;
}

StringBuffer &IpAddress::getText(StringBuffer &out) const
{
    if (!known)
        return out;
    if (isIPv4()) { // this case is fast, because each request writes some addresses
        char text[16], *end = text;
        for (int i = 12; i < 16; i++) {
            end = std::to_chars(end, std::end(text), bytes[i]).ptr;
            *end++ = '.';
        }
        return out.append(size_t(end - text - 1), text);
    }
    char text[INET6_ADDRSTRLEN];
    return out.append(inet_ntop(AF_INET6, bytes, text, sizeof(text)));
}

const IpAddress &queryHostAddress()
{
    const IpAddress *present = hostAddress.load(std::memory_order_acquire);
    if (!present) {
        auto *found = new IpAddress(findHostAddress(nullptr));
        // Several threads may search at once. The first to store its result wins. For the others
        // the failed exchange loads the winner into `present`, and they delete their own.
        if (hostAddress.compare_exchange_strong(present, found))
            return *found;
        delete found;
    }
    return *present;
}

bool canOthersUseIPv6()
{
    const IpAddress &given = queryGivenHostAddress();
    if (!given.isNull())
        return !given.isIPv4() && !given.isLoopback();
    return anyOwnAddress([](const IpAddress &own) { return !own.isIPv4() && !own.isLoopback(); }).value_or(true);
}

// Chooses the host address again at once. A subnet without a matching interface is no error: the
// usual order then applies. False means that the texts are not valid, and nothing changes.
bool setPreferredSubnet(const char *subnet, const char *mask)
{
    IpSubnet preferred;
    if (!preferred.set(subnet, mask))
        return false;
    // Other threads may still have references to earlier addresses.
    static std::vector<std::unique_ptr<const IpAddress>> earlier;
    earlier.emplace_back(hostAddress.exchange(new IpAddress(findHostAddress(&preferred))));
    return true;
}

bool IpSubnet::set(const char *newBaseText, const char *newMaskText)
{
    IpAddress newBase, newMask;
    if (!newBase.setNumeric(newBaseText) || !newMask.setNumeric(newMaskText) || newBase.isIPv4() != newMask.isIPv4())
        return false;
    base = newBase;
    mask = newMask;
    baseText.set(newBaseText);
    maskText.set(newMaskText);
    return true;
}

bool IpSubnet::contains(const IpAddress &address) const
{
    if (address.isNull() || base.isNull())
        return false;
    if (base.isIPv4()) {
        uint32_t bits = mask.queryIPv4();
        if (!address.isIPv4())
            return bits == 0 && base.queryIPv4() == 0;
        return (address.queryIPv4() & bits) == (base.queryIPv4() & bits);
    }
    if (address.isIPv4())
        return false;
    for (unsigned i = 0; i < 16; i++)
        if ((address.queryBytes()[i] ^ base.queryBytes()[i]) & mask.queryBytes()[i])
            return false;
    return true;
}

// Accepts `host`, `host:80`, `::1`, `[::1]` and `[::1]:80`. Without a port in the text,
// `defaultPort` applies.
bool SocketEndpoint::set(const char *text, uint16_t defaultPort)
{
    *this = SocketEndpoint();
    if (!text)
        return false;
    const char *hostEnd = text + strlen(text), *portText = nullptr;
    if (*text == '[') {
        const char *bracket = strchr(text, ']');
        if (!bracket || (bracket[1] && bracket[1] != ':'))
            return false;
        text++;
        hostEnd = bracket;
        portText = bracket[1] ? bracket + 2 : nullptr;
        // A text with several colons is an IPv6 address.
    } else if (const char *colon = strchr(text, ':'); colon && !strchr(colon + 1, ':')) {
        hostEnd = colon;
        portText = colon + 1;
    }
    unsigned long number = defaultPort;
    if (portText) {
        char *end;
        // strtoul would also accept spaces or a sign, so the first character must be a digit.
        // Otherwise 0x10000 fails the range test, which must come first because `end` is then not
        // set.
        number = isdigit(byte(*portText)) ? strtoul(portText, &end, 10) : 0x10000;
        if (number > 0xFFFF || *end)
            return false;
    }
    if (!address.set(std::string(text, hostEnd).c_str()))
        return false;
    port = uint16_t(number);
    return true;
}

StringBuffer &SocketEndpoint::getEndpointText(StringBuffer &out) const
{
    // Without brackets the port would look like a part of the IPv6 address. Port 0 is not written,
    // so brackets are not needed then.
    bool brackets = port && !address.isNull() && !address.isIPv4();
    if (brackets)
        out.append('[');
    address.getText(out);
    if (brackets)
        out.append(']');
    return port ? out.append(':').append(unsigned(port)) : out;
}
