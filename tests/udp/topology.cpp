#include "platform/udp/topology.h"
#include <gtest/gtest.h>

namespace {

SocketEndpoint node(unsigned last, uint16_t port = 8887) { return {IpAddress(0x0A000000 + last), port}; }
ServerIdentifier idOf(unsigned last) { return {0x0A000000 + last}; }

// Three nodes that each serve two channels, this one (10.0.0.2) channel 2 first.
std::vector<QuirnEndpointInfo> makeCyclic()
{
    std::vector<QuirnEndpointInfo> all;
    for (unsigned i = 1; i <= 3; i++)
        all.push_back({QuirnEndpointInfo::QuirnServer, 0, node(i, 9876), 0});
    for (unsigned level = 0; level < 2; level++)
        for (unsigned i = 1; i <= 3; i++)
            all.push_back({QuirnEndpointInfo::QuirnAgent, (i + 2 - level) % 3 + 1, node(i), level});
    return all;
}

class Topology : public testing::Test
{
protected:
    void SetUp() override { myNode = idOf(2); }
    void TearDown() override
    {
        createStaticTopology({}, 0);
        minIbytiDelay = 2;
        initIbytiDelay = 50;
        doIbytiDelay = true;
    }
};

TEST_F(Topology, TellsWhoServesWhat)
{
    Owned<const ITopologyServer> empty(getTopology());
    createStaticTopology(makeCyclic(), 1);
    Owned<const ITopologyServer> topology(getTopology());
    EXPECT_TRUE(empty->queryAgents(1).empty()); // a snapshot stays as it was

    EXPECT_EQ(topology->queryChannels(), (std::vector<unsigned>{1, 2}));
    EXPECT_EQ(topology->queryAgents(1), (SocketEndpointArray{node(1), node(2)}));
    EXPECT_EQ(topology->queryAgents(3), (SocketEndpointArray{node(3), node(1)}));
    ChannelInfo first = topology->getChannelInfo(1), second = topology->getChannelInfo(2),
                other = topology->getChannelInfo(3);
    EXPECT_TRUE(first.mySubChannel == 1 && first.myReplicationLevel == 1 && first.numSubChannels == 2);
    EXPECT_TRUE(second.mySubChannel == 0 && second.myReplicationLevel == 0);
    EXPECT_TRUE(other.mySubChannel == NotFound && other.numSubChannels == 2);
    EXPECT_EQ(getNumAgents(1), 2u);
    for (unsigned unknown : {0u, 4u, 0xFFFFu})
        EXPECT_EQ(getNumAgents(unknown), 0u);

    EXPECT_EQ(topology->queryServers(9876), (SocketEndpointArray{node(1, 9876), node(2, 9876), node(3, 9876)}));
    EXPECT_TRUE(topology->queryServers(1).empty());
    EXPECT_TRUE(topology->isServer(idOf(1)) && topology->isAgent(idOf(3)));
    EXPECT_FALSE(topology->isServer(idOf(4)) || topology->isAgent(idOf(4)) || topology->isAgent(ServerIdentifier()));

    StringBuffer report;
    topology->getReport(report);
    EXPECT_NE(strstr(report.text(), "<Server ep=\"10.0.0.1:9876\"/>"), nullptr);
    EXPECT_NE(strstr(report.text(), "<Agent channel=\"1\" level=\"1\" ep=\"10.0.0.2:8887\" delay=\"50\"/>"), nullptr);
}

// A header has room for seven, and one node's failure must not count for two.
TEST_F(Topology, ListsEachAgentOnceAndAtMostSeven)
{
    std::vector<QuirnEndpointInfo> all;
    for (unsigned i = 0; i < 24; i++)
        all.push_back({QuirnEndpointInfo::QuirnAgent, 1, node(20 - i % 12), i / 12});
    myNode = idOf(9);
    createStaticTopology(all, 0);
    Owned<const ITopologyServer> topology(getTopology());
    EXPECT_EQ(getNumAgents(1), 7u);
    EXPECT_EQ(topology->queryAgents(1).back(), node(14));
    EXPECT_EQ(topology->queryChannels(), std::vector<unsigned>{1});
    EXPECT_EQ(topology->getChannelInfo(1).mySubChannel, NotFound);
}

TEST_F(Topology, SickAgentsAreHardlyWaitedFor)
{
    createStaticTopology(makeCyclic(), 0);
    std::vector<unsigned> delays;
    for (unsigned i = 0; i < 7; i++) {
        delays.push_back(getIbytiDelay(idOf(1)));
        noteNodeSick(idOf(1));
        noteNodeSick(idOf(77)); // nobody's: nothing is kept
    }
    EXPECT_EQ(delays, (std::vector<unsigned>{50, 25, 12, 6, 3, 2, 2}));
    EXPECT_EQ(getIbytiDelay(idOf(3)), 50u);
    EXPECT_EQ(getIbytiDelay(idOf(77)), 50u);
    doIbytiDelay = false;
    EXPECT_EQ(getIbytiDelay(idOf(3)), 0u);
    doIbytiDelay = true;
    noteNodeHealthy(idOf(1));
    EXPECT_EQ(getIbytiDelay(idOf(1)), 50u);
}

TEST(ServerIdentifiers, AreIPv4)
{
    ServerIdentifier id;
    id.setIp(IpAddress("10.1.2.3"));
    EXPECT_EQ(id.netAddress, 0x0A010203u);
    StringBuffer text;
    EXPECT_STREQ(id.getText(text).text(), "10.1.2.3");
    try {
        id.setIp(IpAddress("2001:db8::1"));
        FAIL();
    } catch (IException *e) {
        EXPECT_EQ(e->errorCode(), 3040);
        e->Release();
    }
}

TEST(Settings, ImpossibleOnesAreRefused)
{
    auto codeOf = [](unsigned queue, unsigned sendQueue, unsigned minimum) {
        udpMinSlotsPerSender = minimum;
        int code = 0;
        try {
            sanityCheckUdpSettings(queue, sendQueue, 1, 10737418240);
        } catch (IException *e) {
            code = e->errorCode();
            e->Release();
        }
        udpMinSlotsPerSender = 4;
        return code;
    };
    EXPECT_EQ(codeOf(100, 50, 4), 0);
    EXPECT_EQ(codeOf(0, 50, 4), 3040);
    EXPECT_EQ(codeOf(100, 0, 4), 3040);
    EXPECT_EQ(codeOf(100, 50, 0), 3040);
    EXPECT_EQ(codeOf(100, 50, 65), 3040);
}

} // namespace
