#pragma once

#include "platform/core/types.h"

/// Identifies an activity for the agents.
struct RemoteActivityId
{
    static constexpr unsigned fetchHalf = 0x20000000; // the part of a keyed join that fetches rows

    hash64_t queryHash = 0;
    unsigned activityId = 0; // includes the bits of the query's priority

    RemoteActivityId fetchId() const { return {queryHash, activityId | fetchHalf}; }
};
