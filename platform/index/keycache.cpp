/*
 * Holds the settings of the index code and acts on the node caches as a whole: it sets their
 * limits, empties them and reports on them. Functions that concern files also visit the open keys,
 * because a file can hold branches of its own outside the shared caches. A key without an open
 * file is passed over.
 */
#include "platform/index/keycache.h"
#include "platform/index/openkey.h"
#include "platform/index/settings.h"
#include "platform/observe/log.h"
#include "platform/tree/tree.h"
#include <algorithm>

using namespace keyfile;

IndexSettings indexSettings;
std::atomic<bool> linuxYield{false};
std::atomic<bool> useMemoryMappedIndexes{false};
std::atomic<bool> flushKeyvexCacheOnOOM{true};
std::atomic<uint64_t> nodesLoaded{0};

void setNodeCacheMem(uint64_t bytes) { nodeCaches[BranchCache].setLimit(bytes); }
void setLeafCacheMem(uint64_t bytes) { nodeCaches[LeafCache].setLimit(bytes); }
void setBlobCacheMem(uint64_t bytes) { nodeCaches[BlobCache].setLimit(bytes); }
void setKeyIndexCacheSize(unsigned keys) { indexSettings.maxOpenKeys = keys; }
void setNodeFetchThresholdNs(int64_t ns) { indexSettings.nodeFetchThresholdNs = ns; }

void setIndexWarningThresholds(const IPropertyTree *config)
{
    // A negative value becomes 0 before the conversion; otherwise -1 would turn into 4294967295.
    indexSettings.maxSeeksPerMatch = unsigned(std::max(config->readInt("expert/@maxSeeksPerMatch"), 0));
}

// Returns whether anything was released. `|=` evaluates its right side even if `any` is already
// true, so the first success doesn't spare the other caches and files.
bool releaseNodeCaches()
{
    bool any = false;
    for (NodeCache &cache : nodeCaches)
        any |= cache.clear();
    forEachOpenKey([&any](OpenKey &key) {
        if (KeyFile *file = key.queryOpenFile())
            any |= file->dropBranches();
    });
    return any;
}

void noticeChangedIndexes()
{
    forEachOpenKey([](OpenKey &key) {
        if (KeyFile *file = key.queryOpenFile())
            file->noticeChange();
    });
}

void getNodeCacheInfo(ICacheInfoRecorder &recorder)
{
    // Has to be in the order of `nodeCaches`, as both are read with the same index.
    static constexpr NodeType types[] = {NodeBranch, NodeLeaf, NodeBlob};
    for (unsigned i = 0; i < NumNodeCaches; i++)
        nodeCaches[i].forEachNode([&](const NodeCache::Slot &slot) {
            // The low 32 bits of the id are the node's number: number 3 with 8192 bytes gives
            // offset 24576. The product is made in 64 bits, so large files don't overflow it.
            // Slots without a file index are left out.
            if (slot.fileIdx != NotFound)
                recorder.noteWarm(slot.fileIdx, uint64_t(uint32_t(slot.id)) * slot.bytes, slot.bytes, types[i]);
        });
    forEachOpenKey([&recorder](OpenKey &key) {
        if (KeyFile *file = key.queryOpenFile())
            file->reportWarm(recorder);
    });
}

// "blocked" is always 0, because no thread waits for a node that another one reads.
StringBuffer &getIndexMetrics(StringBuffer &out)
{
    // Readers add their hits and misses in `IndexStats::flush`, so counts that they still hold are
    // missing here.
    for (const NodeCache &cache : nodeCaches)
        out.append(" <IndexCache kind='")
            .append(cache.kind)
            .append("' bytes='")
            .append(cache.bytes.load())
            .append("' limit='")
            .append(cache.limit.load())
            .append("' nodes='")
            .append(cache.nodes.load())
            .append("' hits='")
            .append(cache.hits.load())
            .append("' misses='")
            .append(cache.misses.load())
            .append("' blocked='0'/>\n");
    return out;
}

// Only the running counts restart. Bytes, nodes and limits describe what the caches hold now, so
// they stay.
void resetIndexMetrics()
{
    for (NodeCache &cache : nodeCaches) {
        cache.hits.clear();
        cache.misses.clear();
    }
}

void logCacheState()
{
    for (const NodeCache &cache : nodeCaches)
        DBGLOG("Index cache %s: %llu of %llu bytes, %llu nodes, %llu hits, %llu misses", cache.kind,
               (unsigned long long)cache.bytes, (unsigned long long)cache.limit, (unsigned long long)cache.nodes,
               (unsigned long long)cache.hits.load(), (unsigned long long)cache.misses.load());
}
