// The settings of index reads, which the functions of keycache.h change.
#pragma once
#include <atomic>
#include <cstdint>

struct IndexSettings
{
    std::atomic<unsigned> maxOpenKeys{100};
    std::atomic<int64_t> nodeFetchThresholdNs{INT64_MAX}; // a slower read of a node is logged
    std::atomic<unsigned> maxSeeksPerMatch{0};            // a search that needs more is logged; 0: none is
};
extern IndexSettings indexSettings;
