// Addresses and sockets.
//
// If $QUIRN_HOST is set to an address, this process acts as if it were the only process on a host with that address. It
// knows no other address of its own, listens only there, and connects from there. So several nodes of a cluster can
// share a machine as 127.0.0.2, 127.0.0.3 and so on.
#pragma once
#include "platform/core/error.h"
#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/core/types.h"
#include "platform/threads/semaphore.h" // WAIT_FOREVER
#include <vector>

// An IPv4 or IPv6 address. A new object is null. An IPv4-mapped IPv6 address is treated as the IPv4 address.
class IpAddress
{
public:
    IpAddress() = default;
    explicit IpAddress(const char *text) { set(text); }
    explicit IpAddress(uint32_t ipv4);

    // Accepts an address or a host name, for which IPv4 is preferred. "." means this host. If the name cannot be
    // resolved, the address becomes null and the function returns false. Looking up a name can block, so never call
    // this while holding a lock, or with text from a packet.
    bool set(const char *text);
    // Does the same without look-ups, and accepts only a numeric address.
    bool setNumeric(const char *text);
    void setBytes(const byte ipv6[16]);

    bool isNull() const { return !known; }
    // Returns whether this is one of this host's own addresses, including loopback addresses.
    bool isLocal() const;
    // Does the same, but ignores $QUIRN_HOST.
    bool isOnThisMachine() const;
    bool isLoopback() const;
    bool isIPv4() const;
    // Returns the first byte as the highest one: 239.1.1.1 is 0xEF010101. Returns 0 if the address has no IPv4 form.
    uint32_t queryIPv4() const;
    const byte *queryBytes() const { return bytes; } // 16 bytes; IPv4 addresses are in mapped form
    // Moves to a following address, where each byte counts from 1 to 254. Works only for IPv4. Returns false beyond the
    // last address, and then does not change the address.
    bool advance(unsigned steps);
    StringBuffer &getText(StringBuffer &out) const;
    bool operator==(const IpAddress &) const = default;

private:
    byte bytes[16]{};
    bool known = false;
};

// Returns the address at which other hosts see this one: an address in the preferred subnet, or the first address that
// is not a loopback address, or 127.0.0.1.
const IpAddress &queryHostAddress();
// Call this at start-up. Returns false if the texts are not valid.
bool setPreferredSubnet(const char *subnet, const char *mask);

class IpSubnet
{
public:
    // Accepts numeric addresses, both of the same family. Returns false if they are not valid.
    bool set(const char *base, const char *mask);
    // The base and mask 0.0.0.0 contain every client, including clients with IPv6.
    bool contains(const IpAddress &address) const;
    // These return the texts as they were given.
    StringBuffer &getBaseText(StringBuffer &out) const { return out.append(baseText.get()); }
    StringBuffer &getMaskText(StringBuffer &out) const { return out.append(maskText.get()); }

private:
    IpAddress base, mask;
    StringAttr baseText, maskText;
};

class SocketEndpoint
{
public:
    SocketEndpoint() = default;
    SocketEndpoint(const IpAddress &_address, uint16_t _port) : address(_address), port(_port) {}

    // Accepts "host:port", "host", "[ipv6]:port" or an IPv6 address without a port. If the text is not valid or the
    // host cannot be resolved, the endpoint becomes null and the function returns false.
    bool set(const char *text, uint16_t defaultPort = 0);
    bool isNull() const { return address.isNull(); }
    // Appends "192.0.2.1:9876" or "[2001:db8::1]:9876". Without a port it appends only the address.
    StringBuffer &getEndpointText(StringBuffer &out) const;
    bool operator==(const SocketEndpoint &) const = default;

    IpAddress address;
    uint16_t port = 0;
};
using SocketEndpointArray = std::vector<SocketEndpoint>;

enum SocketError
{
    SocketNotOpened = -1, // also: this side has shut down or closed the connection
    SocketBadAddress = -2,
    SocketConnectFailed = -3,
    SocketBrokenPipe = -4,
    SocketPortInUse = -5,
    SocketTimeout = -6,
    SocketNoResources = -7,
    SocketClosedByPeer = -10
};
// Its code is a SocketError, and its text names the peer.
class ISocketException : public IException
{
};
ISocketException *makeSocketError(SocketError code, const char *text);

