/*
 * Opens TCP sockets and IPv4 datagram sockets on Linux, whose waits can be limited by a time-out
 * or ended by another thread. The factory functions at the end set the options and bind before
 * they pass the descriptor to one of three socket classes. Reads and writes make the system call
 * first, wait in poll only if it could not finish, and then try again until the deadline. Failures
 * are thrown as ISocketException pointers with a SocketError code. To stop a connection, a flag is
 * set before blocked threads are woken, because they look at it when they wake; a listener is
 * woken through an eventfd instead.
 */
#include "platform/io/socket.h"
#include "platform/core/descriptor.h"
#include "platform/io/socketaddress.h"
#include "platform/threads/deadline.h"
#include <algorithm>
#include <climits>
#include <fcntl.h>
#include <linux/filter.h>
#include <linux/sock_diag.h>
#include <netinet/tcp.h>
#include <optional>
#include <poll.h>
#include <sys/eventfd.h>

namespace {

class SocketException final : public CInterfaceOf<ISocketException>
{
public:
    SocketException(SocketError code, const char *text) : code(code), text(text) {}
    int errorCode() const override { return code; }
    StringBuffer &errorMessage(StringBuffer &out) const override { return out.append(text.get()); }
    MessageAudience errorAudience() const override { return MSGAUD_none; }

private:
    SocketError code;
    StringAttr text;
};

// Throws a pointer, so handlers must catch ISocketException *. The text is put together as what,
// peer and reason, for example "Could not read from: ", the address, and " (Connection reset by
// peer)". A null peer without a port and a reason of 0 are left out.
[[noreturn]] void throwSocketError(SocketError code, const char *what, const SocketEndpoint &peer, int reason = 0)
{
    StringBuffer text(what);
    if (!peer.isNull() || peer.port)
        peer.getEndpointText(text.append(": "));
    if (reason)
        text.append(" (").append(strerrordesc_np(reason)).append(')');
    throw makeSocketError(code, text.text());
}

// Separates failures that may pass when resources are freed, and a port in use, from the rest.
// Callers that need a finer code, such as bindSocket for EADDRNOTAVAIL, must test errno before
// they call this.
SocketError socketErrorOf(int reason)
{
    switch (reason) {
    case EMFILE:
    case ENFILE:
    case ENOBUFS:
    case ENOMEM:
        return SocketNoResources;
    case EADDRINUSE:
        return SocketPortInUse;
    default:
        return SocketNotOpened;
    }
}

// Returns false if it timed out.
bool waitFor(int fd, short events, const Deadline &deadline)
{
    for (;;) {
        pollfd entry{fd, events, 0};
        int ready = poll(&entry, 1, int(deadline.left())); // a negative number means to wait for ever
        if (ready > 0)
            return true;
        if (ready == 0)
            return false;
    }
}

void setOption(int fd, int level, int option, int value) { setsockopt(fd, level, option, &value, sizeof(value)); }

// A silent connection is probed after 60 seconds and then every 10 seconds. After 3 probes without
// an answer the system gives it up, so a vanished peer is noticed after about 60 + 3 * 10 = 90
// seconds.
void sendProbes(int fd)
{
    setOption(fd, SOL_SOCKET, SO_KEEPALIVE, 1);
    setOption(fd, IPPROTO_TCP, TCP_KEEPIDLE, 60);
    setOption(fd, IPPROTO_TCP, TCP_KEEPINTVL, 10);
    setOption(fd, IPPROTO_TCP, TCP_KEEPCNT, 3);
}

// If the system cannot tell the address, the result is a default endpoint and not an exception.
// Called after bind, it also gives the port that the system chose for port 0.
SocketEndpoint localEndpoint(int fd)
{
    sockaddr_storage address{};
    socklen_t length = sizeof(address);
    SocketEndpoint endpoint;
    if (getsockname(fd, reinterpret_cast<sockaddr *>(&address), &length) == 0)
        fromSockaddr(address, endpoint);
    return endpoint;
}

// SOCK_CLOEXEC keeps the descriptor out of programs that this process starts; otherwise such a
// program could hold a port or connection open after it was closed here.
int openSocket(int family, int type)
{
    int fd = ::socket(family, type | SOCK_CLOEXEC, 0);
    if (fd < 0)
        throwSocketError(socketErrorOf(errno), "Could not open a socket", SocketEndpoint(), errno);
    return fd;
}

void bindSocket(int fd, int family, const SocketEndpoint &to)
{
    sockaddr_storage address;
    socklen_t length = toSockaddr(to, family, address);
    // A length of 0 means that the address cannot be expressed in this family.
    if (!length)
        throwSocketError(SocketBadAddress, "Not an address for this socket", to);
    if (::bind(fd, reinterpret_cast<sockaddr *>(&address), length) != 0)
        throwSocketError(errno == EADDRNOTAVAIL ? SocketBadAddress : socketErrorOf(errno), "Could not bind to", to,
                         errno);
}

// The descriptor is in blocking mode. So a read without a time-out is a single system call, and so is a read with the
// same time-out as the read before. Other calls with a time-out use non-blocking calls and poll.
class TcpSocket final : public CInterfaceOf<ISocket>
{
public:
    TcpSocket(int fd, const SocketEndpoint &peer) : descriptor(fd), peer(peer) {}

