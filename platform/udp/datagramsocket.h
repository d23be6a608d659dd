#pragma once
#include "platform/core/refcount.h"
#include "platform/io/socket.h"
#include "platform/udp/topology.h"
#include <atomic>
#include <string_view>
#include <sys/socket.h>

/// Sends and receives datagrams in batches, where the system can: one call then costs little more than for one
/// datagram. Any number of senders beside one reader.
class DatagramSocket
{
public:
    DatagramSocket(int port, const IpAddress &own, size32_t receiveSize, size32_t sendSize);

    /// All of one length; the last may be shorter. What the system refuses is lost, like any datagram.
    void send(ServerIdentifier to, int port, iovec *datagrams, size_t count);

    /// Datagrams from one node, all of one length but the last.
    struct Batch
    {
        ServerIdentifier from;
        std::string_view left;
        size_t length; // of one

        std::string_view next()
        {
            std::string_view datagram = left.substr(0, length);
            left.remove_prefix(datagram.size());
            return datagram;
        }
    };
    /// Does not wait. False: there is none. The bytes stay until the next call.
    bool receive(Batch &batch);

    size32_t receiveBufferSize() const { return receiveBuffer; } // that the system granted

    void shutdown() { socket->shutdown(); } // wakes the reader
    int queryHandle() const { return socket->queryHandle(); }

    static constexpr size_t maxBatchBytes = 65000;
    static constexpr size_t maxBatch = 60; // the system allows 64

private:
    bool sendTogether(msghdr &message, size_t length);

    Owned<IUdpSocket> socket;
    const size32_t receiveBuffer;
    std::unique_ptr<byte[]> received;
    std::atomic<bool> canSendTogether{true};
};

/// Waits until one of them has something to read or was shut down.
struct ReadySockets
{
    bool first = false, second = false;
};
ReadySockets waitForDatagrams(const DatagramSocket &first, const DatagramSocket *second, unsigned ms);
