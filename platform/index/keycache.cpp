#include "platform/index/keycache.h"
#include "platform/index/settings.h"
#include "platform/observe/log.h"
#include "platform/tree/tree.h"
#include <algorithm>

namespace {

constexpr uint64_t mebibyte = 0x100000;

// The size and the counts of one node cache.
struct NodeCache
{
    const char *const kind;
    std::atomic<uint64_t> limit;              // bytes of expanded nodes
    std::atomic<uint64_t> bytes{0}, nodes{0}; // held now
    std::atomic<uint64_t> hits{0}, misses{0}; // since the start or the last reset
    std::atomic<uint64_t> blocked{0};         // that had to wait for another thread's load
};

NodeCache caches[] = {{"node", 100 * mebibyte}, {"leaf", 50 * mebibyte}, {"blob", 0}};

} // namespace

IndexSettings indexSettings;
std::atomic<bool> linuxYield{false};
std::atomic<bool> useMemoryMappedIndexes{false};
std::atomic<bool> flushKeyvexCacheOnOOM{true};
std::atomic<uint64_t> nodesLoaded{0};

void setNodeCacheMem(uint64_t bytes) { caches[0].limit = bytes; }
void setLeafCacheMem(uint64_t bytes) { caches[1].limit = bytes; }
void setBlobCacheMem(uint64_t bytes) { caches[2].limit = bytes; }
void setKeyIndexCacheSize(unsigned keys) { indexSettings.maxOpenKeys = keys; }
void setNodeFetchThresholdNs(int64_t ns) { indexSettings.nodeFetchThresholdNs = ns; }
void setCompressPayloadInMemory(bool on) { indexSettings.compressPayload = on; }

void setIndexWarningThresholds(const IPropertyTree *config)
{
    indexSettings.maxSeeksPerMatch = unsigned(std::max(config->readInt("expert/@maxSeeksPerMatch"), 0));
}

bool releaseNodeCaches()
{
    bool any = false;
    for (NodeCache &cache : caches) {
        any |= cache.nodes.exchange(0) != 0;
        cache.bytes = 0;
    }
    return any;
}

// No index file is kept open yet, so there is nothing to let go of.
void clearKeyStoreCache(bool) {}
void clearKeyStoreCacheEntry(const char *) {}
void recordEventIndexInformation() {}

StringBuffer &getIndexMetrics(StringBuffer &out)
{
    for (const NodeCache &cache : caches)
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
            .append("' blocked='")
            .append(cache.blocked.load())
            .append("'/>\n");
    return out;
}

void resetIndexMetrics()
{
    for (NodeCache &cache : caches)
        cache.hits = cache.misses = cache.blocked = 0;
}

void logCacheState()
{
    for (const NodeCache &cache : caches)
        DBGLOG("Index cache %s: %llu of %llu bytes, %llu nodes, %llu hits, %llu misses", cache.kind,
               (unsigned long long)cache.bytes, (unsigned long long)cache.limit, (unsigned long long)cache.nodes,
               (unsigned long long)cache.hits, (unsigned long long)cache.misses);
}
