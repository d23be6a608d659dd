#include "platform/index/indexstats.h"
#include "platform/observe/log.h"
#include "platform/observe/statistics.h"
#include <utility>

void IndexStats::flush(const IContextLogger *logger)
{
    const IndexStats noted = std::exchange(*this, IndexStats());
    const Cache &branches = noted.caches[BranchCache], &leaves = noted.caches[LeafCache],
                &blobs = noted.caches[BlobCache];
    for (unsigned i = 0; i < NumNodeCaches; i++) {
        if (noted.caches[i].hits)
            nodeCaches[i].hits += noted.caches[i].hits;
        if (noted.caches[i].fetches)
            nodeCaches[i].misses += noted.caches[i].fetches;
    }
    if (!logger)
        return;
    const std::pair<StatisticKind, uint64_t> values[] = {
        {StNumIndexSeeks, noted.seeks},
        {StNumIndexScans, noted.scans},
        {StNumIndexWildSeeks, noted.wildSeeks},
        {StNumIndexSkips, noted.skips},
        {StNumIndexNullSkips, noted.nullSkips},
        {StNumIndexMerges, noted.merges},
        {StNumIndexMergeCompares, noted.mergeCompares},
        {StNumPreFiltered, noted.preFiltered},
        {StNumPostFiltered, noted.postFiltered},
        {StNumBloomAccepts, noted.bloomAccepts},
        {StNumBloomRejects, noted.bloomRejects},
        {StNumBloomSkips, noted.bloomSkips},
        {StNumNodeCacheHits, branches.hits},
        {StNumLeafCacheHits, leaves.hits},
        {StNumBlobCacheHits, blobs.hits},
        {StNumNodeCacheAdds, branches.adds},
        {StNumLeafCacheAdds, leaves.adds},
        {StNumBlobCacheAdds, blobs.adds},
        {StNumNodeDiskFetches, branches.fetches},
        {StNumLeafDiskFetches, leaves.fetches},
        {StNumBlobDiskFetches, blobs.fetches},
        {StCycleNodeLoadCycles, branches.loadCycles},
        {StCycleLeafLoadCycles, leaves.loadCycles},
        {StCycleBlobLoadCycles, blobs.loadCycles},
        {StCycleNodeReadCycles, branches.readCycles},
        {StCycleLeafReadCycles, leaves.readCycles},
        {StCycleBlobReadCycles, blobs.readCycles},
        {StCycleNodeFetchCycles, branches.fetchCycles},
        {StCycleLeafFetchCycles, leaves.fetchCycles},
        {StCycleBlobFetchCycles, blobs.fetchCycles},
    };
    for (auto [kind, value] : values)
        if (value)
            logger->noteStatistic(kind, value);
}