    // Returns as soon as `least` bytes are there, but takes up to `most` if they have arrived.
    // With least 4 and most 100, a recv of 3 bytes is followed by one for up to 97; if that gives
    // 60, the result is 63. If the read fails half-way, the exception does not tell how many bytes
    // were already stored in `data`.
    size32_t read(size32_t least, size32_t most, void *data, unsigned ms) override
    {
        REQUIRE(least >= 1 && least <= most);
        Descriptor::Use fd(descriptor);
        std::optional<Deadline> deadline; // created by the first wait, because most reads do not need it
        size32_t done = 0;
        // The time-out of the descriptor limits each recv and not their sum, so with a limit it
        // only suits a read that one recv can complete. With least 4 and 5000 ms, single bytes
        // arriving every 4 seconds would otherwise stretch the read to 16 seconds.
        int flags = least == 1 || ms == WAIT_FOREVER ? chooseReadFlags(fd, ms) : MSG_DONTWAIT;
        while (done < least) {
            ssize_t got = recv(checkOpen(fd), static_cast<byte *>(data) + done, most - done, flags);
            if (got > 0)
                done += size32_t(got);
            else if (got == 0)
                throwSocketError(stopped ? SocketNotOpened : SocketClosedByPeer,
                                 stopped ? "Connection was shut down" : "Connection was closed by", peer);
            else {
                if (!deadline) // if the system has waited until the time-out, nothing is left
                    deadline.emplace(errno == EAGAIN && !flags ? 0 : ms);
                waitAfterFailure(fd, POLLIN, *deadline, SocketClosedByPeer, "read from");
                flags = ms == WAIT_FOREVER ? 0 : MSG_DONTWAIT; // a part of the time has passed
            }
        }
        return done;
    }
    // Returns only when the system has taken all bytes, which does not mean that the peer has
    // received them. After an exception, a part may have been sent, so the same data cannot simply
    // be written again.
    void write(size32_t len, const void *data, unsigned ms) override
    {
        Descriptor::Use fd(descriptor);
        std::optional<Deadline> deadline; // created by the first wait, because most writes do not need it
        for (size32_t done = 0; done < len;) {
            // Without MSG_NOSIGNAL, writing to a connection that the peer has closed would raise
            // SIGPIPE, which ends the process by default.
            ssize_t put = send(checkOpen(fd), static_cast<const byte *>(data) + done, len - done,
                               MSG_NOSIGNAL | (ms == WAIT_FOREVER ? 0 : MSG_DONTWAIT));
            if (put >= 0) {
                done += size32_t(put);
                continue;
            }
            if (!deadline)
                deadline.emplace(ms);
            waitAfterFailure(fd, POLLOUT, *deadline, SocketBrokenPipe, "write to");
        }
    }
    // Never waits: it fills the send buffer and returns the number of bytes taken, which is 0 if
    // the buffer was full. EAGAIN ends the loop, so waitAfterFailure is only reached for a signal,
    // after which the loop tries again, or for a real failure, which it throws.
    size32_t writeSome(size32_t len, const void *data) override
    {
        Descriptor::Use fd(descriptor);
        size32_t done = 0;
        while (done < len) {
            const ssize_t put =
                send(checkOpen(fd), static_cast<const byte *>(data) + done, len - done, MSG_NOSIGNAL | MSG_DONTWAIT);
            if (put >= 0)
                done += size32_t(put);
            else if (errno == EAGAIN)
                break;
            else
                waitAfterFailure(fd, POLLOUT, Deadline(0), SocketBrokenPipe, "write to");
        }
        return done;
    }
    // True means that a read will not block, which is also so when the peer has closed the
    // connection.
    bool waitReadable(unsigned ms) override
    {
        Descriptor::Use fd(descriptor);
        bool ready = waitFor(checkOpen(fd), POLLIN, Deadline(ms));
        // A shutdown by another thread makes the socket readable too. Without this second check it
        // would be reported as data.
        checkOpen(fd);
        return ready;
    }
    void getPeer(SocketEndpoint &out) const override { out = peer; }
    void getLocal(SocketEndpoint &out) const override
    {
        Descriptor::Use fd(descriptor);
        out = localEndpoint(fd);
    }
    void keepAlive() override { sendProbes(Descriptor::Use(descriptor)); }
    void shutdown() noexcept override
    {
        // Must come before the system call: a reader that wakes with 0 bytes uses the flag to tell
        // a local shutdown from a peer that closed the connection.
        stopped = true;
        Descriptor::Use fd(descriptor);
        if (fd >= 0)
            ::shutdown(fd, SHUT_RDWR);
    }
    void close() noexcept override
    {
        // Closing a descriptor does not wake a thread that is blocked in recv or send, so the
        // connection is shut down first.
        shutdown();
        descriptor.close();
    }
    int queryHandle() const override { return descriptor.query(); }

private:
    int checkOpen(int fd) const
    {
        if (fd < 0 || stopped)
            throwSocketError(SocketNotOpened, "Connection was shut down", peer);
        return fd;
    }
    // Returns 0 if recv may block, because the descriptor's own time-out equals `ms`, else
    // MSG_DONTWAIT. From a new socket, the first read with 5000 ms gets MSG_DONTWAIT; the second
    // repeats the value, so the time-out is set and 0 is returned; the third needs no setsockopt.
    // Thus changing time-outs do not cost an extra system call each.
    int chooseReadFlags(int fd, unsigned ms)
    {
        // 0 ms must never count as repeated: a zero timeval means no limit, so a read that should
        // not wait would wait for ever.
        bool repeats = ms && ms == std::exchange(lastReadMs, ms);
        if (ms != ownReadMs && (repeats || ms == WAIT_FOREVER)) {
            // Stays zero for WAIT_FOREVER, which removes an earlier limit. 2500 ms becomes 2
            // seconds and 500000 microseconds.
            timeval limit{};
            if (ms != WAIT_FOREVER)
                limit = {time_t(ms / 1000), suseconds_t(ms % 1000 * 1000)};
            if (setsockopt(fd, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof(limit)) == 0)
                ownReadMs = ms;
        }
        return ms == ownReadMs ? 0 : MSG_DONTWAIT;
    }
    // Call it directly after the failed system call, because it takes the reason from errno. It
    // returns if the call should be tried again: after a signal, or when the socket has become
    // ready. In other cases it throws: `lost` for a real failure, SocketTimeout when no time is
    // left.
    void waitAfterFailure(int fd, short events, const Deadline &deadline, SocketError lost, const char *operation)
    {
        // Saved first, because later calls may change errno.
        int reason = errno;
        checkOpen(fd);
        if (reason == EINTR)
            return;
        StringBuffer text;
        if (reason != EAGAIN)
            throwSocketError(lost, text.append("Could not ").append(operation).text(), peer, reason);
        if (!deadline.left() || !waitFor(fd, events, deadline))
            throwSocketError(SocketTimeout, text.append("Timed out: ").append(operation).text(), peer);
    }

