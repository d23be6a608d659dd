/*
 * Hands over what a reader has counted and starts it again from 0. Hits and fetches go to the
 * shared `nodeCaches`, where a fetch counts as a miss, and the non-zero counts go to the logger.
 * The struct is treated as a flat array of 64-bit numbers, so the table of kinds and the members
 * have to stay in the same order.
 */
#include "platform/index/indexstats.h"
#include "platform/observe/log.h"
#include "platform/observe/statistics.h"

#include <array>
#include <cstring>

void IndexStats::flush(const IContextLogger *logger)
{
    for (unsigned i = 0; i < NumNodeCaches; i++) {
        if (caches[i].hits)
            nodeCaches[i].hits += caches[i].hits;
        if (caches[i].fetches)
            nodeCaches[i].misses += caches[i].fetches;
    }
    // These are in the order of the members.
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
    std::array<uint64_t, std::size(kinds)> noted;
    // Catches a member that was added without a kind, but not two that were swapped.
    static_assert(sizeof(noted) == sizeof(*this));
    // The counts are copied and cleared before the logger is called. If it throws, they are
    // already 0 and can't be reported twice.
    memcpy(noted.data(), this, sizeof(noted));
    static constexpr IndexStats nothing; // copied, because processors are slow to start the loop that would clear it
    memcpy(static_cast<void *>(this), &nothing, sizeof(nothing));

    constexpr unsigned together = 6; // these are usually all 0, such as those of a cache
    static_assert(std::size(kinds) % together == 0);
    // The 30 kinds make five groups: two of general counts, then one for each cache. Without a
    // logger the loop ends at once.
    for (unsigned i = 0; logger && i < std::size(kinds); i += together)
        if (noted[i] | noted[i + 1] | noted[i + 2] | noted[i + 3] | noted[i + 4] | noted[i + 5])
            for (unsigned j = i; j < i + together; j++)
                if (noted[j])
                    logger->noteStatistic(kinds[j], noted[j]);
}
