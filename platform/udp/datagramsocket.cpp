/*
 * Moves datagrams between a UDP socket and the caller's memory, many per system call where the
 * system can cut and join them. A sender passes an array of datagrams, which go out in one call
 * with the segment length attached, or one by one once that was refused. The reader waits in
 * `waitForDatagrams`, fills a batch with `receive` and takes it apart with `next`. Senders share
 * the socket and `canSendTogether`; the receive buffer belongs to the one reader.
 */
#include "platform/udp/datagramsocket.h"
#include "platform/core/clock.h"
#include "platform/observe/log.h"
#include <cerrno>
#include <netinet/in.h>
#include <netinet/udp.h>
#include <poll.h>
#include <sys/socket.h>

namespace {

constexpr size_t longestBatch = 0x10000;

sockaddr_in toAddress(ServerIdentifier node, int port)
{
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(uint16_t(port));
    address.sin_addr.s_addr = htonl(node.netAddress);
    return address;
}

void traceSlowSend(uint64_t started)
{
    const uint64_t ms = (nsTick() - started) / 1000000;
    if (ms >= udpSendTraceThresholdMs && udpTraceLevel)
        DBGLOG("Sending datagrams took %llu ms", (unsigned long long)ms);
}

} // namespace

DatagramSocket::DatagramSocket(int port, const IpAddress &own, size32_t receiveSize, size32_t sendSize)
    : socket(createUdpSocket(uint16_t(port), &own)), receiveBuffer(socket->setReceiveBufferSize(receiveSize)),
      received(new byte[longestBatch])
{
    socket->setSendBufferSize(sendSize);
    int on = 1;
    // Otherwise, datagrams are read one by one.
    setsockopt(socket->queryHandle(), IPPROTO_UDP, UDP_GRO, &on, sizeof(on));
}

void DatagramSocket::send(ServerIdentifier to, int port, iovec *datagrams, size_t count)
{
    sockaddr_in address = toAddress(to, port);
    msghdr message{};
    message.msg_name = &address;
    message.msg_namelen = sizeof(address);
    message.msg_iov = datagrams;
    message.msg_iovlen = count;
    const uint64_t started = nsTick();
    // The length of the first datagram stands for all, because the system cuts the joined bytes at
    // multiples of it. Lengths of 1400, 1400 and 200 are cut at 1400 and 2800. A shorter datagram
    // in the middle would shift all later boundaries.
    if (count == 1 || !canSendTogether.load(std::memory_order_relaxed) || !sendTogether(message, datagrams->iov_len)) {
        message.msg_iovlen = 1;
        for (size_t i = 0; i < count; i++) {
            message.msg_iov = datagrams + i;
            while (sendmsg(socket->queryHandle(), &message, MSG_NOSIGNAL) < 0 && errno == EINTR) {
            }
        }
    }
    traceSlowSend(started);
}

/// Returns false if the datagrams have to be sent one by one.
bool DatagramSocket::sendTogether(msghdr &message, size_t length)
{
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(uint16_t))]{};
    message.msg_control = control;
    message.msg_controllen = sizeof(control);
    cmsghdr *option = CMSG_FIRSTHDR(&message);
    option->cmsg_level = IPPROTO_UDP;
    option->cmsg_type = UDP_SEGMENT;
    option->cmsg_len = CMSG_LEN(sizeof(uint16_t));
    uint16_t size = uint16_t(length);
    memcpy(CMSG_DATA(option), &size, sizeof(size));
    ssize_t sent;
    while ((sent = sendmsg(socket->queryHandle(), &message, MSG_NOSIGNAL)) < 0 && errno == EINTR) {
    }
    // The caller uses `message` again for single datagrams, and `control` ends with this function.
    message.msg_control = nullptr;
    message.msg_controllen = 0;
    // With these errors, the system or the network card does not support it. Other errors are about this message only.
    if (sent < 0 && (errno == EINVAL || errno == EIO || errno == EMSGSIZE || errno == ENOPROTOOPT)) {
        canSendTogether = false;
        return false;
    }
    // Also true after an error that concerns this message only, so that batch is lost and not sent
    // a second time.
    return true;
}

bool DatagramSocket::receive(Batch &batch)
{
    sockaddr_in from{};
    iovec place{received.get(), longestBatch};
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))];
    msghdr message{};
    message.msg_name = &from;
    message.msg_namelen = sizeof(from);
    message.msg_iov = &place;
    message.msg_iovlen = 1;
    message.msg_control = control;
    message.msg_controllen = sizeof(control);
    ssize_t got = recvmsg(socket->queryHandle(), &message, MSG_DONTWAIT);
    if (got < 0)
        return false;
    batch.from.netAddress = ntohl(from.sin_addr.s_addr);
    batch.left = {reinterpret_cast<const char *>(received.get()), size_t(got)};
    // Without the option below, all bytes are one datagram. With it, 3000 bytes and a length of
    // 1400 give 1400, 1400 and 200.
    batch.length = size_t(got);
    for (cmsghdr *option = CMSG_FIRSTHDR(&message); option; option = CMSG_NXTHDR(&message, option))
        if (option->cmsg_level == IPPROTO_UDP && option->cmsg_type == UDP_GRO) {
            int length;
            memcpy(&length, CMSG_DATA(option), sizeof(length));
            if (length > 0)
                batch.length = size_t(length);
        }
    return true;
}

ReadySockets waitForDatagrams(const DatagramSocket &first, int second, unsigned ms)
{
    pollfd sockets[2] = {{first.queryHandle(), POLLIN, 0}, {second, POLLIN, 0}};
    poll(sockets, 2, ms == WAIT_FOREVER ? -1 : int(ms));
    // Any event counts, even a hang-up or an error, so a shutdown wakes the reader. After a
    // timeout or a failed poll, both are false.
    return {sockets[0].revents != 0, sockets[1].revents != 0};
}