    Descriptor descriptor;
    const SocketEndpoint peer;
    // Set by shutdown from any thread and never cleared, so a stopped connection cannot be used
    // again.
    std::atomic<bool> stopped{false};
    // Only the reading thread uses these.
    unsigned lastReadMs = WAIT_FOREVER; // the time-out of the previous read
    unsigned ownReadMs = WAIT_FOREVER;  // the time-out that is set for the descriptor itself
};

// Accepts connections while waiting on two descriptors, the listening socket and an eventfd. The
// eventfd works as a semaphore: two calls of cancelAccept end two accepts, and one made while no
// accept is running ends the next. After close, the counter is no longer taken down, so it wakes
// all accepts.
class ListenSocket final : public CInterfaceOf<IListenSocket>
{
public:
    ListenSocket(int fd, int wake) : descriptor(fd), wake(wake), port(localEndpoint(fd).port) {}

    ISocket *accept(unsigned ms) override
    {
        Descriptor::Use fd(descriptor);
        Deadline deadline(ms);
        while (fd >= 0 && !descriptor.isClosed()) {
            pollfd entries[2]{{fd, POLLIN, 0}, {wake.query(), POLLIN, 0}};
            int ready = poll(entries, 2, int(deadline.left()));
            if (ready == 0)
                return nullptr;
            // Cancellation is looked at before new clients, so a waiting client stays in the queue
            // for a later accept. If another thread has taken the count, the non-blocking read
            // fails and this accept goes on. After closing, isClosed is true and the read is
            // skipped, which leaves the count for the other threads.
            uint64_t cancels;
            if (ready > 0 && entries[1].revents &&
                (descriptor.isClosed() || ::read(wake.query(), &cancels, sizeof(cancels)) > 0))
                return nullptr;
            if (ready > 0 && entries[0].revents)
                if (ISocket *accepted = acceptOne(fd))
                    return accepted;
        }
        return nullptr;
    }
    void cancelAccept() noexcept override
    {
        uint64_t one = 1;
        if (::write(wake.query(), &one, sizeof(one)) < 0) {
            // The counter is full, so many cancellations are waiting already.
        }
    }
    // Until the socket is closed, the system accepts connections, and then resets them. So this drops the first packets
    // of new connections. Clients send them again after a second, when the port is closed.
    bool refuseNew() noexcept override
    {
        constexpr unsigned flagsOfTcp = 13, syn = 2, all = UINT32_MAX;
        // The program sees the packet from its TCP header on. A first packet has flags 2, so the
        // test succeeds and the next step returns 0, which drops it. An ACK has flags 16, so one
        // step is skipped and the packet is kept whole. Handshakes that wait only for their last
        // ACK can therefore still finish.
        sock_filter steps[] = {
            BPF_STMT(BPF_LD | BPF_B | BPF_ABS, flagsOfTcp),
            BPF_JUMP(BPF_JMP | BPF_JSET | BPF_K, syn, 0, 1),
            BPF_STMT(BPF_RET | BPF_K, 0),
            BPF_STMT(BPF_RET | BPF_K, all),
        };
        const sock_fprog program{unsigned(std::size(steps)), steps};
        Descriptor::Use fd(descriptor);
        return setsockopt(fd, SOL_SOCKET, SO_ATTACH_FILTER, &program, sizeof(program)) == 0;
    }
    bool hasCaller() noexcept override
    {
        Descriptor::Use fd(descriptor);
        return waitFor(fd, POLLIN, Deadline(0));
    }
    void close() noexcept override
    {
        // Must come before the wake-up: an accept that woke earlier would not see the socket as
        // closed, and would use up the count that the others need.
        descriptor.close();
        cancelAccept(); // stays readable, so that every running accept sees it
    }
    uint16_t queryPort() const override { return port; }
    int queryHandle() const override { return descriptor.query(); }

private:
    // Returns null if the waiting client has disconnected, or if another thread has accepted it.
    ISocket *acceptOne(int fd)
    {
        sockaddr_storage address{};
        socklen_t length = sizeof(address);
        // On Linux the new descriptor does not inherit O_NONBLOCK from the listening socket, so it
        // is in blocking mode, as TcpSocket expects.
        int accepted = accept4(fd, reinterpret_cast<sockaddr *>(&address), &length, SOCK_CLOEXEC);
        if (accepted < 0) {
            SocketError code = socketErrorOf(errno);
            // The client stays in the queue in this case, so poll would report it again at once.
            // Returning null would make accept spin until a descriptor or memory is free.
            if (code == SocketNoResources)
                throwSocketError(code, "Could not accept a connection on", localEndpoint(fd), errno);
            return nullptr;
        }
        Descriptor opened(accepted);
        SocketEndpoint peer;
        fromSockaddr(address, peer);
        return new TcpSocket(opened.detach(), peer);
    }

