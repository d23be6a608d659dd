#include "bench/report.h"
#include "platform/core/clock.h"
#include "platform/io/socket.h"
#include "platform/rowmem/rowmem.h"
#include "platform/udp/messages.h"

#include <algorithm>
#include <csignal>
#include <cstring>
#include <stdexcept>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

// Replies of 1 MB from one process to another, as an agent sends them to a server, against the same bytes in one plain
// TCP stream. Both go through the loopback with its long packets; "@jumboFrames" sets the same.

static constexpr unsigned replies = 400, rowsOfReply = 1000, rowSize = 1000;
static constexpr ruid_t ruid = 5;
static const ServerIdentifier server{0x7f4e0001}, agent{0x7f4e0002};

/// Runs `send` and `receive` in processes of their own, as threads do not live on in a copy of a process. The time
/// from when the latter is ready, and says so, until it ends.
template <class S, class R> static double secondsOf(S send, R receive)
{
    int gate[2], result[2];
    if (pipe(gate) || pipe(result))
        throw std::runtime_error("No pipe");
    const pid_t receiver = fork();
    if (!receiver) {
        uint64_t start = 0;
        receive([&] {
            start = nsTick();
            if (write(gate[1], "", 1) != 1)
                _exit(1);
        });
        const double seconds = double(nsTick() - start) / 1e9;
        _exit(write(result[1], &seconds, sizeof(seconds)) != sizeof(seconds));
    }
    const pid_t sender = fork();
    if (!sender) {
        char ready;
        if (read(gate[0], &ready, 1) == 1)
            send();
        pause();
    }
    close(result[1]);
    double seconds;
    const bool done = read(result[0], &seconds, sizeof(seconds)) == sizeof(seconds);
    kill(sender, SIGKILL);
    waitpid(sender, nullptr, 0);
    waitpid(receiver, nullptr, 0);
    for (int end : {gate[0], gate[1], result[0]})
        close(end);
    if (!done)
        throw std::runtime_error("The replies did not arrive");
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
    pause(); // what is under way may have to be sent again
}

template <class F> static void receiveReplies(F ready)
{
    Owned<quirnmem::IRowManager> rows(quirnmem::createRowManager());
    Owned<IReceiveManager> receiver(createReceiveManager(9000, 9001, 9002, 100, false));
    Owned<IMessageCollator> collator(receiver->createMessageCollator(rows.get(), ruid));
    ready();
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
    return secondsOf(send, [&](auto ready) {
        ready();
        Owned<ISocket> socket(listener->accept());
        for (unsigned i = 0; i < replies; i++)
            socket->read(size32_t(received.size()), size32_t(received.size()), received.data());
    });
}

static double medianOf(std::vector<double> values)
{
    const auto middle = values.begin() + values.size() / 2;
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

int main()
{
    mtu_size = 9000;
    quirnmem::configureDataBlocks(16384);
    myNode = server;
    createStaticTopology({{QuirnEndpointInfo::QuirnAgent, 1, {agent.getIpAddress(), 8887}, 0}}, 0);
    std::vector<double> inReplies, inStream;
    for (int attempt = 0; attempt < 21; attempt++) {
        inReplies.push_back(secondsOf(sendReplies, [](auto ready) { receiveReplies(ready); }));
        inStream.push_back(streamSeconds());
    }
    // The fastest stream is up to twice as fast as the slowest, so the best of a few says little.
    report("reply_bytes_by_stream", medianOf(inStream) / medianOf(inReplies), atLeast, 0.5);
    return exitStatus();
}
