// What a reader has counted since it last reported to its logger.
#pragma once

#include "platform/core/types.h"
#include "platform/index/nodecache.h"

class IContextLogger;

struct IndexStats
{
    uint64_t seeks = 0, scans = 0, wildSeeks = 0, skips = 0, nullSkips = 0;
    uint64_t merges = 0, mergeCompares = 0;
    uint64_t preFiltered = 0, postFiltered = 0;
    uint64_t bloomAccepts = 0, bloomRejects = 0, bloomSkips = 0;
    struct Cache
    {
        uint64_t hits = 0, adds = 0, fetches = 0;
        uint64_t loadCycles = 0, readCycles = 0, fetchCycles = 0; // `loadCycles` includes the checks of the node
    } caches[NumNodeCaches];

    // Adds all counts to the logger, which may be null and may throw, and to the caches, and sets them to 0.
    void flush(const IContextLogger *logger);
};
