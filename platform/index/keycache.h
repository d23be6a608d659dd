// The caches of index nodes and of open index files: sizes, reports, and what to drop. All may be called from any
// thread, and take effect at once.
#pragma once
#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/core/types.h"
#include <atomic>
#include <cstdint>

class IPropertyTree;
enum NodeType : byte;

// Bytes of nodes; 0 turns that cache off.
void setNodeCacheMem(uint64_t bytes);
void setLeafCacheMem(uint64_t bytes);
void setBlobCacheMem(uint64_t bytes);
// Open index files that are kept for later users.
void setKeyIndexCacheSize(unsigned keys);
// A node read that takes longer is logged. Never, when not set.
void setNodeFetchThresholdNs(int64_t ns);
// Reads "expert/@maxSeeksPerMatch": more seeks for each match are logged; 0 = never.
void setIndexWarningThresholds(const IPropertyTree *config);
// Accepted for older configurations: payloads always stay packed in the cache.
void setCompressPayloadInMemory(bool on);

extern std::atomic<bool> linuxYield;
extern std::atomic<bool> useMemoryMappedIndexes;
extern std::atomic<bool> flushKeyvexCacheOnOOM; // drop the node caches when an allocation fails

// True when anything went.
bool releaseNodeCaches();
// False: files that nobody uses. True: all of them; their present readers go on.
void clearKeyStoreCache(bool all);
// Every version of that file.
void clearKeyStoreCacheEntry(const char *fileName);

// Looks whether mapped index files were changed in place. For one thread, every now and then.
void noticeChangedIndexes();

extern std::atomic<uint64_t> nodesLoaded; // nodes read from files since the start
// One element a cache.
StringBuffer &getIndexMetrics(StringBuffer &out);
void resetIndexMetrics();
void logCacheState();
// Names every open index file to the event recorder.
void recordEventIndexInformation();

class ICacheInfoRecorder : public IInterface
{
public:
    virtual void noteWarm(unsigned fileIdx, offset_t pos, unsigned len, NodeType type) = 0;
};
// Every cached node of the files that have an index, in any order.
void getNodeCacheInfo(ICacheInfoRecorder &recorder);
