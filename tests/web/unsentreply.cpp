#include "platform/web/unsentreply.h"
#include "platform/core/clock.h"
#include "platform/io/socket.h"
#include "tests/kit/errors.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

/// A socket that takes no more bytes until the client reads some. It is a local one, which confirms each small read at
/// once, as TCP does on a slow line. TCP on one machine would not, and takes more bytes for a while.
struct FullSocket
{
    FullSocket()
    {
        const IpAddress loopback("127.0.0.1");
        const Owned<IListenSocket> listener(createListenSocket(0, 5, &loopback));
        socket.take(connectSocket(SocketEndpoint(loopback, listener->queryPort()), 5000));
        int ends[2];
        REQUIRE(socketpair(AF_UNIX, SOCK_STREAM, 0, ends) == 0);
        dup2(ends[0], socket->queryHandle());
        close(ends[0]);
        client = ends[1];
        const char piece[1000] = {};
        while (send(socket->queryHandle(), piece, sizeof(piece), MSG_DONTWAIT) > 0) {
        }
    }
    ~FullSocket() { close(client); }

    Owned<ISocket> socket;
    int client;
};

TEST(UnsentReplies, StayWithClientsThatReadSlowly)
{
    const FullSocket full;
    char piece[1000] = {};
    UnsentReply reply(*full.socket);
    reply.add(MemoryBuffer(sizeof(piece), piece));
    for (int i = 0; i < 8; ++i) {
        EXPECT_GT(recv(full.client, piece, sizeof(piece), 0), 0);
        sleepMs(101);
        UnsentReply::lookAtClients(600'000'000);
    }
    EXPECT_NO_THROW(reply.send(0)); // it throws if the reply was dropped
}

/// If a reply that is being made needs more memory than there is, a client that reads nothing loses its own, and one
/// that reads does not.
TEST(UnsentReplies, EndOnlyIfTheirClientsStandStill)
{
    constexpr size32_t size = 0x100000;
    const std::string bytes(size, 'x');
    const FullSocket sockets[2];
    std::vector<std::unique_ptr<UnsentReply>> replies;
    for (const unsigned ms : {1100, 0}) {
        replies.push_back(std::make_unique<UnsentReply>(*sockets[replies.size()].socket));
        replies.back()->add(MemoryBuffer(size, bytes.data()));
        EXPECT_FALSE(replies.back()->send(0));
        sleepMs(ms);
    }
    replyMemory.set(3 * size);
    MemoryShare growing(replyMemory, MemoryUse::running);
    EXPECT_TRUE(growing.grow(2 * size));
    EXPECT_EQ(errorOf([&] { replies[0]->send(0); }),
              std::to_string(SocketBrokenPipe) + ": The reply was dropped because its client did not read it");
    EXPECT_FALSE(growing.grow(2 * size));
    EXPECT_FALSE(replies[1]->send(0));
    replyMemory.set(1 << 30);
}

} // namespace
