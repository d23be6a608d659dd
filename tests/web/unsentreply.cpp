#include "platform/web/unsentreply.h"
#include "platform/core/clock.h"
#include "platform/io/socket.h"
#include "tests/kit/errors.h"

#include <gtest/gtest.h>
#include <string>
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
    std::vector<ReplyPart> parts;
    parts.emplace_back(StringBuffer(sizeof(piece), piece), 0);
    reply.add(std::move(parts));
    for (int i = 0; i < 8; ++i) {
        EXPECT_GT(recv(full.client, piece, sizeof(piece), 0), 0);
        sleepMs(101);
        UnsentReply::lookAtClients(600'000'000);
    }
    EXPECT_NO_THROW(reply.send(0)); // it throws if the reply was dropped
}

/// While there is room, they stay with everybody.
TEST(UnsentReplies, GiveWayToOthersIfTheyAreHardlyRead)
{
    const FullSocket read, hardlyRead;
    const std::string text(100000, 'x');
    UnsentReply replies[]{UnsentReply(*read.socket), UnsentReply(*hardlyRead.socket)};
    for (UnsentReply &reply : replies) {
        std::vector<ReplyPart> parts;
        parts.emplace_back(StringBuffer(text.size(), text.data()), 0);
        reply.add(std::move(parts));
    }
    char piece[10000];
    for (int i = 0; i < 5; ++i) {
        EXPECT_GT(recv(read.client, piece, sizeof(piece), 0), 0);
        EXPECT_GT(recv(hardlyRead.client, piece, 10, 0), 0);
        sleepMs(101);
        UnsentReply::lookAtClients(1'000'000'000);
        for (UnsentReply &reply : replies)
            EXPECT_NO_THROW(reply.send(0));
    }
    constexpr uint64_t other = 1;
    endIdleReplies(other);
    EXPECT_NO_THROW(replies[0].send(0));
    EXPECT_NE(errorOf([&] { replies[1].send(0); }), "");
}

} // namespace
