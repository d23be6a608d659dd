// How each query has run lately: raw records for a time, hourly summaries for as long as the process lives.
#pragma once

#include "platform/core/refcount.h"
#include "platform/tree/tree.h"
#include <ctime>

class IQueryStatsAggregator : public IInterface
{
public:
    virtual void noteQuery(time_t startTime, bool failed, unsigned elapsedTimeMs, unsigned memUsed,
                           unsigned agentsReplyLen, unsigned bytesOut) = 0;
    virtual IPropertyTree *getStats(time_t from, time_t to) = 0; ///< new reference; `to` itself is outside the range
};

/// A new aggregator that reports find under the query's name while it lives. `expirySeconds` is how long raw records
/// are kept: 0 keeps none, the largest value all.
IQueryStatsAggregator *createQueryStatsAggregator(const char *queryName, unsigned expirySeconds);

IQueryStatsAggregator *queryGlobalQueryStatsAggregator(); ///< of all queries together

/// "QueryStats" with the records of one query (its name in any case), empty when it is unknown.
IPropertyTree *getQueryRawStats(const char *queryId, time_t from, time_t to);
/// "QueryStats" with a child for each query when asked for, and always one for all queries together.
IPropertyTree *getAllQueryStats(bool includeQueries, bool rawStats, time_t from, time_t to);
