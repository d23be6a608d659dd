/*
 * Gives configurations to the code that reads the options, and checks which values reach the
 * settings, which are refused with what message, and whether file, environment and command line
 * rank as they should. A test puts XML into topology with configure, or YAML with
 * loadConfiguration, and then calls readAll to carry it into the settings. Both topology and the
 * settings are global, so TearDown reads an empty configuration to restore the defaults. findSlip
 * stops earlier: it loads a configuration, checks it against the known options and keeps just the
 * message.
 */
#include "kzn/kznmain/options.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznmain/optiontable.h"
#include "kzn/kznmain/topology.h"
#include "platform/core/clock.h"
#include "platform/observe/log.h"
#include "platform/rowmem/blocks.h"
#include "platform/rowmem/rowmem.h"
#include "platform/threads/cpu.h"
#include "platform/tree/config.h"
#include "platform/tree/optionform.h"
#include "platform/web/websettings.h"
#include "tests/kit/page.h"
#include "tests/kit/references.h"
#include "tests/kznmain/configuration.h"
#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sstream>

namespace {

// All 64 bits are set. As the age of a file this means no expiry; the case of affinity uses the
// same number as a mask.
constexpr uint64_t never = ~uint64_t(0);

class Options : public testing::Test
{
protected:
    void SetUp() override { runOnce = oneShotQuirn = false; }
    void TearDown() override
    {
        // The flags have to be cleared before readAll, because one-shot runs have defaults of
        // their own, such as traceLevel 0, which would otherwise reach the next test.
        runOnce = oneShotQuirn = false;
        configure("");
        readAll();
    }

