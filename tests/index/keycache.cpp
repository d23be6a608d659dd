#include "platform/index/indexstats.h"
#include "platform/tree/xml.h"
#include "tests/index/support.h"
#include "tests/kit/plainlogger.h"
#include <map>

namespace {

TEST(KeyCache, ReportsItsLimits)
{
    auto limitOf = [](const char *kind) {
        StringBuffer text("<Metrics>");
        getIndexMetrics(text).append("</Metrics>");
        Owned<IPropertyTree> report(createPTreeFromXMLString(text.text()));
        IPropertyTree *cache = report->findChild("IndexCache", "@kind", kind);
        return cache ? cache->readInt64("@limit", -1) : -1;
    };
    EXPECT_EQ(limitOf("node"), 100 << 20);
    EXPECT_EQ(limitOf("leaf"), 50 << 20);
    EXPECT_EQ(limitOf("blob"), 0);
    setBlobCacheMem(5000000000);
    EXPECT_EQ(limitOf("blob"), 5000000000);
    setBlobCacheMem(0);
    releaseNodeCaches();
    EXPECT_FALSE(releaseNodeCaches());
}

class SmallIndex : public testing::Test
{
protected:
    SmallIndex() : data("bigunsigned4 k; payload: bigunsigned8 p @fileposition")
    {
        for (unsigned i = 0; i < 5000; i++)
            data.rows.push_back({0, 0, char(i >> 8), char(i), 0, 0, 0, 0, 0, 0, 0, 1});
        data.build(directory / "index");
    }
    IKeyIndex *create(unsigned crc, unsigned fileIdx = NotFound)
    {
        Owned<IDelayedFile> file(new DelayedFile(directory / "index"));
        return createKeyIndex((directory / "index").c_str(), crc, file.get(), fileIdx, false, 0);
    }

    TestDirectory directory;
    TestRows data;
};

TEST_F(SmallIndex, IsSharedUntilItIsDropped)
{
    Owned<IKeyIndex> first(create(1)), same(create(1)), other(create(2));
    EXPECT_EQ(first.get(), same.get());
    EXPECT_NE(first.get(), other.get());
    clearKeyStoreCache(false); // it is in use
    same.take(create(1));
    EXPECT_EQ(first.get(), same.get());
    clearKeyStoreCacheEntry((directory / "index").c_str());
    same.take(create(1));
    EXPECT_NE(first.get(), same.get());
    EXPECT_EQ(first->numRows(), data.rows.size()); // its readers go on
}

TEST_F(SmallIndex, TellsAndLoadsWarmNodes)
{
    struct Recorder : CInterfaceOf<ICacheInfoRecorder>
    {
        void noteWarm(unsigned fileIdx, offset_t pos, unsigned len, NodeType type) override
        {
            if (fileIdx == 77)
                nodes[pos] = type;
            EXPECT_EQ(len, 4096u);
        }
        std::map<offset_t, NodeType> nodes;
    };
    auto readOne = [&](IKeyIndex *key) {
        Owned<IKeyManager> manager(createLocalKeyManager(data.record, key, nullptr, true, true));
        manager->sealFilter();
        manager->rewind(false);
        EXPECT_TRUE(manager->nextMatch());
    };
    Recorder before;
    Owned<IKeyIndex> key(create(3, 77));
    readOne(key.get());
    getNodeCacheInfo(before);
    ASSERT_EQ(before.nodes.size(), 2u);
    EXPECT_EQ(before.nodes[4096], NodeLeaf);

    releaseNodeCaches();
    clearKeyStoreCache(true);
    key.take(create(3, 77));
    for (auto [pos, type] : before.nodes)
        EXPECT_TRUE(key->preloadNode(pos, type));
    Recorder after;
    getNodeCacheInfo(after);
    EXPECT_EQ(after.nodes, before.nodes);

    for (offset_t wrong : {offset_t(0), offset_t(100), offset_t(4096 * 1000), offset_t(1) << 50})
        EXPECT_FALSE(key->preloadNode(wrong, NodeLeaf)) << wrong;
    EXPECT_FALSE(key->preloadNode(4096, NodeBlob));
    EXPECT_FALSE(key->preloadNode(4096, NodeBranch));
}

TEST(IndexStats, NotesEachCountOnceAsWhatItCounts)
{
    IndexStats counts;
    counts.seeks = 1;
    counts.bloomSkips = 2;
    counts.caches[BranchCache].hits = 3;
    counts.caches[LeafCache].fetches = 4;
    counts.caches[BlobCache].fetchCycles = 5000;
    SilentLogger logger;
    counts.flush(&logger);
    counts.flush(&logger);

    CRuntimeStatisticCollection expected(allStatistics);
    expected.add(StNumIndexSeeks, 1);
    expected.add(StNumBloomSkips, 2);
    expected.add(StNumNodeCacheHits, 3);
    expected.add(StNumLeafDiskFetches, 4);
    expected.add(StCycleBlobFetchCycles, 5000);
    StringBuffer noted, wanted;
    EXPECT_STREQ(logger.stats.getText(noted).text(), expected.getText(wanted).text());
}

} // namespace
