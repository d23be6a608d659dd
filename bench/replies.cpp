#include "bench/report.h"
#include "platform/core/clock.h"
#include "platform/io/socket.h"
#include "platform/rowmem/rowmem.h"
#include "platform/udp/messages.h"

#include <algorithm>
#include <csignal>
#include <cstring>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

// Replies of 1 MB from one process to another, as an agent sends them to a server, against the same bytes in one plain
// TCP stream. Both go through the loopback with its long packets; "@jumboFrames" sets the same.

static constexpr unsigned replies = 400, rowsOfReply = 1000, rowSize = 1000;
static constexpr ruid_t ruid = 5;
static const ServerIdentifier server{0x7f4e0001}, agent{0x7f4e0002};

/// Runs `send` in a process of its own while `receive` runs here. The time of the latter.
template <class S, class R> static double secondsOf(S send, R receive)
{
    pid_t child = fork();
    if (!child) {
        send();
        _exit(0);
    }
    const uint64_t start = nsTick();
    receive();
    const double seconds = double(nsTick() - start) / 1e9;
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    return seconds;
}

static void sendReplies()
{
    Owned<ISendManager> sender(createSendManager(9001, 9001, 9002, 50, 3, agent.getIpAddress(), nullptr, false));
    char header[64]{};
    for (unsigned i = 0; i < replies; i++) {
        Owned<IMessagePacker> packer(sender->openPacker(ruid, i + 1, header, sizeof(header), server, 2));
        for (unsigned row = 0; row < rowsOfReply; row++) {
            void *room = packer->getBuffer(rowSize, false);
            memset(room, int(row), rowSize);
            packer->putBuffer(room, rowSize, false);
        }
        packer->flush();
    }
    pause();
}

static void receiveReplies()
{
    Owned<quirnmem::IRowManager> rows(quirnmem::createRowManager());
    Owned<IReceiveManager> receiver(createReceiveManager(9000, 9001, 9002, 100, false));
    Owned<IMessageCollator> collator(receiver->createMessageCollator(rows.get(), ruid));
    for (unsigned i = 0; i < replies; i++) {
        bool any;
        Owned<IMessageResult> reply(collator->getNextResult(WAIT_FOREVER, any));
        Owned<IMessageUnpackCursor> cursor(reply->getCursor(rows.get()));
        while (const void *row = cursor->getNext(rowSize))
            quirnmem::releaseRow(row);
    }
    receiver->detachCollator(collator.get());
}

static double streamSeconds()
{
    const IpAddress address = server.getIpAddress();
    Owned<IListenSocket> listener(createListenSocket(0, 1, &address));
    const SocketEndpoint to(address, listener->queryPort());
    std::vector<char> reply(size_t(rowsOfReply) * rowSize), received(reply.size());
    auto send = [&] {
        Owned<ISocket> socket(connectSocket(to, 10000));
        for (unsigned i = 0; i < replies; i++) {
            memset(reply.data(), int(i), reply.size());
            socket->write(size32_t(reply.size()), reply.data());
        }
        pause();
    };
    return secondsOf(send, [&] {
        Owned<ISocket> socket(listener->accept());
        for (unsigned i = 0; i < replies; i++)
            socket->read(size32_t(received.size()), size32_t(received.size()), received.data());
    });
}

int main()
{
    mtu_size = 9000;
    quirnmem::configureDataBlocks(16384);
    myNode = server;
    createStaticTopology({{QuirnEndpointInfo::QuirnAgent, 1, {agent.getIpAddress(), 8887}, 0}}, 0);
    double inReplies = 1e9, inStream = 1e9;
    for (int attempt = 0; attempt < 5; attempt++) {
        inReplies = std::min(inReplies, secondsOf(sendReplies, receiveReplies));
        inStream = std::min(inStream, streamSeconds());
    }
    report("reply_bytes_by_stream", inStream / inReplies, atLeast, 0.5);
    return exitStatus();
}