// A TCP connection. One thread may read while another one writes. Any thread may call shutdown and close.
class ISocket : public IInterface
{
public:
    // Returns after at least `least` bytes have arrived, which must be 1 or more. If `least` is above 1, bytes may be
    // lost after a time-out.
    virtual size32_t read(size32_t least, size32_t most, void *data, unsigned ms = WAIT_FOREVER) = 0;
    // Writes all bytes.
    virtual void write(size32_t len, const void *data, unsigned ms = WAIT_FOREVER) = 0;
    // Never waits, and returns how many bytes were written. The remaining bytes have to be written before any others.
    virtual size32_t writeSome(size32_t len, const void *data) = 0;
    // Waits for data or for the end of the connection. Returns false if it timed out.
    virtual bool waitReadable(unsigned ms) = 0;
    virtual void getPeer(SocketEndpoint &out) const = 0;
    virtual void getLocal(SocketEndpoint &out) const = 0;
    // Sends probes after 60 s of silence. After 3 more probes at intervals of 10 s, the connection is lost. Accepted
    // sockets do this anyway.
    virtual void keepAlive() = 0;
    // Shuts down both directions. Every blocked call ends with SocketNotOpened.
    virtual void shutdown() noexcept = 0;
    virtual void close() noexcept = 0;
    // For logs and for TLS. Returns -1 if the socket is closed.
    virtual int queryHandle() const = 0;
};
ISocket *connectSocket(const SocketEndpoint &to, unsigned ms);

class IListenSocket : public IInterface
{
public:
    // Returns null if it was cancelled or timed out, or if the socket was closed. After SocketNoResources the socket is
    // still open: wait a moment and call it again.
    virtual ISocket *accept(unsigned ms = WAIT_FOREVER) = 0;
    // Ends a waiting accept, which then returns null. If none is waiting, the next one returns null.
    virtual void cancelAccept() noexcept = 0;
    // Refuses new connections, so that clients try again or go elsewhere. Connections that exist already can still be
    // accepted. Returns false if the system leaves this to administrators, as new ones do.
    virtual bool refuseNew() noexcept = 0;
    virtual bool hasCaller() noexcept = 0; // returns whether a connection is waiting to be accepted
    // Resets the connections that were not accepted. The port becomes free when no accept is running.
    virtual void close() noexcept = 0;
    virtual uint16_t queryPort() const = 0;
    virtual int queryHandle() const = 0;
};
// Listens on all addresses, unless one is given. Port 0 selects any free port.
IListenSocket *createListenSocket(uint16_t port, unsigned backlog, const IpAddress *bind = nullptr);

// A datagram socket for one reader and any number of senders. The address of a sender can be forged, so it proves
// nothing.
class IUdpSocket : public IInterface
{
public:
    // Reads one datagram. Datagrams shorter than `least` or longer than `most` are dropped, and the wait continues.
    virtual size32_t read(size32_t least, size32_t most, void *data, unsigned ms, SocketEndpoint *from = nullptr) = 0;
    // Returns how much memory the datagrams take that have arrived and were not read yet.
    virtual size32_t queryWaiting() const = 0;
    // Returns how many bytes were sent, or 0 if the system does not accept this datagram at present. If the socket is
    // not bound to an address, `own` tells from which address of this machine to send.
    virtual size32_t write(const SocketEndpoint &to, size32_t len, const void *data,
                           const IpAddress *own = nullptr) = 0;
    // These return the size that the system reports, which is twice the size that it grants.
    virtual size32_t setReceiveBufferSize(size32_t size) = 0;
    virtual size32_t setSendBufferSize(size32_t size) = 0;
    virtual bool joinGroup(const IpAddress &group) = 0;
    virtual void shutdown() noexcept = 0;
    virtual void close() noexcept = 0;
    virtual uint16_t queryPort() const = 0;
    virtual int queryHandle() const = 0;
};
// Creates an IPv4 socket. Port 0 selects any free port.
IUdpSocket *createUdpSocket(uint16_t port, const IpAddress *bind = nullptr);
