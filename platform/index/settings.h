// What the operations of keycache.h set, for the code that reads index files.
#pragma once
#include <atomic>
#include <cstdint>

struct IndexSettings
{
    std::atomic<unsigned> maxOpenKeys{100};
    std::atomic<int64_t> nodeFetchThresholdNs{INT64_MAX}; // a slower read of a node is logged
    std::atomic<unsigned> maxSeeksPerMatch{0};            // more of them are logged; 0 = never
};
extern IndexSettings indexSettings;
