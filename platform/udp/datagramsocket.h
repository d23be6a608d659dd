#pragma once
#include "platform/core/refcount.h"
#include "platform/io/socket.h"
#include "platform/udp/topology.h"
#include <atomic>
#include <string_view>
#include <sys/socket.h>

/// Sends and receives datagrams in batches, if the system supports it. A call for a batch takes hardly longer than for
/// a single datagram. Any number of threads can send while one thread reads.
class DatagramSocket
{
public:
    DatagramSocket(int port, const IpAddress &own, size32_t receiveSize, size32_t sendSize);

    /// All datagrams have the same length, but the last one may be shorter. If the system refuses some, they are lost,
    /// as any datagram can be.
    void send(ServerIdentifier to, int port, iovec *datagrams, size_t count);

    /// Datagrams from a single node. All have the same length, but the last one may be shorter.
    struct Batch
    {
        ServerIdentifier from;
        std::string_view left;
        size_t length; // the length of each datagram

        std::string_view next()
        {
            std::string_view datagram = left.substr(0, length);
            left.remove_prefix(datagram.size());
            return datagram;
        }
    };
    /// Does not wait. Returns false if there is nothing to read. The data is valid until the next call.
    bool receive(Batch &batch);

    size32_t receiveBufferSize() const { return receiveBuffer; } // the size that the system has granted

    void shutdown() { socket->shutdown(); } // wakes the reader
    int queryHandle() const { return socket->queryHandle(); }

    static constexpr size_t maxBatchBytes = 65000;
    static constexpr size_t maxBatch = 60; // the system's limit is 64

private:
    bool sendTogether(msghdr &message, size_t length);

    Owned<IUdpSocket> socket;
    const size32_t receiveBuffer;
    std::unique_ptr<byte[]> received;
    std::atomic<bool> canSendTogether{true};
};

/// Waits until the socket or the other descriptor can be read, or was shut down.
struct ReadySockets
{
    bool first = false, second = false;
};
ReadySockets waitForDatagrams(const DatagramSocket &first, int second, unsigned ms);
