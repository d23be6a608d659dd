// Addresses and sockets.
//
// $QUIRN_HOST (an address) makes this process take itself for that host alone: it knows no other own address, listens
// there and connects from there. So several nodes of a cluster can share a machine on 127.0.0.2, 127.0.0.3, ...
#pragma once
#include "platform/core/error.h"
#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/core/types.h"
#include "platform/threads/semaphore.h" // WAIT_FOREVER
#include <vector>

// IPv4 or IPv6; null when made. An IPv4-mapped IPv6 address is its IPv4 address.
class IpAddress
{
public:
    IpAddress() = default;
    explicit IpAddress(const char *text) { set(text); }
    explicit IpAddress(uint32_t ipv4);

    // An address or host name (IPv4 preferred); "." is this host. False, and null, when it resolves to nothing.
    // Names are looked up and may block: never under a lock, nor with text from a packet.
    bool set(const char *text);
    // The same without look-ups: a numeric address only.
    bool setNumeric(const char *text);
    void setBytes(const byte ipv6[16]);

    bool isNull() const { return !known; }
    // One of this host's own addresses, loopback included.
    bool isLocal() const;
    // The same, whatever $QUIRN_HOST says.
    bool isOnThisMachine() const;
    bool isLoopback() const;
    bool isIPv4() const;
    // First byte highest: 239.1.1.1 is 0xEF010101. 0 when there is no IPv4 form.
    uint32_t queryIPv4() const;
    const byte *queryBytes() const { return bytes; } // 16, IPv4 in mapped form
    // Counts on with each byte from 1 to 254 (IPv4 only). False, and unchanged, past the last.
    bool advance(unsigned steps);
    StringBuffer &getText(StringBuffer &out) const;
    bool operator==(const IpAddress &) const = default;

private:
    byte bytes[16]{};
    bool known = false;
};

// This host as others see it: in the preferred subnet, else the first that is not loopback, else 127.0.0.1.
const IpAddress &queryHostAddress();
// For start-up. False: unreadable.
bool setPreferredSubnet(const char *subnet, const char *mask);

class IpSubnet
{
public:
    // Numeric, both of one family. False: unreadable.
    bool set(const char *base, const char *mask);
    // Base and mask 0.0.0.0 hold every client, those with IPv6 too.
    bool contains(const IpAddress &address) const;
    // As given.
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

    // "host:port", "host", "[ipv6]:port" or a bare IPv6 address. False, and null, when unreadable or unresolved.
    bool set(const char *text, uint16_t defaultPort = 0);
    bool isNull() const { return address.isNull(); }
    // "192.0.2.1:9876", "[2001:db8::1]:9876"; without a port the address alone.
    StringBuffer &getEndpointText(StringBuffer &out) const;
    bool operator==(const SocketEndpoint &) const = default;

    IpAddress address;
    uint16_t port = 0;
};
using SocketEndpointArray = std::vector<SocketEndpoint>;

enum SocketError
{
    SocketNotOpened = -1, // also: shut down or closed by this side
    SocketBadAddress = -2,
    SocketConnectFailed = -3,
    SocketBrokenPipe = -4,
    SocketPortInUse = -5,
    SocketTimeout = -6,
    SocketNoResources = -7,
    SocketClosedByPeer = -10
};
// Its code is a SocketError, its text names the peer.
class ISocketException : public IException
{
};
ISocketException *makeSocketError(SocketError code, const char *text);

// One TCP connection. One thread may read while another writes; shutdown and close come from any.
class ISocket : public IInterface
{
public:
    // Returns once `least` bytes (1 or more) are there. After a time-out with `least` above 1 bytes may be lost.
    virtual size32_t read(size32_t least, size32_t most, void *data, unsigned ms = WAIT_FOREVER) = 0;
    // All of it.
    virtual void write(size32_t len, const void *data, unsigned ms = WAIT_FOREVER) = 0;
    // Waits for nobody, and returns how many bytes have gone. The others have to be given again, before anything else.
    virtual size32_t writeSome(size32_t len, const void *data) = 0;
    // Data, or the end; false: timed out.
    virtual bool waitReadable(unsigned ms) = 0;
    // Consumes nothing. False once the peer has closed.
    virtual bool isConnected() = 0;
    virtual void getPeer(SocketEndpoint &out) const = 0;
    virtual void getLocal(SocketEndpoint &out) const = 0;
    // Negative: off.
    virtual void setLinger(int seconds) = 0;
    // Probes after 60 s of silence; lost after 3 more of 10 s each.
    virtual void setKeepAlive(bool on) = 0;
    // Both ways; wakes every blocked call with SocketNotOpened.
    virtual void shutdown() noexcept = 0;
    virtual void close() noexcept = 0;
    // For logs and for TLS; -1 when closed.
    virtual int queryHandle() const = 0;
};
ISocket *connectSocket(const SocketEndpoint &to, unsigned ms);

class IListenSocket : public IInterface
{
public:
    // Null: cancelled, closed or timed out. SocketNoResources leaves the listener open: pause and go on.
    virtual ISocket *accept(unsigned ms = WAIT_FOREVER) = 0;
    // A waiting accept, or else the next one, returns null.
    virtual void cancelAccept() noexcept = 0;
    // Whoever is not connected by now finds nobody, and tries again or elsewhere. Accept goes on for the others.
    virtual void refuseNew() noexcept = 0;
    virtual bool hasCaller() noexcept = 0; // who is connected, and waits for accept
    // The port is free once no accept is inside. Resets connections that nobody has accepted.
    virtual void close() noexcept = 0;
    virtual uint16_t queryPort() const = 0;
    virtual int queryHandle() const = 0;
};
// On all addresses unless one is given. Port 0: any free one.
IListenSocket *createListenSocket(uint16_t port, unsigned backlog, const IpAddress *bind = nullptr);

// Any number of senders beside one reader. A sender's address can be forged: it proves nothing.
class IUdpSocket : public IInterface
{
public:
    // One datagram. Those shorter than `least` or longer than `most` are dropped, and the wait goes on.
    virtual size32_t read(size32_t least, size32_t most, void *data, unsigned ms, SocketEndpoint *from = nullptr) = 0;
    // Bytes sent; 0 when the system refuses this datagram for now. `own`: which of this machine's addresses it comes
    // from, when the socket is bound to none.
    virtual size32_t write(const SocketEndpoint &to, size32_t len, const void *data,
                           const IpAddress *own = nullptr) = 0;
    // Return the size in force as the system reports it, which is twice what it grants.
    virtual size32_t setReceiveBufferSize(size32_t size) = 0;
    virtual size32_t setSendBufferSize(size32_t size) = 0;
    virtual size32_t getMaxSendSize() const = 0;
    virtual bool joinGroup(const IpAddress &group) = 0;
    virtual void shutdown() noexcept = 0;
    virtual void close() noexcept = 0;
    virtual uint16_t queryPort() const = 0;
    virtual int queryHandle() const = 0;
};
// IPv4. Port 0: any free one.
IUdpSocket *createUdpSocket(uint16_t port, const IpAddress *bind = nullptr);
