#include "platform/web/unsentreply.h"
#include "platform/core/clock.h"
#include "platform/io/socket.h"

#include <gmock/gmock.h>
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

TEST(UnsentReplies, GoFirstWhereOneClientHasMost)
{
    constexpr size32_t small = 0x100000, large = 0x180000;
    const Owned<IListenSocket> listener(createListenSocket(0, 5));
    std::vector<std::unique_ptr<UnsentReply>> replies;
    for (const auto &[client, length] : {std::pair("127.0.0.1", small), {"127.0.0.2", large}, {"127.0.0.1", small}}) {
        const Owned<ISocket> socket(connectSocket(SocketEndpoint(IpAddress(client), listener->queryPort()), 5000));
        replies.push_back(std::make_unique<UnsentReply>(*socket));
        replies.back()->add(MemoryBuffer(length, std::string(length, 'x').data()));
    }
    replyMemory.set(small + large);
    EXPECT_TRUE(UnsentReply::makeRoom(small));
    replyMemory.set(1 << 30);
    const uint64_t left[] = {replies[0]->size(), replies[1]->size(), replies[2]->size()};
    EXPECT_THAT(left, testing::ElementsAre(0, large, small)); // of two replies, the older one went
}