    Descriptor descriptor;
    Descriptor wake; // counts cancellations, and each accept takes one
    const uint16_t port;
};

class UdpSocket final : public CInterfaceOf<IUdpSocket>
{
public:
    /// The system keeps some 200 KB for a machine that is off, for three seconds. These must not fill the buffer:
    /// otherwise all requests to other machines have to wait, too.
    UdpSocket(int fd, const IpAddress &bound) : descriptor(fd), bound(bound), port(localEndpoint(fd).port)
    {
        setOption(fd, SOL_SOCKET, SO_SNDBUF, 1 << 20);
    }

    // Each call returns one whole datagram. One of the wrong size is dropped, and the wait goes on
    // with the same deadline: with least 8 and most 1500, a datagram of 2000 bytes is skipped,
    // though its start has overwritten `data`. `from` may be null.
    size32_t read(size32_t least, size32_t most, void *data, unsigned ms, SocketEndpoint *from) override
    {
        Descriptor::Use fd(descriptor);
        Deadline deadline(ms);
        for (;;) {
            sockaddr_storage address{};
            socklen_t length = sizeof(address);
            // MSG_TRUNC returns the true length even if the datagram did not fit.
            const int flags = MSG_TRUNC | (ms == WAIT_FOREVER ? 0 : MSG_DONTWAIT);
            const ssize_t got =
                recvfrom(checkOpen(fd), data, most, flags, reinterpret_cast<sockaddr *>(&address), &length);
            // Shutdown wakes a blocked recvfrom with 0 bytes, which would otherwise look like an
            // empty datagram.
            checkOpen(fd);
            if (got >= 0) {
                if (size_t(got) < least || size_t(got) > most)
                    continue;
                if (from)
                    fromSockaddr(address, *from);
                return size32_t(got);
            }
            if (errno == EAGAIN) {
                if (!waitFor(fd, POLLIN, deadline))
                    throwSocketError(SocketTimeout, "Timed out waiting for a datagram on", SocketEndpoint(bound, port));
            } else if (errno != EINTR && errno != ECONNREFUSED) { // ECONNREFUSED: an earlier datagram had no receiver
                throwSocketError(socketErrorOf(errno), "Could not receive datagrams", SocketEndpoint(bound, port),
                                 errno);
            }
        }
    }
    // Returns the memory that the system charges for waiting datagrams. This includes its own
    // overhead, so it is more than the bytes that can be read. It is 0 if the system does not
    // answer.
    size32_t queryWaiting() const override
    {
        Descriptor::Use fd(descriptor);
        uint32_t memory[SK_MEMINFO_VARS]{};
        socklen_t length = sizeof(memory);
        getsockopt(fd, SOL_SOCKET, SO_MEMINFO, memory, &length);
        return memory[SK_MEMINFO_RMEM_ALLOC];
    }
    // Returns 0 if the datagram was dropped for a reason that may pass, such as a full queue or an
    // unreachable host; callers must treat this like a loss on the way. Other failures throw.
    // `own`, if given, sets the source address for this datagram only.
    size32_t write(const SocketEndpoint &to, size32_t len, const void *data, const IpAddress *own) override
    {
        Descriptor::Use fd(descriptor);
        sockaddr_storage address;
        socklen_t length = toSockaddr(to, AF_INET, address);
        if (!length || to.isNull())
            throwSocketError(SocketBadAddress, "Not an address for datagrams", to);
        iovec bytes{const_cast<void *>(data), len};
        msghdr message{};
        message.msg_name = &address;
        message.msg_namelen = length;
        message.msg_iov = &bytes;
        message.msg_iovlen = 1;
        // The CMSG macros lay a cmsghdr over this memory, so it needs that alignment.
        alignas(cmsghdr) char control[CMSG_SPACE(sizeof(in_pktinfo))]{};
        if (own)
            setSource(message, control, *own);
        for (;;) {
            ssize_t put = sendmsg(checkOpen(fd), &message, MSG_NOSIGNAL);
            if (put >= 0)
                return size32_t(put);
            switch (errno) {
            case EINTR:
                continue;
            case EAGAIN:
            case ENOBUFS:
            case ENOMEM:
            case EPERM: // the packet filter has refused it
            case ECONNREFUSED:
            case EHOSTUNREACH:
            case ENETUNREACH:
            case EHOSTDOWN:
            case ENETDOWN:
                return 0;
            }
            int reason = errno;
            checkOpen(fd);
            throwSocketError(SocketBrokenPipe, "Could not send a datagram to", to, reason);
        }
    }
    size32_t setReceiveBufferSize(size32_t size) override { return setBufferSize(SO_RCVBUF, size); }
    size32_t setSendBufferSize(size32_t size) override { return setBufferSize(SO_SNDBUF, size); }
    bool joinGroup(const IpAddress &group) override
    {
        Descriptor::Use fd(descriptor);
        ip_mreq request{};
        request.imr_multiaddr.s_addr = htonl(group.queryIPv4());
        request.imr_interface.s_addr = htonl(bound.queryIPv4());
        return setsockopt(fd, IPPROTO_IP, IP_ADD_MEMBERSHIP, &request, sizeof(request)) == 0;
    }
    void shutdown() noexcept override
    {
        stopped = true;
        Descriptor::Use fd(descriptor);
        if (fd >= 0)
            ::shutdown(fd, SHUT_RDWR); // this fails because there is no peer, but it wakes the reader
    }
    void close() noexcept override
    {
        shutdown();
        descriptor.close();
    }
    uint16_t queryPort() const override { return port; }
    int queryHandle() const override { return descriptor.query(); }

private:
    template <size_t size> static void setSource(msghdr &message, char (&control)[size], const IpAddress &own)
    {
        message.msg_control = control;
        message.msg_controllen = size;
        cmsghdr *option = CMSG_FIRSTHDR(&message);
        option->cmsg_level = IPPROTO_IP;
        option->cmsg_type = IP_PKTINFO;
        // CMSG_LEN leaves out the padding at the end, whereas the array has CMSG_SPACE: on 64-bit
        // Linux 16 + 12 = 28 bytes against 32.
        option->cmsg_len = CMSG_LEN(sizeof(in_pktinfo));
        in_pktinfo source{};
        // The interface index stays 0, so routing still chooses the way out.
        source.ipi_spec_dst.s_addr = htonl(own.queryIPv4());
        memcpy(CMSG_DATA(option), &source, sizeof(source));
    }
    int checkOpen(int fd) const
    {
        if (fd < 0 || stopped)
            throwSocketError(SocketNotOpened, "Datagram socket was shut down", SocketEndpoint(bound, port));
        return fd;
    }
    // Returns the size in force, which can differ from the request: Linux doubles the value for
    // its overhead and caps it at a system limit. 65536 gives 131072 if the limit allows it.
    size32_t setBufferSize(int option, size32_t size)
    {
        Descriptor::Use fd(descriptor);
        setOption(checkOpen(fd), SOL_SOCKET, option, int(std::min<size32_t>(size, INT_MAX)));
        int inForce = 0;
        socklen_t length = sizeof(inForce);
        getsockopt(fd, SOL_SOCKET, option, &inForce, &length);
        return size32_t(inForce);
    }

