#include "kzn/kznprotocol/waitingclients.h"
#include "platform/core/clock.h"

#include <fcntl.h>
#include <gtest/gtest.h>

namespace {

std::unique_ptr<ClientSession> makeSession(const IListenSocket &listening, const char *client)
{
    auto session = std::make_unique<ClientSession>();
    session->socket.take(connectSocket(SocketEndpoint(IpAddress(client), uint16_t(listening.queryPort())), 5000));
    return session;
}

TEST(IdleClients, WhoHasMostAndIsSilentLongestLeavesFirstAndWhoIsInARequestLast)
{
    const Owned<IListenSocket> listening(createListenSocket(0, 10));
    IdleClients idle(listening.get(), 10000);
    std::vector<int> sockets;
    std::vector<Owned<ISocket>> peers;
    for (const auto &[client, wait] : {std::pair("127.0.0.1", ClientSession::restOfRequest),
                                       {"127.0.0.1", ClientSession::restOfRequest},
                                       {"127.0.0.1", ClientSession::nextRequest},
                                       {"127.0.0.2", ClientSession::firstRequest},
                                       {"127.0.0.3", ClientSession::nextRequest},
                                       {"127.0.0.4", ClientSession::firstRequest}}) {
        std::unique_ptr<ClientSession> session = makeSession(*listening, client);
        peers.emplace_back(listening->accept());
        session->wait = wait;
        sockets.push_back(session->socket->queryHandle());
        idle.add(std::move(session));
        sleepMs(20);
    }
    sleepMs(50);
    peers[3]->write(1, "x"); // this client is about to be served
    for (const int next : {2, 4, 5, 0, 1}) {
        EXPECT_NE(fcntl(sockets[size_t(next)], F_GETFD), -1);
        EXPECT_TRUE(idle.endSome());
        EXPECT_EQ(fcntl(sockets[size_t(next)], F_GETFD), -1);
    }
    EXPECT_FALSE(idle.endSome());
}

/// It has begun many requests and goes on slowly, so that its connections seem more urgent than those of others.
TEST(IdleClients, OneClientCannotTakeTheConnectionsOfOthers)
{
    const Owned<IListenSocket> listening(createListenSocket(0, 10));
    IdleClients idle(listening.get(), 10000);
    std::vector<Owned<ISocket>> peers;
    const auto add = [&](const char *client, ClientSession::Wait wait) {
        std::unique_ptr<ClientSession> session = makeSession(*listening, client);
        peers.emplace_back(listening->accept());
        session->wait = wait;
        const int socket = session->socket->queryHandle();
        idle.add(std::move(session));
        return socket;
    };
    const int other = add("127.0.0.2", ClientSession::anyRequest);
    sleepMs(500);
    std::vector<int> sending;
    for (unsigned i = 0; i < 250; ++i) {
        const int socket = add("127.0.0.1", ClientSession::restOfRequest);
        if (i % 2) {
            peers.back()->write(1, "x");
            sending.push_back(socket);
        }
    }
    sleepMs(10);
    const auto countOpen = [&] {
        return std::count_if(sending.begin(), sending.end(), [](int socket) { return fcntl(socket, F_GETFD) != -1; });
    };
    for (unsigned i = 0; i < 5; ++i)
        EXPECT_TRUE(idle.endSome());
    EXPECT_EQ(countOpen(), 125);
    for (unsigned i = 0; i < 30; ++i)
        EXPECT_TRUE(idle.endSome());
    EXPECT_LT(countOpen(), 125);
    EXPECT_NE(fcntl(other, F_GETFD), -1);
}

TEST(WaitingClients, TakeTurns)
{
    const Owned<IListenSocket> listening(createListenSocket(0, 10));
    WaitingClients waiting;
    std::string order;
    auto add = [&](const char *client) { waiting.add(makeSession(*listening, client)); };
    auto takeNext = [&] {
        SocketEndpoint peer;
        StringBuffer text;
        waiting.takeNext()->socket->getPeer(peer);
        order += peer.address.getText(text).text()[8];
    };
    for (const char *client : {"127.0.0.1", "127.0.0.1", "127.0.0.1", "127.0.0.2", "127.0.0.2"})
        add(client);
    takeNext();
    takeNext();
    takeNext();
    add("127.0.0.3");
    add("127.0.0.1");
    while (waiting.size())
        takeNext();
    EXPECT_EQ(order, "1212311");
}

} // namespace
