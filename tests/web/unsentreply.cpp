#include "platform/web/unsentreply.h"
#include "platform/core/clock.h"
#include "platform/io/socket.h"
#include "tests/kit/errors.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

TEST(UnsentReplies, StayWithClientsThatReadSlowly)
{
    const IpAddress loopback("127.0.0.1");
    const Owned<IListenSocket> listener(createListenSocket(0, 5, &loopback));
    const Owned<ISocket> socket(connectSocket(SocketEndpoint(loopback, listener->queryPort()), 5000));
    // A local socket confirms each small read at once, as TCP does on a slow line. TCP on one machine would not.
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    dup2(ends[0], socket->queryHandle());
    char piece[1000] = {};
    while (send(ends[0], piece, sizeof(piece), MSG_DONTWAIT) > 0) {
    }
    UnsentReply reply(*socket);
    reply.add(MemoryBuffer(sizeof(piece), piece));
    for (int i = 0; i < 8; ++i) {
        EXPECT_GT(recv(ends[1], piece, sizeof(piece), 0), 0);
        sleepMs(101);
        UnsentReply::lookAtClients(600'000'000);
    }
    EXPECT_NO_THROW(reply.send(0)); // it throws if the reply was dropped
    close(ends[0]);
    close(ends[1]);
}

/// If a reply that is being made needs more memory than there is, a client that reads nothing loses its own, and one
/// that reads does not.
TEST(UnsentReplies, EndOnlyIfTheirClientsStandStill)
{
    constexpr size32_t size = 0x100000;
    const std::string bytes(size, 'x');
    const Owned<IListenSocket> listener(createListenSocket(0, 5));
    std::vector<std::unique_ptr<UnsentReply>> replies;
    for (const unsigned ms : {1100, 0}) {
        const Owned<ISocket> socket(connectSocket(SocketEndpoint(IpAddress("127.0.0.1"), listener->queryPort()), 5000));
        for (unsigned tries = 0; tries < 5; sleepMs(2)) // the system moves some of it on
            tries = socket->writeSome(size, bytes.data()) ? 0 : tries + 1;
        replies.push_back(std::make_unique<UnsentReply>(*socket));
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