    Descriptor descriptor;
    const IpAddress bound;
    const uint16_t port;
    std::atomic<bool> stopped{false};
};

} // namespace

ISocketException *makeSocketError(SocketError code, const char *text) { return new SocketException(code, text); }

// `ms` limits only the connecting. The result has no keep-alive probes until keepAlive is called,
// unlike accepted connections, which inherit them.
ISocket *connectSocket(const SocketEndpoint &to, unsigned ms)
{
    if (to.isNull() || !to.port)
        throwSocketError(SocketBadAddress, "Not an address to connect to", to);
    const int family = to.address.isIPv4() ? AF_INET : AF_INET6;
    // Non-blocking, because a blocking connect could not keep to `ms`.
    Descriptor opened(openSocket(family, SOCK_STREAM | SOCK_NONBLOCK));
    int fd = opened.query();

    // A loopback address can only reach other loopback addresses.
    IpAddress own = queryGivenHostAddress();
    if (!own.isNull() && own.isIPv4() == to.address.isIPv4() && (!own.isLoopback() || to.address.isLoopback())) {
        // The port is chosen for this pair of addresses when connecting.
        setOption(fd, IPPROTO_IP, IP_BIND_ADDRESS_NO_PORT, 1);
        bindSocket(fd, family, SocketEndpoint(own, 0));
    }

    sockaddr_storage address;
    socklen_t length = toSockaddr(to, family, address);
    int reason = ::connect(fd, reinterpret_cast<sockaddr *>(&address), length) == 0 ? 0 : errno;
    // After a signal the system goes on connecting in the background, so this waits as for
    // EINPROGRESS and does not call connect again.
    if (reason == EINPROGRESS || reason == EINTR) {
        if (!waitFor(fd, POLLOUT, Deadline(ms)))
            throwSocketError(SocketTimeout, "Timed out connecting to", to);
        // The socket becomes writable on failure too, so only SO_ERROR tells the result. It
        // replaces `reason`, with 0 for success; if getsockopt itself failed, the old reason
        // remains and counts as a failure.
        socklen_t size = sizeof(reason);
        getsockopt(fd, SOL_SOCKET, SO_ERROR, &reason, &size);
    }
    if (reason)
        throwSocketError(SocketConnectFailed, "Could not connect to", to, reason);
    // TcpSocket relies on blocking mode for its reads and writes without a time-out.
    fcntl(fd, F_SETFL, fcntl(fd, F_GETFL) & ~O_NONBLOCK);
    setOption(opened.query(), IPPROTO_TCP, TCP_NODELAY, 1);
    return new TcpSocket(opened.detach(), to);
}