    // Needs a configuration in topology, and adds its own values to it where the test has given
    // none. A reader that throws ends the sequence, so the settings of the later ones keep their
    // former values. It is static and takes no arguments, so that errorOf can call it by name.
    static void readAll()
    {
        // Small and not locked: the tests need no memory.
        if (!topology->exists("@heapLockMemory"))
            topology->writeBool("@heapLockMemory", false);
        if (!topology->exists("@systemMonitorInterval"))
            topology->writeInt("@systemMonitorInterval", 0);
        readStoreOptions();
        readPlaces();
        readModeOptions();
        readLoggingOptions();
        readOptions();
    }
};

TEST_F(Options, DefaultsStandWithoutAConfiguration)
{
    EXPECT_EQ(numAgentThreads, 30u); // the library's loading alone has set them
    EXPECT_EQ(maxFileAgeNS[LocalFiles], never);
    // max keeps the expected number at 1 even if no processor is reported.
    EXPECT_EQ(parallelAggregate, std::max(1u, queryMachineCpus()));
}

TEST_F(Options, ValuesReachTheirSettings)
{
    // The setting is a function, because it has to be read after readAll, and because the settings
    // differ in type and are brought to one here.
    struct Case
    {
        const char *attributes;
        std::function<uint64_t()> setting;
        uint64_t expected;
    };
    // Numbers outside their range are mostly moved to its nearest end, as 25 to 19 for
    // adjustBGThreadNiceValue, while traceLevel turns even -1 into 100. slaveThreads counts only
    // where agentThreads is absent or empty. An expiry in milliseconds becomes nanoseconds, 1500
    // to 1500000000, and both 0 and 4294967295 mean never. A maximum of 10 remote files gives a
    // minimum of 5. The time for dynPriorityAdjustTime passes through processor cycles, so half a
    // millisecond is added to round it to the nearest.
    const Case cases[] = {
        {"traceLevel='250'", [] { return traceLevel.load(); }, 100},
        {"traceLevel='-1'", [] { return traceLevel.load(); }, 100},
        {"TRACELEVEL='7'", [] { return traceLevel.load(); }, 7},
        {"", [] { return traceLevel.load(); }, 1},
        {"slaveThreads='4'", [] { return numAgentThreads.get(); }, 4},
        {"slaveThreads='4' agentThreads='6'", [] { return numAgentThreads.get(); }, 6},
        {"slaveThreads='4' agentThreads=''", [] { return numAgentThreads.get(); }, 4},
        {"localFilesExpire='0'", [] { return maxFileAgeNS[LocalFiles].get(); }, never},
        {"localFilesExpire='1500'", [] { return maxFileAgeNS[LocalFiles].get(); }, 1500000000},
        {"localFilesExpire='4294967295'", [] { return maxFileAgeNS[LocalFiles].get(); }, never},
        {"maxRemoteFilesOpen='10'", [] { return minFilesOpen[RemoteFiles].get(); }, 5},
        {"adjustBGThreadNiceValue='25'", [] { return uint64_t(adjustBGThreadNiceValue); }, 19},
        {"adjustBGThreadNiceValue='-3'", [] { return uint64_t(adjustBGThreadNiceValue); }, 0},
        {"backgroundCopyClass='IDLE'", [] { return uint64_t(backgroundCopyClass); }, 3},
        {"backgroundCopyPrio='9'", [] { return uint64_t(backgroundCopyPrio); }, 7},
        {"lazyOpen='smart' restarts='2'", [] { return lazyOpen.get(); }, true},
        {"restarts='0'", [] { return lazyOpen.get(); }, false},
        {"lazyOpen='false' restarts='2'", [] { return lazyOpen.get(); }, false},
        {"lazyOpen='true'", [] { return lazyOpen.get(); }, true},
        {"agentThreads='1000000'", [] { return numAgentThreads.get(); }, 5000},
        {"parallelQueryLoadThreads='0'", [] { return parallelQueryLoadThreads.get(); }, 1},
        {"initIbytiDelay='70'", [] { return IBYTIbufferLifetime.get(); }, 70},
        {"multicastTTL='300'", [] { return uint64_t(multicastTTL); }, 255},
        {"multicastTTL='-2'", [] { return uint64_t(multicastTTL); }, 1},
        {"udpFlowAckTimeout='0'", [] { return udpFlowAckTimeout; }, 5},
        {"localAgent='yes' encryptInTransit='true'", [] { return encryptInTransit.get(); }, false},
        {"fieldTranslationEnabled='alwaysdisk'", [] { return uint64_t(fieldTranslationEnabled.get()); }, 3},
        {"sinkMode='sequential'", [] { return uint64_t(defaultSinkMode.get()); }, 2},
        {"defaultStripLeadingWhitespace='off'", [] { return defaultXmlReadFlags.get(); }, 0},
        {"dynPriorityAdjustTime='5'", [] { return (cyclesToNs(dynPriorityAdjustCycles) + 500000) / 1000000; }, 5},
        {"affinity='18446744073709551615'", [] { return startupOptions.affinity; }, never},
        {"mtuPayload='1500' totalMemoryLimit='64M'", [] { return uint64_t(mtu_size); }, 1500},
        {"jumboFrames='1'", [] { return uint64_t(mtu_size); }, 9000},
    };
    for (const Case &c : cases) {
        // Adds the attributes to the message of a failure, which would otherwise show just two
        // numbers.
        SCOPED_TRACE(c.attributes);
        // Replaces the whole configuration, so no attribute of the case before remains. The empty
        // case after TRACELEVEL='7' relies on this: it has to find the default 1 again.
        configure(c.attributes);
        readAll();
        EXPECT_EQ(c.setting(), c.expected);
    }
}

TEST_F(Options, OneShotRunsAreQuietAndLocal)
{
    // The flags have to be set before readAll, which picks other defaults because of them.
    runOnce = oneShotQuirn = true;
    configure("copyResources='true' useRemoteResources='false'");
    readAll();
    EXPECT_EQ(traceLevel, 0u);
    EXPECT_FALSE(isLoggingToStdErr());
    EXPECT_FALSE(startupOptions.updateSecretsInBackground);
    EXPECT_EQ(socketCheckInterval, 0u);
    // The configuration asks for the opposite of both values, so a one-shot run overrides even
    // what is given explicitly.
    EXPECT_FALSE(copyResources);
    EXPECT_TRUE(useRemoteResources);
    EXPECT_STREQ(startupOptions.format.get(), "ascii");
}

TEST_F(Options, BadValuesStopStartUpAndAreNamed)
{
    struct Case
    {
        const char *attributes, *children, *error;
    };
    // Unlike the numbers in ValuesReachTheirSettings, these values stop the start. 1399 and 9001
    // lie just outside the range of mtuPayload. 5000000000 does not fit into 32 bits and is
    // reported as no whole number. 20000 for minLocalFilesOpen collides with a maximum that the
    // case does not give, so the default is compared too. 400 is refused for the lack of a unit,
    // since it would mean bytes.
    const Case cases[] = {
        {"minLocalFilesOpen='20000'", "",
         "1401: Invalid settings - minLocalFilesOpen should be less than maxLocalFilesOpen"},
        {"maxRemoteFilesOpen='5' minRemoteFilesOpen='6'", "",
         "1401: Invalid settings - minRemoteFilesOpen should be less than maxRemoteFilesOpen"},
        {"mtuPayload='1399'", "", "1401: Invalid settings - mtuPayload should be between 1400 and 9000"},
        {"mtuPayload='9001'", "", "1401: Invalid settings - mtuPayload should be between 1400 and 9000"},
        {"channels='1,1x'", "", "1413: Invalid channel specification 1,1x"},
        {"channels='1:'", "", "1413: Invalid channel specification 1:"},
        {"", "<UserMetric name='slow'/>", "1413: Invalid UserMetric element in topology file - name or regex missing"},
        {"preferredSubnet='here'", "", "1413: Error setting preferred subnet here mask 255.255.255.0"},
        {"agentThreads='many'", "", "1401: Invalid settings - agentThreads should be a whole number, not 'many'"},
        {"maxBlockSize='10MB'", "", "1401: Invalid settings - maxBlockSize should be a whole number, not '10MB'"},
        {"readTimeout='5000000000'", "",
         "1401: Invalid settings - readTimeout should be a whole number, not '5000000000'"},
        {"slaveThreads='x'", "", "1401: Invalid settings - slaveThreads should be a whole number, not 'x'"},
        {"useHardLink='maybe'", "", "1401: Invalid settings - useHardLink should be true or false, not 'maybe'"},
        {"totalMemoryLimit='lots'", "",
         "1401: Invalid settings - totalMemoryLimit should be a size such as 500M or 4G, not 'lots'"},
        {"fieldTranslationEnabled='some'", "", "1401: Invalid settings - fieldTranslationEnabled should not be 'some'"},
        {"totalMemoryLimit='400'", "",
         "1401: Invalid settings - totalMemoryLimit should be a size such as 400M, but 400 are bytes"},
        {"defaultLowPriorityTimeLimit='-5'", "",
         "1401: Invalid settings - defaultLowPriorityTimeLimit should be 0 or more, not -5"},
        {"defaultMemoryLimit='-5'", "", "1401: Invalid settings - defaultMemoryLimit should be 0 or more, not -5"},
        {"port='70000'", "", "1401: Invalid settings - port should be between 0 and 65535, not 70000"},
        {"agentThreads='0'", "", "1401: Invalid settings - agentThreads should be 1 or more, not 0"},
    };
    for (const Case &c : cases) {
        configure(c.attributes, c.children);
        // Compares the whole message with its code, so the text shown to the operator cannot
        // change unnoticed.
        EXPECT_EQ(errorOf(readAll), c.error);
    }
}

TEST_F(Options, RowMemoryIsCappedByTheResources)
{
    struct Case
    {
        const char *attributes, *children;
        uint64_t limit;
    };
    // Three quarters of the resources are the upper limit: 1073741824 * 3 / 4 = 805306368. An
    // explicit 100M lies below that and stands. Without resources for the whole, server='true'
    // selects serverResources, 200M giving 150M, and otherwise channelResources count, 400M giving
    // 300M. In the last case the 800M for the whole go before the 200M and give 600M.
    const Case cases[] = {
        {"", "", 1073741824},
        {"", "<resources memory='1073741824'/>", 805306368},
        {"totalMemoryLimit='100M'", "<resources memory='1G'/>", 100 << 20},
        {"", "<serverResources memory='200M'/><channelResources memory='400M'/>", 300 << 20},
        {"server='true'", "<serverResources memory='200M'/><channelResources memory='400M'/>", 150 << 20},
        {"server='true'", "<resources memory='800M'/><serverResources memory='200M'/>", 600 << 20},
    };
    for (const Case &c : cases) {
        SCOPED_TRACE(c.children);
        configure(c.attributes, c.children);
        readAll();
        EXPECT_EQ(quirnmem::getTotalMemoryLimit(), c.limit);
    }
}

TEST_F(Options, DataBlocksHoldAWholeDatagram)
{
    // The second number is half the size of a block. A payload of 2048 just fits into a block of 2
    // * 1024, whereas 2049 needs 4096 and so the alignment 2048. Likewise 4097 leads to blocks of
    // 8192, and 9000 to blocks of 16384.
    const std::pair<const char *, size32_t> cases[] = {{"", 1024},     {"1400", 1024}, {"2048", 1024},
                                                       {"2049", 2048}, {"4097", 4096}, {"9000", 8192}};
    for (auto [payload, alignment] : cases) {
        configure(std::string("mtuPayload='") + payload + "'");
        readAll();
        EXPECT_EQ(quirnmem::DATA_ALIGNMENT_SIZE, alignment * 2) << payload;
    }
}

TEST_F(Options, ListsAndElements)
{
    // The lists hold a blank after the comma, a name given twice, a cluster without a name and one
    // without a priority.
    configure(
        "channels='1, 2:1' querySets='sales,stock, sales' resolveLocally='false' certificateFileName='c.pem'",
        "<PreferredCluster name='near' priority='-5'/><PreferredCluster priority='1'/><PreferredCluster name='far'/>"
        "<UserMetric name='slow' regex='SLOW'/><logging disabled='true'/>");
    readAll();
    // A channel without a second number gets 0, so "1, 2:1" becomes {1, 0} and {2, 1}.
    EXPECT_EQ(agentChannels, (std::vector<std::pair<unsigned, unsigned>>{{1, 0}, {2, 1}}));
    StringBuffer sets;
    EXPECT_STREQ(allQuerySetNames.join("|", sets).text(), "sales|stock");
    // The cluster without a name is dropped, and the one without a priority gets 100.
    EXPECT_EQ(preferredClusters, (std::map<std::string, int>{{"near", -5}, {"far", 100}}));
    EXPECT_EQ(startupOptions.userMetrics, (decltype(startupOptions.userMetrics){{"slow", "SLOW"}}));
    EXPECT_STREQ(clientCert->certificate.get(), "c.pem");
    // Reading the options also writes to topology: the configuration said true here.
    EXPECT_FALSE(topology->readBool("logging/@disabled"));
    EXPECT_FALSE(topology->readBool("@resolveLocally"));

    configure("pilkServers='store1'");
    readAll();
    // The default passed here is true, so false can come only from a value that readAll has
    // written because of pilkServers. In the next step, without pilkServers, it has to write true.
    EXPECT_FALSE(topology->readBool("@resolveLocally", true));
    configure("");
    readAll();
    EXPECT_TRUE(topology->readBool("@resolveLocally"));
}

TEST_F(Options, DirectoriesComeFromTheConfiguration)
{
    // A configuration loaded this way is also released with releaseComponentConfig at the end, as
    // in the other tests that call loadConfiguration.
    topology.take(loadConfiguration("quirn:\n  queryDir: /srv/own\n", nullptr, "quirn", nullptr, nullptr));
    readAll();
    releaseComponentConfig();
    // The query directory gets a closing slash, which the spill directory below does not have.
    EXPECT_STREQ(queryDirectory.text(), "/srv/own/");
    EXPECT_STREQ(spillDirectory.text(), "/srv/spill");
}

TEST_F(Options, CommandLineWinsOverEnvironmentOverFile)
{
    const char *yaml = "version: \"1.0\"\nquirn:\n  agentThreads: 1\n  serverThreads: 1\n  maxLockAttempts: 1\n"
                       "  expert:\n    testAgentFailure: 1\n";
    // Names on the command line match regardless of case, and a dot leads into a section.
    const char *argv[] = {"quirn", "--AGENTthreads=3", "--expert.testAgentFailure=4", nullptr};
    setenv("QUIRN_agentThreads", "2", 1);
    setenv("QUIRN_serverThreads", "2", 1);
    topology.take(loadConfiguration(yaml, argv, "quirn", "QUIRN", "/nonexistent/QuirnTopology.xml"));
    // The tree has been built by now, so the variables can go before later tests load a
    // configuration with the same prefix.
    unsetenv("QUIRN_agentThreads");
    unsetenv("QUIRN_serverThreads");
    readAll();
    // agentThreads stands in all three places and takes 3 from the command line. serverThreads
    // stands in the file and the environment and takes 2, and maxLockAttempts keeps the 1 of the
    // file.
    EXPECT_EQ(numAgentThreads, 3u);
    EXPECT_EQ(numServerThreads, 2u);
    EXPECT_EQ(maxLockAttempts, 1u);
    EXPECT_EQ(testAgentFailure, 4u);
    releaseComponentConfig();
}

TEST_F(Options, FarmsChooseProtocolAndIssuer)
{
    // The first farm gives its port by another name, servicePort, and leaves the rest to the
    // defaults. The second sets its own values.
    configure("serverThreads='12'",
              "<QuirnFarmProcess servicePort='81'/><QuirnFarmProcess port='0' protocol='ssl' "
              "public='false' numThreads='3'><trusted_peers>a,b</trusted_peers></QuirnFarmProcess>");
    // readFarmOptions gets just the element of the farm, so the 12 threads from serverThreads have
    // to be in the settings before it is called.
    readAll();
    // The index in the path counts from 1.
    FarmOptions plain = readFarmOptions(*topology->queryChild("QuirnFarmProcess[1]"));
    EXPECT_EQ(plain.port, 81u);
    EXPECT_EQ(plain.numThreads, 12u);
    EXPECT_FALSE(plain.tls);
    EXPECT_STREQ(plain.protocol.get(), "native");
    FarmOptions secure = readFarmOptions(*topology->queryChild("QuirnFarmProcess[2]"));
    EXPECT_EQ(secure.port, 0u);
    EXPECT_EQ(secure.numThreads, 3u);
    EXPECT_TRUE(secure.tls);
    // The farm is not public, which makes "local" the issuer of its certificate.
    EXPECT_STREQ(secure.issuer.get(), "local");
    EXPECT_STREQ(secure.trustedPeers.get(), "a,b");
}

TEST_F(Options, CommandsHaveAPortOfTheirOwnIfOneFarmIsNotPublic)
{
    // A farm with public='0' and no port takes one that is 10 above the first farm for clients: 5
    // gives 15. Port 0 offers nothing to count from, so the default 9876 gives 9886. From 65530
    // the sum would pass 65535, so 10 is subtracted instead, which gives 65520. Once there is such
    // a farm, the others serve clients alone and no longer everybody.
    const struct
    {
        const char *farms, *found;
    } cases[] = {
        {"<QuirnFarmProcess/>", "9876 for all"},
        {"<QuirnFarmProcess port='0'/><QuirnFarmProcess port='5'/>", "0 for all, 5 for all"},
        {"<QuirnFarmProcess port='5'/><QuirnFarmProcess public='0'/><QuirnFarmProcess port='0'/>",
         "5 for clients, 15 for operators at 127.0.0.1, 0 for clients"},
        {"<QuirnFarmProcess port='0'/><QuirnFarmProcess public='0'/>",
         "0 for clients, 9886 for operators at 127.0.0.1"},
        {"<QuirnFarmProcess port='8' public='0'/><QuirnFarmProcess port='65530'/><QuirnFarmProcess public='0'/>",
         "8 for operators at 127.0.0.1, 65530 for clients, 65520 for operators at 127.0.0.1"},
    };
    for (auto &c : cases) {
        configure("", c.farms);
        readAll();
        StringBuffer found;
        for (const FarmOptions &farm : readFarms(*topology)) {
            found.append(found.isEmpty() ? "" : ", ").append(farm.port);
            found.append(farm.role == ListenerRole::everybody ? " for all"
                         : farm.role == ListenerRole::clients ? " for clients"
                                                              : " for operators at ");
            // Adds nothing for the other roles, so an address in their text would show up as a
            // difference.
            farm.only.getText(found);
        }
        EXPECT_STREQ(found.text(), c.found) << c.farms;
    }
    // A node whose one farm is for operators would have nowhere to take queries, so it is refused.
    configure("", "<QuirnFarmProcess port='5' public='0'/>");
    readAll();
    EXPECT_THAT(errorOf([] { readFarms(*topology); }), testing::HasSubstr("no listener for clients"));
    configure("", "<QuirnServerProcess netAddress='192.0.2.1'/><QuirnServerProcess netAddress='127.0.0.5'/>"
                  "<QuirnFarmProcess/><QuirnFarmProcess public='0'/>");
    readAll();
    EXPECT_EQ(readFarms(*topology)[1].only, IpAddress("127.0.0.5")); // where the other node finds this one
}

TEST_F(Options, SingleValuesAndListsMeanTheSame)
{
    // The first case gives single values as attributes and the second gives repeated elements.
    // Both have to end up as the same text, "a,b".
    const struct
    {
        const char *attributes, *elements, *farm;
    } cases[] = {
        {"debugPermitted='0' tokenHosts='a,b' preload='none'", "", "<QuirnFarmProcess trusted_peers='a,b'/>"},
        {"",
         "<debugPermitted>0</debugPermitted><tokenHosts>a</tokenHosts><tokenHosts>b</tokenHosts><preload>none"
         "</preload>",
         "<QuirnFarmProcess><trusted_peers>a</trusted_peers><trusted_peers>b</trusted_peers></QuirnFarmProcess>"},
    };
    for (auto &c : cases) {
        configure(c.attributes, (std::string(c.elements) + c.farm).c_str());
        readAll();
        EXPECT_FALSE(debugPermitted);
        // In the second case tokenHosts came as elements, so finding it as an attribute shows that
        // readAll has folded the list into one.
        EXPECT_STREQ(topology->queryText("@tokenHosts"), "a,b");
        EXPECT_STREQ(topology->queryText("preload"), "none");
        EXPECT_STREQ(readFarmOptions(*topology->queryChild("QuirnFarmProcess")).trustedPeers.get(), "a,b");
    }
}

TEST_F(Options, AnEmptyListNamesNobody)
{
    // The leading blank belongs to the YAML: "tokenHosts:" has to be followed by one before its
    // value.
    for (const char *empty : {" []", " ''"}) {
        const std::string yaml = std::string("quirn:\n  tokenHosts:") + empty +
                                 "\n  QuirnFarmProcess:\n    - trusted_peers:" + empty +
                                 "\n  ACL:\n    - name: clients\n      Access:" + empty + "\n";
        topology.take(loadConfiguration(yaml.c_str(), nullptr, "quirn", nullptr, nullptr));
        readAll();
        // EXPECT_STREQ tells an empty text from a null pointer. The list thus counts as given,
        // with nobody in it, and not as left out.
        EXPECT_STREQ(topology->queryText("@tokenHosts"), "") << yaml;
        // Keeps the text in an object of its own, because the FarmOptions it comes from ends with
        // this statement.
        const StringAttr trusted = readFarmOptions(*topology->queryChild("QuirnFarmProcess")).trustedPeers;
        EXPECT_STREQ(trusted.get(), "") << yaml;
        Owned<IPropertyTree> rules(createPTree("AccessInfo"));
        // A list of access rules that is empty must stop the start, since it says neither whom to
        // let in nor whom to keep out.
        EXPECT_EQ(errorOf([&] { getAccessList("clients", topology.get(), rules.get()); }),
                  "1401: Invalid topology file - acl clients has no Access statements");
    }
    releaseComponentConfig();
}

/// Returns the message about a configuration of a node, or an empty text if a node can start with it.
std::string findSlip(const std::string &yaml, const char *argument = nullptr)
{
    // Without an argument the second entry is null and already ends the list.
    const char *arguments[] = {"quirn", argument, nullptr};
    const std::string message = errorOf([&] {
        // The tree is released at once, as only the message matters. The prefix QUIRN_SLIP keeps
        // variables meant for a node, which begin with QUIRN_ alone, from being read as options
        // here.
        Owned<IPropertyTree>(
            loadConfiguration(yaml.c_str(), arguments, "quirn", "QUIRN_SLIP", nullptr, &queryOptionForm()));
    });
    // Comes after errorOf, so it happens whether or not the configuration was refused.
    releaseComponentConfig();
    return message;
}

TEST_F(Options, WhatWasNotUnderstoodIsRefused)
{
    const struct
    {
        const char *yaml, *message;
    } slips[] = {
        {"  ACL:\n    - name: a\n      Access:\n        - allow:false\n",
         "line 5, column 11: write \"allow: false\", with a space after the colon"},
        {"  localAgent: true\n  encryptInTransit:true\n",
         "line 3, column 3: write \"encryptInTransit: true\", with a space"},
        {"  localAgent: true\nencryptInTransit: true\n", "line 3, column 1: encryptInTransit is ignored here"},
        {"  localAgent: true\nqiurn:\n  traceLevel: 1\n", "there is no section qiurn"},
        {"  localAgent: true\nencryptInTransit:true\n", "write \"encryptInTransit: true\", below quirn:"},
        {"  QuirnFarmProcess:\n    - aclName:\n", "line 3, column 7: aclName has no value"},
        {"  tokenHosts:\n", "tokenHosts has no value"},
        {"  ACL:\n", "ACL has no value"},
        {"  querySets: [~]\n", "an entry of querySets is empty"},
        {"  QuirnFarmProcess:\n    - port: 1\n    -\n", "line 3, column 5: an entry of QuirnFarmProcess is empty"},
        {"  QuirnFarmProcess:\n    - port\n", "an entry of QuirnFarmProcess has to consist of options"},
        {"  numThreads: 4\n", "numThreads belongs below QuirnFarmProcess"},
        {"  storeBackend: postgres\n", "storeBackend belongs below expert"},
        {"  QuirnFarmProcess:\n    - querySets: a\n", "querySets does not belong below QuirnFarmProcess"},
        {"  pilkServer: a\n  sometning: b\n", "line 2, column 3: there is no option pilkServer; did you mean "
                                              "pilkServers?\n  line 3, column 3: there is no option sometning"},
        {"  Directories:\n    spil: /srv\n", "there is no option spil; did you mean spill?"},
        {"  Directories: /srv\n", "Directories has to be followed by lines with its options"},
        {"  expert:\n    - storeBackend: postgres\n", "expert has to be followed by lines with its options"},
        {"  traceLevel:\n    all: 1\n", "traceLevel has to be a value"},
        {"  querySets:\n    - name: a\n", "an entry of querySets has to be a text"},
        {"  useHardLink: maybe\n", "line 2, column 3: useHardLink should be true or false, not 'maybe'"},
        {"  QuirnFarmProcess:\n    - numThreads: -5\n", "line 3, column 7: numThreads should be 0 or more, not '-5'"},
        {"  traceLimit: -1\n", "line 2, column 3: traceLimit should be 0 or more, not '-1'"},
        {"  coresPerQuery: 3000000000\n", "coresPerQuery should be between -2147483648 and 2147483647"},
        {"  PreferredCluster:\n    - priority: high\n", "priority should be a whole number, not 'high'"},
        {"  storage:\n    Plane:\n      - default: ture\n", "default should be true or false, not 'ture'"},
        {"  dataPort: 70000\n", "dataPort should be between 0 and 65535"},
    };
    for (const auto &slip : slips)
        EXPECT_THAT(findSlip(std::string("quirn:\n") + slip.yaml), testing::HasSubstr(slip.message)) << slip.yaml;

    // A misspelt name brings a suggestion, while a wrong number of dashes brings the form to write
    // instead. A section cannot take a value itself.
    const std::pair<const char *, const char *> arguments[] = {
        {"--traceLevl=1", "the command line: there is no option traceLevl; did you mean traceLevel?"},
        {"-blindLogging=true", "write --blindLogging=true"},
        {"blindLogging=true", "write --blindLogging=true"},
        {"--expert=1", "expert is a section"},
        {"--dataPort=x", "dataPort should be a whole number, not 'x'"},
        {"--expert.perftrac=1", "there is no option perftrac; did you mean perftrace?"},
    };
    for (const auto &[argument, message] : arguments)
        EXPECT_THAT(findSlip("quirn:\n", argument), testing::HasSubstr(message));
    // Here the variable has the exact spelling of the option, so its value is checked like one in
    // the file.
    setenv("QUIRN_SLIP_dataPort", "x", 1);
    EXPECT_THAT(findSlip("quirn:\n"), testing::HasSubstr("the environment: dataPort should be a whole number"));
    unsetenv("QUIRN_SLIP_dataPort");

    setenv("QUIRN_SLIP_PORTS", "1 2", 1); // these may be for other programs
    setenv("QUIRN_SLIP_STORAGE", "/srv", 1);
    setenv("QUIRN_SLIP_SERVICE_PORT", "1", 1);
    setenv("QUIRN_SLIP_DATA_PORT", "tcp://10.0.0.1:80", 1);
    EXPECT_EQ(findSlip("quirn:\n  expert:\n    # all lines of the section are comments\n  preload: [a, b]\n"
                       "  trusted: 1\n  traceSpans: yes\n  slaveThreads: 4\n  traceHttp: true\n  ACL: []\n"
                       "  QuirnFarmProcess: {port: 5, trusted_peers: [a, b]}\n  storage: {Plane: [{name: a}]}\n"
                       "x-others: {port: 5}\n",
                       "value"),
              "3014: Configuration error in the built-in defaults: line 5, column 3: there is no option trusted");
    for (const char *name :
         {"QUIRN_SLIP_PORTS", "QUIRN_SLIP_STORAGE", "QUIRN_SLIP_SERVICE_PORT", "QUIRN_SLIP_DATA_PORT"})
        unsetenv(name);
}

/// Steps of a path to an attribute, joined as one of the forms has it.
std::string joinSteps(const std::string &path, const char *separator)
{
    // Drops each "@" and replaces each slash. QuirnFarmProcess/@port becomes QuirnFarmProcess.port
    // with a dot, and "QuirnFarmProcess: {port" with ": {", whose braces the caller has to close.
    std::string joined;
    for (char c : path)
        if (c == '/')
            joined += separator;
        else if (c != '@')
            joined += c;
    return joined;
}

TEST_F(Options, CanBeGivenInEveryForm)
{
    // Goes through the table itself, so a new option is covered without a change here.
    for (const OptionGroup &group : optionTable)
        for (const Option &option : group.options) {
            std::string path = option.name;
            if (group.step == OptionStep::Access || path.find('@') == path.npos)
                continue; // lists and elements
            // The names in this group are relative to a farm, so the path from the root needs the
            // step in front.
            if (group.step == OptionStep::Farm)
                path = "QuirnFarmProcess/" + path;
            // joinSteps opens one brace for each slash, so as many are added behind the two that
            // close the fixed part. QuirnFarmProcess/@port has one slash and ends with three
            // braces. In the environment two underscores separate the steps.
            const std::string yaml = "{version: '1.0', quirn: {" + joinSteps(path, ": {") + ": 7}}" +
                                     std::string(size_t(std::count(path.begin(), path.end(), '/')), '}'),
                              argument = "--" + joinSteps(path, ".") + "=7",
                              variable = "QUIRN_" + joinSteps(path, "__");
            const char *const plain[] = {"quirn", nullptr}, *const given[] = {"quirn", argument.c_str(), nullptr};
            auto read = [&](const char *text, const char *const *arguments) {
                Owned<IPropertyTree> config(
                    loadConfiguration(text, arguments, "quirn", "QUIRN", nullptr, &queryOptionForm()));
                const char *value = config->queryText(path.c_str());
                // A std::string cannot be made from a null pointer, and "nothing" shows in the
                // failure that the option did not arrive.
                return std::string(value ? value : "nothing");
            };
            EXPECT_EQ(read(yaml.c_str(), plain), "7") << yaml;
            EXPECT_EQ(read(nullptr, given), "7") << argument;
            setenv(variable.c_str(), "7", 1);
            // The file and the command line are left out here, so the 7 can come only from the
            // variable, which is removed before the next option.
            EXPECT_EQ(read(nullptr, plain), "7") << variable;
            unsetenv(variable.c_str());
        }
    releaseComponentConfig();
}

TEST_F(Options, AccessStatementsThatMightLetOthersInAreRefused)
{
    // Passing over what is not understood could turn a rule around: with alow='0' ignored, a
    // statement meant to deny would no longer say so. The other cases put an address into an
    // element, give two queries in one statement, and use a word that is no truth value.
    for (const char *wrong : {"<Access alow='0'/>", "<Access allow='0'><ip>10.1.2.3</ip></Access>",
                              "<Access><query>a</query><query>b</query></Access>", "<Access allow='deny'/>"}) {
        Owned<IPropertyTree> statement(createPTreeFromXMLString(wrong));
        EXPECT_NE(errorOf([&] { readAccessOptions(*statement); }), "") << wrong;
    }
}

TEST_F(Options, ReferenceIsUpToDate)
{
    StringBuffer current;
    // The text is made from the options themselves, so a change to them has to be carried into
    // docs/options.md before this test passes again.
    describeOptions(current);
    expectPart("docs/options.md", current.text());
}

} // namespace
