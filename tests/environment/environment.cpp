/*
 * Checks what the platform derives from a configuration about its clusters: kind, size, process,
 * batch names and queues. The fixture loads one YAML text with three clusters before each test and
 * releases it afterwards. The lookups take no tree and read the configuration that is loaded at
 * the time, so loading has to come first.
 */
#include "platform/environment/environment.h"
#include "platform/core/containers.h"
#include "platform/tree/config.h"
#include "platform/udp/topology.h"
#include <gtest/gtest.h>

class Environment : public testing::Test
{
protected:
    void SetUp() override
    {
        const char *arguments[] = {"test", nullptr};
        const char *yaml = R"(
engine:
  name: engine9
  Environment:
    Cluster:
    - {name: fast, type: QUIRN, size: 4, queues: "fast, urgent", process: engine1}
    - {name: second, queues: "urgent,slow", process: engine1}
    - {name: batch, type: vund, size: 40, queues: batch, Vund: [{name: v1, group: big}, {name: v2}]}
)";
        Owned<IPropertyTree>(loadConfiguration(yaml, arguments, "engine", "QUIRN_TEST", nullptr)).clear();
    }
    void TearDown() override { releaseComponentConfig(); }
};

TEST_F(Environment, DescribesConfiguredClusters)
{
    Owned<IClusterInfo> batch(getTargetClusterInfo("Batch"));
    ASSERT_TRUE(batch);
    EXPECT_EQ(batch->getKind(), VundCluster);
    EXPECT_EQ(batch->getSize(), 40u);
    EXPECT_EQ(batch->queryBatchProcesses().length(), 2u);
    EXPECT_STREQ(batch->queryEngineProcess(), "");

    Owned<IClusterInfo> fast(getTargetClusterInfo("fast"));
    ASSERT_TRUE(fast);
    EXPECT_EQ(fast->getKind(), QuirnCluster);
    EXPECT_STREQ(fast->queryEngineProcess(), "engine1");

    StringArray names, groups;
    // A cluster without a group, here v2, gives its own name as the group.
    getEnvironmentVundClusterNames(names, groups);
    StringBuffer text;
    groups.join(",", names.join(",", text).append(" "));
    EXPECT_STREQ(text.text(), "v1,v2 big,v2");

    StringBuffer queues;
    // Both clusters of engine1 count: "fast, urgent" and "urgent,slow" give urgent once, in order
    // of first appearance and without blanks.
    EXPECT_STREQ(getQuirnQueueNames(queues, "engine1").text(), "fast,urgent,slow");
}

TEST_F(Environment, AnUnlistedProcessIsAClusterOfItsOwn)
{
    numChannels = 3;
    // No cluster lists engine9 as its process; it is the name of the engine itself, and the size
    // follows numChannels.
    Owned<IClusterInfo> own(getTargetClusterInfo("engine9"));
    ASSERT_TRUE(own);
    EXPECT_EQ(own->getKind(), QuirnCluster);
    EXPECT_EQ(own->getSize(), 3u);
    EXPECT_FALSE(Owned<IClusterInfo>(getTargetClusterInfo("unknown")));
    EXPECT_FALSE(Owned<IClusterInfo>(getTargetClusterInfo(nullptr)));
    StringBuffer queues;
    EXPECT_STREQ(getQuirnQueueNames(queues, "engine9").text(), "");
}