IListenSocket *createListenSocket(uint16_t port, unsigned backlog, const IpAddress *bind)
{
    IpAddress address = bind ? *bind : queryGivenHostAddress();
    // One IPv6 socket serves both IPv6 and IPv4, unless this machine has no IPv6.
    int family = address.isNull() || !address.isIPv4() ? AF_INET6 : AF_INET;
    int fd = ::socket(family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    // Only a null address may fall back to IPv4, since a given IPv6 address could not be bound
    // there.
    if (fd < 0 && errno == EAFNOSUPPORT && address.isNull()) {
        family = AF_INET;
        fd = ::socket(family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    }
    if (fd < 0)
        throwSocketError(socketErrorOf(errno), "Could not open a socket", SocketEndpoint(address, port), errno);
    Descriptor opened(fd);
    // Lets a restarted process bind the port while old connections are still in TIME_WAIT. Like
    // IPV6_V6ONLY below, it must be set before bind.
    setOption(fd, SOL_SOCKET, SO_REUSEADDR, 1);
    if (family == AF_INET6)
        setOption(fd, IPPROTO_IPV6, IPV6_V6ONLY, 0);
    // The accepted sockets inherit these. Without probes, a client that has vanished would be kept for ever.
    setOption(fd, IPPROTO_TCP, TCP_NODELAY, 1);
    sendProbes(fd);
    bindSocket(fd, family, SocketEndpoint(address, port));
    if (::listen(fd, int(std::min<unsigned>(backlog, INT_MAX))) != 0)
        throwSocketError(socketErrorOf(errno), "Could not listen on", SocketEndpoint(address, port), errno);
    // EFD_NONBLOCK matters on both sides: an accept that finds the count already taken must not
    // block, nor may cancelAccept when the counter is full.
    Descriptor wake(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK | EFD_SEMAPHORE));
    if (wake.query() < 0)
        throwSocketError(SocketNoResources, "Could not listen on", SocketEndpoint(address, port), errno);
    return new ListenSocket(opened.detach(), wake.detach());
}

// With port 0 the system chooses a port, which queryPort then returns. SO_REUSEADDR is not set, so
// a port that another socket holds gives SocketPortInUse.
IUdpSocket *createUdpSocket(uint16_t port, const IpAddress *bind)
{
    IpAddress address = bind ? *bind : queryGivenHostAddress();
    Descriptor opened(openSocket(AF_INET, SOCK_DGRAM));
    bindSocket(opened.query(), AF_INET, SocketEndpoint(address, port));
    return new UdpSocket(opened.detach(), address);
}
