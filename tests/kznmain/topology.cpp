/*
 * Checks how a configuration tree becomes the cluster layout and the access rules of listeners.
 * The topology tests call configure, then readStaticTopology, which works on global settings such
 * as numChannels and localAgent, and then inspect getTopology or the error raised. The access
 * tests read single rules, expand named lists that include one another, and ask a message sink
 * which peers it admits. Since the settings are global, flags must be set before the read, and the
 * fixture resets those that would carry over into other tests.
 */
#include "kzn/kznmain/topology.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznmain/farms.h"
#include "kzn/kznmain/options.h"
#include "kzn/kznprotocol/listener.h"
#include "tests/kznmain/configuration.h"
#include <gtest/gtest.h>

namespace {

// This node and others of the network that documentation owns.
std::string servers(unsigned count)
{
    // The local node comes first and the others end in their index, so layout() can turn an
    // address back into its place in the list.
    std::string xml = count ? "<QuirnServerProcess netAddress='127.0.0.1'/>" : "";
    for (unsigned i = 1; i < count; i++)
        xml += "<QuirnServerProcess netAddress='198.51.100." + std::to_string(i) + "'/>";
    return xml;
}

// The nodes of each channel, by their place in the list: "0 2,1 3" for two channels.
std::string layout()
{
    Owned<const ITopologyServer> cluster(getTopology());
    std::string text;
    for (unsigned channel = 1; channel <= numChannels; channel++) {
        text += channel == 1 ? "" : ",";
        for (const SocketEndpoint &agent : cluster->queryAgents(channel)) {
            // The first octet is the top byte: 127 marks this node as 0, and otherwise the last
            // octet is the place.
            uint32_t ip = agent.address.queryIPv4();
            text += (text.empty() || text.back() == ',' ? "" : " ") + std::to_string(ip >> 24 == 127 ? 0 : ip & 0xff);
        }
    }
    return text;
}

class StaticTopology : public testing::Test
{
protected:
    void SetUp() override { localAgent = oneShotQuirn = runOnce = false; }
    // Clears the flags again after the test, as the AccessLists tests do not use this fixture.
    void TearDown() override { SetUp(); }
};

TEST_F(StaticTopology, ASingleQueryOnAMachineOfAClusterDoesAllByItself)
{
    oneShotQuirn = runOnce = true;
    for (const bool haveNodesLocalAgents : {true, false}) {
        localAgent = haveNodesLocalAgents;
        // The two flags take opposite values, so each pass starts with one setting right and, in
        // the second, both have to be changed by the read.
        encryptInTransit = !haveNodesLocalAgents;
        configure("numChannels='1' numDataCopies='2' agentConfig='cyclic'", servers(4));
        readStaticTopology();
        EXPECT_EQ(layout(), "0");
        EXPECT_TRUE(localAgent);
        EXPECT_FALSE(encryptInTransit);
    }
}

TEST_F(StaticTopology, AgentsFollowTheMode)
{
    struct Case
    {
        unsigned nodes;
        const char *attributes, *layout;
    };
    // The channel count is nodes / copies by default, nodes in cyclic mode and nodes *
    // channelsPerNode when overloaded. By default node n serves channel n % channels + 1, so 4
    // nodes with 2 copies give "0 2,1 3". An unknown mode falls back to this, while the cyclic one
    // is recognised despite its capital and the words after it. In cyclic mode the second copy
    // sits cyclicOffset places on, wrapping round: with -1, channel 1 has nodes 0 and 2.
    const Case cases[] = {
        {4, "numDataCopies='2'", "0 2,1 3"},
        {6, "numDataCopies='2' agentConfig='unheard of'", "0 3,1 4,2 5"},
        {2, "numDataCopies='2' agentConfig='Cyclic redundancy'", "0 1,1 0"},
        {3, "numDataCopies='2' slaveConfig='cyclic'", "0 1,1 2,2 0"},
        {3, "numDataCopies='2' agentConfig='cyclic' cyclicOffset='-1'", "0 2,1 0,2 1"},
        {2, "channelsPerNode='2' agentConfig='overloaded'", "0,1,0,1"},
    };
    for (const Case &c : cases) {
        SCOPED_TRACE(c.attributes);
        configure(c.attributes, servers(c.nodes));
        readStaticTopology();
        EXPECT_EQ(layout(), c.layout);
    }
}

TEST_F(StaticTopology, CyclicCopiesHaveTheirLevels)
{
    configure("numDataCopies='2' agentConfig='cyclic'", servers(3));
    readStaticTopology();
    Owned<const ITopologyServer> cluster(getTopology());
    // The layout is "0 1,1 2,2 0": this node is first on channel 1, second on channel 3 and absent
    // from channel 2.
    EXPECT_EQ(cluster->getChannelInfo(1).myReplicationLevel, 0u);
    EXPECT_EQ(cluster->getChannelInfo(3).myReplicationLevel, 1u);
    EXPECT_EQ(cluster->getChannelInfo(2).mySubChannel, NotFound);
    EXPECT_EQ(myAgentEP, SocketEndpoint(IpAddress("127.0.0.1"), uint16_t(kznMulticastPort)));
}

TEST_F(StaticTopology, EveryNodeServesOnEveryFarm)
{
    configure("", servers(2) + "<QuirnFarmProcess port='81'/><QuirnFarmProcess/>");
    readStaticTopology();
    Owned<const ITopologyServer> cluster(getTopology());
    EXPECT_EQ(cluster->queryServers(81).size(), 2u);
    // The farm without a port listens on 9876.
    EXPECT_EQ(cluster->queryServers(9876).size(), 2u);
}

TEST_F(StaticTopology, OneShotRunsInventTheirServers)
{
    oneShotQuirn = true;
    localAgent = true;
    configure("");
    readStaticTopology();
    EXPECT_EQ(numChannels, 1u);
    // The dummy node brings a second channel, which a local agent cannot serve, so localAgent has
    // to be switched off.
    configure("", "<expert addDummyNode='true'/>");
    readStaticTopology();
    EXPECT_EQ(numChannels, 2u);
    EXPECT_FALSE(localAgent);
    Owned<const ITopologyServer> cluster(getTopology());
    EXPECT_EQ(cluster->queryChannels(), (std::vector<unsigned>{1, 2}));
}

TEST_F(StaticTopology, ImpossibleLayoutsStopStartUp)
{
    const std::string twice = servers(1) + "<QuirnServerProcess netAddress='127.0.0.1'/>";
    struct Case
    {
        std::string attributes, children, error;
    };
    const Case cases[] = {
        {"numDataCopies='2'", servers(5),
         "1401: Invalid topology file - numChannels not an integer: 5 machines cannot be divided by numDataCopies (2)"},
        {"numDataCopies='0'", servers(1), "1401: Invalid topology file - numDataCopies should be > 0"},
        {"channelsPerNode='0' agentConfig='overloaded'", servers(1),
         "1401: Invalid topology file - channelsPerNode should be > 0"},
        {"", twice, "1455: Duplicated node 127.0.0.1 in QuirnServerProcess list"},
        {"", "<QuirnServerProcess netAdress='127.0.0.1'/>",
         "1401: Invalid topology file - a QuirnServerProcess has no netAddress"},
        {"", "<QuirnServerProcess netAddress='no such host'/>", "1455: Could not resolve address no such host"},
        {"", "<QuirnServerProcess netAddress='198.51.100.7'/>",
         "1401: Invalid topology file - current node is not in server list: add "},
        {"", "", "1401: Invalid topology file - current node is not in server list"},
    };
    for (const Case &c : cases) {
        configure(c.attributes, c.children);
        // Only the start is compared, as some messages go on with details such as the address to
        // add.
        EXPECT_THAT(errorOf(readStaticTopology), testing::StartsWith(c.error));
    }
    configure("numDataCopies='2'", servers(4));
    // Set after configure and before the read, so that it meets the calculated 4 / 2 = 2 as a
    // conflicting demand.
    numChannels = 4;
    EXPECT_EQ(errorOf(readStaticTopology),
              "1401: Invalid topology file - numChannels calculated at 2 but specified as 4");
    configure("", servers(2));
    localAgent = true;
    EXPECT_EQ(
        errorOf(readStaticTopology),
        "1401: Invalid topology file - localAgent requires single channel (2 channels specified): set numDataCopies to "
        "the number of machines");
}

TEST(AccessLists, ARequestThatCallsItselfBlindGetsNoFurther)
{
    auto allowsBlind = [](const char *rule) {
        return readAccessOptions(*Owned<IPropertyTree>(createPTreeFromXMLString(rule))).allowBlind;
    };
    // Without allowBlind the answer follows allow, which itself defaults to true; an explicit
    // allowBlind overrides it.
    EXPECT_FALSE(allowsBlind("<Access allow='0'/>"));
    EXPECT_TRUE(allowsBlind("<Access/>"));
    EXPECT_TRUE(allowsBlind("<Access allow='0' allowBlind='1'/>"));
}

TEST(AccessLists, IncludedListsExpandInPlace)
{
    // The apostrophe in one name checks that the lookup copes with quotes. The broken lists X, Y,
    // Z and T do not disturb A, as errors arise only for lists that are actually expanded.
    configure("", "<ACL name='A'><Access query='a1'/><Access base=\"B's\"/><Access query='a2'/><Access base='C'/></ACL>"
                  "<ACL name=\"B's\"><Access query='b1'/><Access base='C'/></ACL>"
                  "<ACL name='C'><Access query='c1'/></ACL>"
                  "<ACL name='X'><Access base='Y'/></ACL><ACL name='Y'><Access base='X'/></ACL>"
                  "<ACL name='Z'><Access base='nowhere'/></ACL><ACL name='T'/><ACL name='T'/>");
    auto expand = [](const char *name) {
        Owned<IPropertyTree> out(createPTree("AccessInfo"));
        getAccessList(name, topology.get(), out.get());
        std::string queries;
        for (IPropertyTree &access : eachMatch(*out, "*"))
            queries += std::string(access.queryText("@query")) + " ";
        return queries;
    };
    // The list B's contributes b1 and, through C, c1 before a2 follows. C appears twice without
    // counting as recursion, because it never includes itself.
    EXPECT_EQ(expand("A"), "a1 b1 c1 a2 c1 ");
    EXPECT_EQ(errorOf([&] { expand("X"); }), "1401: Invalid topology file - recursive ACL definition of X");
    EXPECT_EQ(errorOf([&] { expand("T"); }), "1401: Invalid topology file - acl T is defined twice");
    EXPECT_EQ(errorOf([&] { expand("Z"); }), "1401: Invalid topology file - acl nowhere not found");
}

TEST(AccessLists, OpenTheOperatorsPortToNobodyElse)
{
    configure("", "<QuirnServerProcess netAddress='192.0.2.1'/><QuirnServerProcess netAddress='192.0.2.2'/>"
                  "<ACL name='office'><Access ip='198.51.100.7'/></ACL>");
    // The temporary tree lives until the end of this statement, long enough for the options to be
    // read from it.
    FarmOptions farm = readFarmOptions(*Owned<IPropertyTree>(createPTreeFromXMLString("<f aclName='office'/>")));
    farm.role = ListenerRole::operators;
    farm.only = IpAddress("192.0.2.1");
    Owned<IZorvProtocolMsgSink> sink(createQuirnProtocolMsgSink(farm.only, 9886, 1, false, farm.role, farm.only));
    addAccessRules(farm, *sink);
    auto isAllowed = [&](const char *peer) {
        struct final : IRequestText
        {
            const char *text() const override { return "<hello/>"; }
        } request;
        // checkAccess reports a refusal by throwing, so an empty error text means the peer is
        // admitted.
        return errorOf([&] { sink->checkAccess(IpAddress(peer), "hello", request, false); }).empty();
    };
    // The second node is admitted without being in the office list, and the last address, neither
    // node nor listed, is refused.
    EXPECT_TRUE(isAllowed("192.0.2.2")); // a node
    EXPECT_TRUE(isAllowed("198.51.100.7"));
    EXPECT_FALSE(isAllowed("198.51.100.8"));
}

} // namespace
