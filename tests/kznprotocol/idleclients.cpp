#include "kzn/kznprotocol/idleclients.h"
#include "platform/core/clock.h"

#include <gtest/gtest.h>

namespace {

std::unique_ptr<ClientSession> makeSession(const IListenSocket &listening, size_t unfinishedBytes)
{
    auto session = std::make_unique<ClientSession>();
    session->socket.take(connectSocket(SocketEndpoint(IpAddress("127.0.0.1"), uint16_t(listening.queryPort())), 5000));
    session->unfinished.bytes.assign(unfinishedBytes, 'x');
    return session;
}

/// Its client reads nothing of a reply.
std::unique_ptr<ClientSession> makeUnread(const IListenSocket &listening, size_t unfinishedBytes)
{
    std::unique_ptr<ClientSession> session = makeSession(listening, unfinishedBytes);
    const std::string reply(0x100000, 'x');
    for (unsigned tries = 0; tries < 5; sleepMs(2)) // the system moves some of it on
        tries = session->socket->writeSome(size32_t(reply.size()), reply.data()) ? 0 : tries + 1;
    session->unsent = std::make_unique<UnsentReply>(*session->socket);
    return session;
}

TEST(IdleClients, WhoHoldsLittleMemoryNeedNotLeaveForIt)
{
    const IpAddress loopback("127.0.0.1");
    const Owned<IListenSocket> listening(createListenSocket(0, 10, &loopback));
    RequestRoom::setLimit(64 << 20);
    IdleClients idle(*listening, 1000);
    idle.add(makeUnread(*listening, 0));
    idle.add(makeUnread(*listening, 65 << 20)); // more than all may have together
    std::unique_ptr<ClientSession> sending = makeSession(*listening, 1);
    sending->wait = ClientSession::restOfRequest;
    idle.add(std::move(sending));

    IdleClients::Sessions ready;
    idle.wait(0, ready);
    EXPECT_TRUE(ready.empty());
    EXPECT_TRUE(idle.hasUnanswered());
    EXPECT_TRUE(idle.hasUnsent());
    RequestRoom::setLimit(1 << 30);
}

TEST(IdleClients, WhoIsInARequestLeavesLast)
{
    const IpAddress loopback("127.0.0.1");
    const Owned<IListenSocket> listening(createListenSocket(0, 10, &loopback));
    IdleClients idle(*listening, 1000);
    for (const ClientSession::Wait wait :
         {ClientSession::restOfRequest, ClientSession::nextRequest, ClientSession::anyRequest}) {
        std::unique_ptr<ClientSession> session = makeSession(*listening, 0);
        session->wait = wait;
        idle.add(std::move(session));
    }
    for (const bool isLeft : {true, true, false}) {
        EXPECT_TRUE(idle.endSome());
        EXPECT_EQ(idle.hasUnanswered(), isLeft);
    }
    EXPECT_FALSE(idle.endSome());
}

} // namespace
