#pragma once

#include "kzn/kznmain/metrics.h"

/// Returns the counters for a query's priority. Priorities without a class of their own count as unknown queries.
inline QuirnQueryStats &queryStatsOf(int priority)
{
    switch (priority) {
    case 0:
        return loQueryStats;
    case 1:
        return hiQueryStats;
    case 2:
        return slaQueryStats;
    case -1:
        return bgQueryStats;
    default:
        return unknownQueryStats;
    }
}
