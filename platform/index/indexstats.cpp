#include "platform/index/indexstats.h"
#include "platform/observe/log.h"
#include "platform/observe/statistics.h"

#include <array>
#include <bit>
#include <cstring>
#include <utility>

void IndexStats::flush(const IContextLogger *logger)
{
    constexpr IndexStats nothing;
    if (memcmp(this, &nothing, sizeof(nothing)) == 0) // as often as not
        return;
    const IndexStats noted = std::exchange(*this, {});
    for (unsigned i = 0; i < NumNodeCaches; i++) {
        if (noted.caches[i].hits)
            nodeCaches[i].hits += noted.caches[i].hits;
        if (noted.caches[i].fetches)
            nodeCaches[i].misses += noted.caches[i].fetches;
    }
    if (!logger)
        return;
    // In the order of the members.
    static constexpr StatisticKind kinds[] = {StNumIndexSeeks, StNumIndexScans, StNumIndexWildSeeks, StNumIndexSkips,
                                              StNumIndexNullSkips, StNumIndexMerges, StNumIndexMergeCompares,
                                              StNumPreFiltered, StNumPostFiltered, StNumBloomAccepts, StNumBloomRejects,
                                              StNumBloomSkips,
                                              // branches
                                              StNumNodeCacheHits, StNumNodeCacheAdds, StNumNodeDiskFetches,
                                              StCycleNodeLoadCycles, StCycleNodeReadCycles, StCycleNodeFetchCycles,
                                              // leaves
                                              StNumLeafCacheHits, StNumLeafCacheAdds, StNumLeafDiskFetches,
                                              StCycleLeafLoadCycles, StCycleLeafReadCycles, StCycleLeafFetchCycles,
                                              // blobs
                                              StNumBlobCacheHits, StNumBlobCacheAdds, StNumBlobDiskFetches,
                                              StCycleBlobLoadCycles, StCycleBlobReadCycles, StCycleBlobFetchCycles};
    const auto values = std::bit_cast<std::array<uint64_t, std::size(kinds)>>(noted);
    constexpr unsigned together = 6; // which are mostly all zero, as those of each cache
    static_assert(std::size(kinds) % together == 0);
    for (unsigned i = 0; i < std::size(kinds); i += together)
        if (values[i] | values[i + 1] | values[i + 2] | values[i + 3] | values[i + 4] | values[i + 5])
            for (unsigned j = i; j < i + together; j++)
                if (values[j])
                    logger->noteStatistic(kinds[j], values[j]);
}
