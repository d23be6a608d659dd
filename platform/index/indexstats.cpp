#include "platform/index/indexstats.h"
#include "platform/observe/log.h"
#include "platform/observe/statistics.h"
#include <utility>

void IndexStats::flush(const IContextLogger *logger)
{
    static constexpr IndexStats nothing;
    if (*this == nothing)
        return;
    const IndexStats noted = std::exchange(*this, nothing);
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
    auto note = [logger](StatisticKind kind, uint64_t value) {
        if (value)
            logger->noteStatistic(kind, value);
    };
    note(StNumIndexSeeks, noted.seeks);
    note(StNumIndexScans, noted.scans);
    note(StNumIndexWildSeeks, noted.wildSeeks);
    note(StNumIndexSkips, noted.skips);
    note(StNumIndexNullSkips, noted.nullSkips);
    note(StNumIndexMerges, noted.merges);
    note(StNumIndexMergeCompares, noted.mergeCompares);
    note(StNumPreFiltered, noted.preFiltered);
    note(StNumPostFiltered, noted.postFiltered);
    note(StNumBloomAccepts, noted.bloomAccepts);
    note(StNumBloomRejects, noted.bloomRejects);
    note(StNumBloomSkips, noted.bloomSkips);
    note(StNumNodeCacheHits, branches.hits);
    note(StNumLeafCacheHits, leaves.hits);
    note(StNumBlobCacheHits, blobs.hits);
    note(StNumNodeCacheAdds, branches.adds);
    note(StNumLeafCacheAdds, leaves.adds);
    note(StNumBlobCacheAdds, blobs.adds);
    note(StNumNodeDiskFetches, branches.fetches);
    note(StNumLeafDiskFetches, leaves.fetches);
    note(StNumBlobDiskFetches, blobs.fetches);
    note(StCycleNodeLoadCycles, branches.loadCycles);
    note(StCycleLeafLoadCycles, leaves.loadCycles);
    note(StCycleBlobLoadCycles, blobs.loadCycles);
    note(StCycleNodeReadCycles, branches.readCycles);
    note(StCycleLeafReadCycles, leaves.readCycles);
    note(StCycleBlobReadCycles, blobs.readCycles);
    note(StCycleNodeFetchCycles, branches.fetchCycles);
    note(StCycleLeafFetchCycles, leaves.fetchCycles);
    note(StCycleBlobFetchCycles, blobs.fetchCycles);
}
