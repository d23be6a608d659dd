// Sets the sizes of the caches of index nodes and of open index files, reports on them, and empties them. Any thread
// can call these functions, and they take effect at once.
#pragma once
#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/core/types.h"
#include <atomic>
#include <cstdint>

class IPropertyTree;
enum NodeType : byte;

// These limit the bytes of nodes that a cache holds; 0 turns it off.
void setNodeCacheMem(uint64_t bytes);
void setLeafCacheMem(uint64_t bytes);
void setBlobCacheMem(uint64_t bytes);
// Limits how many index files are kept open for later users.
void setKeyIndexCacheSize(unsigned keys);
// Reads of a node that take longer are logged. Until this is called, none are.
void setNodeFetchThresholdNs(int64_t ns);
// Reads "expert/@maxSeeksPerMatch". A search that needs more seeks for each match is logged; 0: none is.
void setIndexWarningThresholds(const IPropertyTree *config);

extern std::atomic<bool> linuxYield;
extern std::atomic<bool> useMemoryMappedIndexes;
extern std::atomic<bool> flushKeyvexCacheOnOOM; // empty the node caches when an allocation fails

// Returns true if anything was in them.
bool releaseNodeCaches();
// Closes the index files that nobody uses. With `all`, closes the others as soon as their readers are done.
void clearKeyStoreCache(bool all);
// Closes every version of that file as soon as its readers are done.
void clearKeyStoreCacheEntry(const char *fileName);

// Checks whether mapped index files were changed in place. One thread has to call this from time to time.
void noticeChangedIndexes();

extern std::atomic<uint64_t> nodesLoaded; // how many were read from files since the start
// Appends an XML element for each cache.
StringBuffer &getIndexMetrics(StringBuffer &out);
void resetIndexMetrics();
void logCacheState();
// Tells the event recorder the name and number of every open index file.
void recordEventIndexInformation();

class ICacheInfoRecorder : public IInterface
{
public:
    virtual void noteWarm(unsigned fileIdx, offset_t pos, unsigned len, NodeType type) = 0;
};
// Reports every cached node of the files that have a `fileIdx`, in any order.
void getNodeCacheInfo(ICacheInfoRecorder &recorder);
