// Shows how each query has run lately. Raw records are kept for some time, and hourly summaries as long as the process
// runs.
#pragma once

#include "platform/core/refcount.h"
#include "platform/tree/tree.h"
#include <ctime>

class IQueryStatsAggregator : public IInterface
{
public:
    virtual void noteQuery(time_t startTime, bool failed, unsigned elapsedTimeMs, unsigned memUsed,
                           unsigned agentsReplyLen, unsigned bytesOut) = 0;
    virtual IPropertyTree *getStats(time_t from, time_t to) = 0; ///< new reference; `to` is not in the range
};

/// Returns a new aggregator, whose queries also count for all queries together. While it exists, reports find it by the
/// query's name. `expirySeconds` says how long raw records are kept: 0 keeps none, and the largest value keeps all.
IQueryStatsAggregator *createQueryStatsAggregator(const char *queryName, unsigned expirySeconds);

/// Returns "QueryStats" with the records of one query. The case of its name does not matter. Empty if the query is
/// unknown.
IPropertyTree *getQueryRawStats(const char *queryId, time_t from, time_t to);
/// Returns "QueryStats" with a child for all queries together, and with `includeQueries` also one for each query.
IPropertyTree *getAllQueryStats(bool includeQueries, bool rawStats, time_t from, time_t to);
