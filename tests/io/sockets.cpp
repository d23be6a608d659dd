/*
 * Tests IP addresses, subnets, endpoints, TCP connections and UDP sockets, mostly over the real
 * loopback interface. Address tests run tables of text through the parsers, where a null result
 * stands for a refusal. The Connections fixture links a client and a server through a listener on
 * a free port, and its tests check which error code a blocked, late or closed call ends with.
 * Tests that need their own environment or network run as death tests, whose exit status carries
 * the result. A replacement of getifaddrs, switched by an atomic flag, serves the whole program.
 */
#include "platform/core/clock.h"
#include "platform/io/socket.h"
#include "tests/io/support.h"
#include <atomic>
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <ifaddrs.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sched.h>
#include <sys/socket.h>
#include <thread>

namespace {

const IpAddress loopback("127.0.0.1");

std::string textOf(const IpAddress &address)
{
    StringBuffer text;
    return address.getText(text).text();
}
std::string textOf(const SocketEndpoint &endpoint)
{
    StringBuffer text;
    return endpoint.getEndpointText(text).text();
}

TEST(Addresses, TextAndNumbers)
{
    // The first byte is the highest: 239 is 0xEF, followed by 1, 1, 1.
    EXPECT_EQ(IpAddress("239.1.1.1").queryIPv4(), 0xEF010101u);
    EXPECT_TRUE(IpAddress("::ffff:10.1.2.3") == IpAddress("10.1.2.3"));
    EXPECT_EQ(textOf(IpAddress("::ffff:10.1.2.3")), "10.1.2.3");
    EXPECT_EQ(IpAddress("2001:db8::1").queryIPv4(), 0u);
    EXPECT_TRUE(IpAddress().isNull());
    EXPECT_FALSE(IpAddress("0.0.0.0").isNull());
    IpAddress unresolved("10.0.0.1");
    EXPECT_FALSE(unresolved.set("no-such-host.invalid"));
    EXPECT_TRUE(unresolved.isNull());
    EXPECT_EQ(textOf(IpAddress("localhost")), "127.0.0.1");
    EXPECT_TRUE(IpAddress(".") == queryHostAddress());
    EXPECT_TRUE(queryHostAddress().isLocal());
    EXPECT_TRUE(IpAddress("127.9.9.9").isLocal());
    EXPECT_FALSE(IpAddress("192.0.2.1").isLocal());
}

static std::atomic<bool> isListRefused{false};

/// Takes the place of the system's function in this program.
extern "C" int getifaddrs(ifaddrs **list)
{
    // RTLD_NEXT finds the definition that follows this program's own, so the call reaches the
    // system's function. Calling getifaddrs by name here would recurse without end.
    static auto real = reinterpret_cast<int (*)(ifaddrs **)>(dlsym(RTLD_NEXT, "getifaddrs"));
    if (!isListRefused)
        return real(list);
    errno = EAFNOSUPPORT; // as for a service that may not use netlink sockets
    return -1;
}

TEST(Addresses, OfThisMachineAreKnownWithoutTheirList)
{
    const IpAddress own = queryHostAddress();
    // The flag affects the whole program, so it must be reset for later tests. The checks in
    // between are EXPECT and not ASSERT, which would return before the reset.
    isListRefused = true;
    EXPECT_TRUE(own.isLocal());
    EXPECT_FALSE(IpAddress("192.0.2.1").isLocal());
    EXPECT_FALSE(IpAddress("2001:db8::1").isLocal());
    isListRefused = false;
}

TEST(Addresses, AdvanceKeepsEachByteFrom1To254)
{
    struct
    {
        // Each byte has 254 values, so 253 steps from .1 reach .254 and the next one carries. 254
        // * 5 - 1 = 1269 steps are 4 carries and 253 more: 239.1.5.254. The last case would wrap
        // around in 32 bits and seem to be in range. A null target means that advance fails and
        // leaves the address unchanged.
        const char *from;
        unsigned steps;
        const char *to;
    } cases[] = {{"239.1.1.1", 0, "239.1.1.1"},      {"239.1.1.1", 253, "239.1.1.254"},
                 {"239.1.1.1", 254, "239.1.2.1"},    {"239.1.1.1", 254 * 5 - 1, "239.1.5.254"},
                 {"239.1.254.254", 1, "239.2.1.1"},  {"254.254.254.254", 1, nullptr},
                 {"239.1.1.1", 4000000000u, nullptr}};
    for (auto &c : cases) {
        IpAddress address(c.from);
        EXPECT_EQ(address.advance(c.steps), c.to != nullptr) << c.from;
        EXPECT_EQ(textOf(address), c.to ? c.to : c.from);
    }
}

TEST(Addresses, Subnets)
{
    struct
    {
        // An IPv4 address in its IPv6 form counts as IPv4. The all-zero subnet takes in both
        // families, while any other IPv4 subnet here excludes IPv6.
        const char *base, *mask, *address;
        bool inside;
    } cases[] = {
        {"10.1.0.0", "255.255.0.0", "10.1.255.3", true},      {"10.1.0.0", "255.255.0.0", "10.2.0.1", false},
        {"10.1.0.0", "255.255.0.0", "::ffff:10.1.0.9", true}, {"10.1.0.0", "255.255.0.0", "2001:db8::1", false},
        {"0.0.0.0", "0.0.0.0", "2001:db8::1", true},          {"0.0.0.0", "0.0.0.0", "1.2.3.4", true},
        {"2001:db8::", "ffff:ffff::", "2001:db8:5::1", true}, {"2001:db8::", "ffff:ffff::", "2001:db9::1", false}};
    for (auto &c : cases) {
        IpSubnet subnet;
        ASSERT_TRUE(subnet.set(c.base, c.mask));
        EXPECT_EQ(subnet.contains(IpAddress(c.address)), c.inside) << c.base << " " << c.address;
    }
    IpSubnet subnet;
    EXPECT_FALSE(subnet.set("10.0.0.0", "ffff::"));
    EXPECT_FALSE(subnet.set("localhost", "255.0.0.0"));
    EXPECT_FALSE(subnet.set("10.0.0.0", nullptr));
    // All three calls of set failed, and a subnet that holds nothing contains no address.
    EXPECT_FALSE(subnet.contains(loopback));
    EXPECT_FALSE(setPreferredSubnet("10.x", "255.0.0.0"));
}

TEST(Addresses, Endpoints)
{
    struct
    {
        // The default port 7 fills in only where the text has no port. An explicit 0 stays 0 and
        // is left out of the printed form, and 65536 is beyond 16 bits. Without brackets, an IPv6
        // text is taken whole as the address, as its last colon could not be told from one before
        // a port. A refused text leaves the endpoint empty.
        const char *text, *result;
    } cases[] = {{"192.0.2.1:9876", "192.0.2.1:9876"},
                 {"192.0.2.1", "192.0.2.1:7"},
                 {"[2001:db8::1]:80", "[2001:db8::1]:80"},
                 {"2001:db8::1", "[2001:db8::1]:7"},
                 {"[2001:db8::1]", "[2001:db8::1]:7"},
                 {"192.0.2.1:0", "192.0.2.1"},
                 {"192.0.2.1:65536", nullptr},
                 {"192.0.2.1:8x", nullptr},
                 {"192.0.2.1:", nullptr},
                 {"[::1", nullptr},
                 {"", nullptr}};
    for (auto &c : cases) {
        SocketEndpoint endpoint;
        EXPECT_EQ(endpoint.set(c.text, 7), c.result != nullptr) << c.text;
        EXPECT_EQ(textOf(endpoint), c.result ? c.result : "");
    }
}

// All that holds for a process on the given address.
bool knowsOnly(const char *host)
{
    // Port 0 lets the system choose a free port, which queryPort then reports.
    Owned<IListenSocket> listener(createListenSocket(0, 5));
    SocketEndpoint to(IpAddress(host), listener->queryPort()), peer;
    Owned<ISocket> client(connectSocket(to, 1000)), server(listener->accept(1000));
    server->getPeer(peer);
    // With a given host, loopback is no longer local, though it is still on this machine. The
    // listener is bound to the given host only, so connecting to the same port on loopback must
    // fail.
    return textOf(queryHostAddress()) == host && textOf(IpAddress(".")) == host && textOf(peer.address) == host &&
           IpAddress(host).isLocal() && !loopback.isLocal() && loopback.isOnThisMachine() &&
           codeOf([&] {
               connectSocket({loopback, to.port}, 1000);
           }) == SocketConnectFailed;
}

// In a process of its own: the setting is read once.
TEST(AddressesDeathTest, AGivenHostIsTheOnlyOwnAddress)
{
    // This style starts the program afresh for the child, so the host setting is read there for
    // the first time, with the variable already set. A plain fork would inherit what earlier tests
    // have read.
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    setenv("QUIRN_HOST", "127.0.0.3", 1);
    EXPECT_EXIT(_exit(knowsOnly("127.0.0.3") ? 0 : 1), testing::ExitedWithCode(0), "");
    unsetenv("QUIRN_HOST");
}

class Connections : public testing::Test
{
protected:
    void SetUp() override
    {
        listener.take(createListenSocket(0, 5));
        to = SocketEndpoint(loopback, listener->queryPort());
        client.take(connectSocket(to, 2000));
        server.take(listener->accept(2000));
        ASSERT_TRUE(server);
    }
    Owned<IListenSocket> listener;
    SocketEndpoint to;
    Owned<ISocket> client, server;
};

TEST_F(Connections, CarryAnyAmountBothWays)
{
    const std::string text = makeText(200000); // more than the socket buffers hold
    std::thread echo([&] {
        // Least and greatest size are equal, so the read returns only with the whole text. Nothing
        // is sent back before that, so the client can finish its write before it starts to read.
        std::string all(text.size(), 0);
        server->read(size32_t(all.size()), size32_t(all.size()), all.data());
        server->write(size32_t(all.size()), all.data(), 10000);
        server->close();
    });
    client->write(size32_t(text.size()), text.data());
    std::string back;
    char piece[100000];
    // With a least size of 1, each read returns what has arrived, so the pieces are joined until
    // the text is complete.
    while (back.size() < text.size())
        back.append(piece, client->read(1, sizeof(piece), piece, 10000));
    EXPECT_EQ(back, text);
    EXPECT_EQ(codeOf([&] { client->read(1, 1, piece); }), SocketClosedByPeer);
    echo.join();
    SocketEndpoint peer, local;
    client->getPeer(peer);
    client->getLocal(local);
    EXPECT_TRUE(peer == to);
    EXPECT_TRUE(local.address == loopback && local.port != 0);
}

TEST_F(Connections, NoticeThatAClientHasVanished)
{
    int isProbing = 0, idleSeconds = 0;
    socklen_t size = sizeof(int);
    getsockopt(server->queryHandle(), SOL_SOCKET, SO_KEEPALIVE, &isProbing, &size);
    getsockopt(server->queryHandle(), IPPROTO_TCP, TCP_KEEPIDLE, &idleSeconds, &size);
    EXPECT_TRUE(isProbing);
    EXPECT_EQ(idleSeconds, 60);
}

TEST_F(Connections, TimeOutsAndEnds)
{
    char text[10];
    EXPECT_FALSE(client->waitReadable(0));
    ElapsedTimer timer;
    EXPECT_EQ(codeOf([&] { client->read(1, 10, text, 30); }), SocketTimeout);
    EXPECT_GE(timer.elapsedMs(), 30u);
    server->write(3, "abc");
    EXPECT_TRUE(client->waitReadable(2000));
    // Only 3 of the 4 required bytes are there, so the call times out although data has arrived.
    // Those bytes are used up: the next successful read returns the 3 of "end", not 6.
    EXPECT_EQ(codeOf([&] { client->read(4, 10, text, 10); }), SocketTimeout);

    server->write(3, "end");
    server->close();
    EXPECT_EQ(client->read(1, 10, text, 1000), 3u);
    // The end of the stream counts as readable, since a read would not block.
    EXPECT_TRUE(client->waitReadable(1000));
    EXPECT_EQ(codeOf([&] { server->write(1, "x"); }), SocketNotOpened);
    int code = 0;
    // The peer answers the first byte with a reset, and only a later write can fail because of it.
    // The loop allows at least 5 seconds for that.
    for (unsigned i = 0; i < 5000 && !code; i++) { // the first may still go out
        code = codeOf([&] { client->write(1, "x"); });
        sleepMs(1);
    }
    EXPECT_EQ(code, SocketBrokenPipe);
}

TEST_F(Connections, AFullPeerTimesOut)
{
    // 32 MiB is more than the socket buffers take, and nobody reads at the other end.
    std::string text(0x2000000, 'x');
    EXPECT_EQ(codeOf([&] { client->write(size32_t(text.size()), text.data(), 50); }), SocketTimeout);
}

TEST_F(Connections, ShutdownWakesEveryBlockedCall)
{
    // Covers waiting without a limit and with one so long that it cannot be what ends the calls.
    for (unsigned ms : {WAIT_FOREVER, 60000u}) {
        // Nothing reads from the second socket, so the writer blocks once the buffers are full,
        // and nothing is sent to the reader.
        Owned<ISocket> from(connectSocket(to, 2000)), at(listener->accept(2000));
        int readCode = 0, writeCode = 0;
        std::thread reader([&] {
            char c;
            readCode = codeOf([&] { from->read(1, 1, &c, ms); });
        });
        std::thread writer([&] {
            std::string text(0x2000000, 'x');
            writeCode = codeOf([&] { from->write(size32_t(text.size()), text.data(), ms); });
        });
        // Gives both threads time to block before the close. The codes are looked at only after
        // the joins, which makes reading them free of races.
        sleepMs(30);
        from->close();
        reader.join();
        writer.join();
        EXPECT_EQ(readCode, SocketNotOpened);
        EXPECT_EQ(writeCode, SocketNotOpened);
        EXPECT_EQ(from->queryHandle(), -1);
    }
}

TEST_F(Connections, CancelledAndClosedListeners)
{
    EXPECT_EQ(codeOf([&] { createListenSocket(to.port, 5); }), SocketPortInUse);
    EXPECT_EQ(listener->accept(0), nullptr);
    // Nobody is waiting yet, so the cancellation is kept for the next accept. It is used up by
    // that one call: the accept of another connection below succeeds.
    listener->cancelAccept();
    EXPECT_EQ(listener->accept(), nullptr); // the next one
    std::thread later([&] {
        sleepMs(20);
        listener->cancelAccept();
    });
    EXPECT_EQ(listener->accept(), nullptr); // one that waits
    later.join();
    Owned<ISocket> another(connectSocket(to, 2000)), accepted(listener->accept());
    EXPECT_TRUE(accepted);

    std::vector<std::thread> waiting;
    for (unsigned i = 0; i < 3; i++)
        waiting.emplace_back([&] { EXPECT_EQ(listener->accept(), nullptr); });
    sleepMs(20);
    // One close wakes all three waiting threads, whereas cancelAccept above ended a single call.
    // Later calls return null at once.
    listener->close();
    for (auto &thread : waiting)
        thread.join();
    EXPECT_EQ(listener->accept(), nullptr);
    Owned<IListenSocket> next(createListenSocket(to.port, 5)); // although connections of the first are open
    next->close();
    EXPECT_EQ(codeOf([&] { connectSocket(to, 2000); }), SocketConnectFailed);
    EXPECT_EQ(codeOf([&] { connectSocket(SocketEndpoint(), 2000); }), SocketBadAddress);
}

TEST(Datagrams, OnlyThoseOfTheAskedSizeArrive)
{
    Owned<IUdpSocket> reader(createUdpSocket(0, &loopback)), writer(createUdpSocket(0, &loopback));
    SocketEndpoint to(loopback, reader->queryPort()), from;
    // The reader asks for 3 to 8 bytes, so the datagrams of 2 and 9 bytes are dropped and the
    // first read gives "right". They are gone for good, which is why the next read times out even
    // though it would accept 2 bytes.
    EXPECT_EQ(writer->write(to, 2, "ab"), 2u);
    EXPECT_EQ(writer->write(to, 9, "123456789"), 9u);
    EXPECT_EQ(writer->write(to, 5, "right"), 5u);
    char text[8];
    EXPECT_EQ(reader->read(3, sizeof(text), text, 2000, &from), 5u);
    EXPECT_EQ(std::string(text, 5), "right");
    EXPECT_EQ(from.port, writer->queryPort());
    EXPECT_EQ(codeOf([&] { reader->read(1, 8, text, 10); }), SocketTimeout);
    EXPECT_GE(reader->setReceiveBufferSize(100000), 100000u);
    // The largest IPv4 packet, 65535 bytes, less 20 for the IP header and 8 for the UDP header.
    // One byte more must fail; reading it is valid, as a string's data ends with a zero byte.
    constexpr size_t longest = 65507;
    std::string large(longest, 'x');
    EXPECT_EQ(writer->write(to, size32_t(large.size()), large.data()), large.size());
    EXPECT_NE(codeOf([&] { writer->write(to, size32_t(large.size()) + 1, large.data()); }), 0);
    EXPECT_EQ(reader->read(1, size32_t(large.size()), large.data(), 2000), large.size());
}

TEST(Datagrams, ShutdownWakesTheReader)
{
    for (unsigned ms : {WAIT_FOREVER, 60000u}) {
        Owned<IUdpSocket> socket(createUdpSocket(0));
        std::thread stopper([&] {
            sleepMs(20);
            socket->shutdown();
        });
        char c;
        EXPECT_EQ(codeOf([&] { socket->read(0, 1, &c, ms); }), SocketNotOpened);
        stopper.join();
    }
}

/// In a network of its own, where nobody answers. Returns 0 if no packet had to wait, and 2 without such a network.
int sendToMachineThatIsOff()
{
    if (unshare(CLONE_NEWNET) != 0 || system("ip link add near type veth peer far && ip addr add 10.9.9.1/24 dev near "
                                             "&& ip link set near up && ip link set far up") != 0)
        return 2;
    const IpAddress own("10.9.9.1");
    const SocketEndpoint off(IpAddress("10.9.9.2"), 9);
    Owned<IUdpSocket> socket(createUdpSocket(0, &own));
    const ElapsedTimer timer;
    // Sends enough packets that a writer which waits for room in the buffer would be held up well
    // beyond a second.
    for (int i = 0; i < 2000; ++i)
        socket->write(off, 1, "x");
    // True becomes 1, the one status that counts as a failure below.
    return timer.elapsedMs() > 1000;
}

/// The same socket sends to other machines.
TEST(DatagramsDeathTest, DoNotWaitForAMachineThatIsOff)
{
    // Status 2 passes as well, so the test does not fail where the network cannot be made. Running
    // in a child keeps the new network away from the other tests.
    const auto didNotWait = [](int status) { return WIFEXITED(status) && WEXITSTATUS(status) != 1; };
    EXPECT_EXIT(_exit(sendToMachineThatIsOff()), didNotWait, ""); // only root can make a network
}

} // namespace
