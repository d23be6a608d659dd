// An aggregator keeps each query's raw record for a while and one summary for each clock hour. A range that the raw
// records still cover is summed up exactly; an older one from the hours that it touches, with an estimated percentile.
//
// A node may answer a hundred million queries in an hour. Short ones are much alike, so those of one second that do not
// differ share a record, and the number of records has a limit: beyond it the oldest go before their time.
//
// A query that ends is only put into a list of its core. Whoever fills such a list, or reads, has the aggregators take
// in what is there.

#include "kzn/kznmain/querystats.h"
#include "platform/core/clock.h"
#include "platform/threads/bycore.h"
#include "platform/threads/lock.h"
#include <algorithm>
#include <array>
#include <atomic>
#include <deque>
#include <vector>

namespace {

struct QueryStatsRecord
{
    unsigned bytesOut, elapsedTimeMs, memUsed, agentsReplyLen;
    time_t startTime;
    bool failed;
    unsigned count = 1; ///< of queries that are alike

    bool isLike(const QueryStatsRecord &other) const
    {
        return bytesOut == other.bytesOut && startTime == other.startTime && elapsedTimeMs == other.elapsedTimeMs &&
               memUsed == other.memUsed && agentsReplyLen == other.agentsReplyLen && failed == other.failed;
    }
};

/// Of all aggregators: held while queries are taken in and reports copied.
Mutex statsLock;

constexpr unsigned numBuckets = 16;
/// Longest elapsed time (ms) of each bucket; the last one takes everything, and its bound serves estimates alone.
constexpr std::array<unsigned, numBuckets> bucketBounds{32,   64,    125,   250,   500,    1000,   2000,   4000,
                                                        8000, 16000, 32000, 64000, 128000, 256000, 512000, 1024000};

struct QueryStatsAggregateRecord
{
    QueryStatsAggregateRecord(time_t start, time_t end) : startTime(start), endTime(end) {}

    void note(const QueryStatsRecord &queries);
    void merge(const QueryStatsAggregateRecord &other);
    void writeTo(IPropertyTree &tree) const; ///< all but the percentile
    unsigned estimatePercentile(double percent) const;

    time_t startTime, endTime; ///< from the start up to, not including, the end
    uint64_t countTotal = 0, countFailed = 0;
    uint64_t totalTimeMs = 0, totalMemUsed = 0, totalAgentsReplyLen = 0, totalBytesOut = 0;
    unsigned maxTimeMs = 0, minTimeMs = 0;
    std::array<uint64_t, numBuckets> buckets{};
};

void QueryStatsAggregateRecord::note(const QueryStatsRecord &queries)
{
    const uint64_t count = queries.count;
    unsigned elapsed = queries.elapsedTimeMs;
    minTimeMs = countTotal ? std::min(minTimeMs, elapsed) : elapsed;
    maxTimeMs = std::max(maxTimeMs, elapsed);
    countTotal += count;
    countFailed += queries.failed * count;
    totalTimeMs += elapsed * count;
    totalMemUsed += queries.memUsed * count;
    totalAgentsReplyLen += queries.agentsReplyLen * count;
    totalBytesOut += queries.bytesOut * count;
    auto bound =
        std::find_if(bucketBounds.begin(), bucketBounds.end() - 1, [=](unsigned most) { return elapsed <= most; });
    buckets[bound - bucketBounds.begin()] += count;
}

void QueryStatsAggregateRecord::merge(const QueryStatsAggregateRecord &other)
{
    startTime = std::min(startTime, other.startTime);
    endTime = std::max(endTime, other.endTime);
    if (!other.countTotal)
        return;
    minTimeMs = countTotal ? std::min(minTimeMs, other.minTimeMs) : other.minTimeMs;
    maxTimeMs = std::max(maxTimeMs, other.maxTimeMs);
    countTotal += other.countTotal;
    countFailed += other.countFailed;
    totalTimeMs += other.totalTimeMs;
    totalMemUsed += other.totalMemUsed;
    totalAgentsReplyLen += other.totalAgentsReplyLen;
    totalBytesOut += other.totalBytesOut;
    for (unsigned i = 0; i < numBuckets; i++)
        buckets[i] += other.buckets[i];
}

void writeTime(IPropertyTree &tree, const char *name, time_t seconds)
{
    CDateTime moment;
    moment.set(seconds);
    StringBuffer text;
    tree.writeText(name, moment.getText(text, true).text());
}

void QueryStatsAggregateRecord::writeTo(IPropertyTree &tree) const
{
    auto average = [this](uint64_t total) { return countTotal ? total / countTotal : 0; };
    writeTime(tree, "startTime", startTime);
    writeTime(tree, "endTime", endTime);
    tree.writeInt64("countTotal", countTotal);
    tree.writeInt64("countFailed", countFailed);
    tree.writeInt64("averageTimeMs", average(totalTimeMs));
    tree.writeInt64("averageMemUsed", average(totalMemUsed));
    tree.writeInt64("averageAgentsReplyLen", average(totalAgentsReplyLen));
    tree.writeInt64("averageBytesOut", average(totalBytesOut));
    tree.writeInt64("maxTimeMs", maxTimeMs);
    tree.writeInt64("minTimeMs", minTimeMs);
}

unsigned QueryStatsAggregateRecord::estimatePercentile(double percent) const
{
    uint64_t target = uint64_t(countTotal * percent / 100.0 + 0.5), reached = 0;
    for (unsigned i = 0; i < numBuckets; i++) {
        reached += buckets[i];
        if (reached >= target)
            return std::min(bucketBounds[i], maxTimeMs);
    }
    return maxTimeMs;
}

void writeEstimated(IPropertyTree &tree, const QueryStatsAggregateRecord &summary)
{
    summary.writeTo(tree);
    tree.writeInt64("percentile97", summary.estimatePercentile(97));
    tree.writeBool("percentile97/@estimate", true);
}

void writeExact(IPropertyTree &tree, std::vector<QueryStatsRecord> records, time_t from, time_t to)
{
    QueryStatsAggregateRecord summary(from, to);
    for (auto &alike : records)
        summary.note(alike);
    summary.writeTo(tree);
    std::sort(records.begin(), records.end(),
              [](auto &left, auto &right) { return left.elapsedTimeMs < right.elapsedTimeMs; });
    unsigned percentile = 0;
    uint64_t position = summary.countTotal * 97 / 100, passed = 0;
    for (auto &alike : records) {
        percentile = alike.elapsedTimeMs;
        passed += alike.count;
        if (passed > position)
            break;
    }
    tree.writeInt64("percentile97", percentile);
}

void writeRecord(IPropertyTree &tree, const QueryStatsRecord &record)
{
    if (record.count > 1)
        tree.writeInt64("@count", record.count);
    writeTime(tree, "@startTime", record.startTime);
    tree.writeInt64("elapsedTimeMs", record.elapsedTimeMs);
    tree.writeInt64("memUsed", record.memUsed);
    tree.writeInt64("agentsReplyLen", record.agentsReplyLen);
    tree.writeInt64("bytesOut", record.bytesOut);
    tree.writeBool("failed", record.failed);
}

/// The clock hour of local time that holds `moment`.
QueryStatsAggregateRecord hourOf(time_t moment)
{
    tm local;
    localtime_r(&moment, &local);
    time_t start = moment - local.tm_min * 60 - local.tm_sec;
    return {start, start + 3600};
}

class CQueryStatsAggregator final : public CInterfaceOf<IQueryStatsAggregator, FindableRefCount>
{
public:
    CQueryStatsAggregator(const char *queryName, unsigned expirySeconds)
        : queryName(queryName), expirySeconds(expirySeconds)
    {
    }
    void beforeDispose() override;

    void noteQuery(time_t startTime, bool failed, unsigned elapsedTimeMs, unsigned memUsed, unsigned agentsReplyLen,
                   unsigned bytesOut) override;
    void takeIn(const QueryStatsRecord &query) NEEDS_LOCK(statsLock);
    IPropertyTree *getStats(time_t from, time_t to) override;
    IPropertyTree *getRawStats(time_t from, time_t to);
    const char *queryId() const { return queryName.get(); }

private:
    static constexpr unsigned keepForever = 0xffffffff;
    static constexpr time_t longestGap = 31 * 24 * 3600;
    static constexpr size_t maxRecords = 1000000;

    void keepRecord(const QueryStatsRecord &query) NEEDS_LOCK(statsLock);
    void dropOldest() NEEDS_LOCK(statsLock);
    QueryStatsRecord *&latestLike(const QueryStatsRecord &query) NEEDS_LOCK(statsLock)
    {
        return latest[(query.bytesOut + query.elapsedTimeMs) % latest.size()];
    }
    QueryStatsAggregateRecord &slotOf(time_t startTime) NEEDS_LOCK(statsLock);
    std::vector<QueryStatsRecord> copyRecords(time_t from, time_t to);
    std::vector<QueryStatsAggregateRecord> copySlots(time_t from, time_t to);
    IPropertyTree *createReport() const;

    const StringAttr queryName; ///< null: all queries
    const time_t countsSince = time(nullptr);
    const unsigned expirySeconds;
    std::deque<QueryStatsRecord> recent GUARDED_BY(statsLock); ///< in the order in which they were taken in
    /// By size the latest of these, where one that is alike may be; null: none.
    std::array<QueryStatsRecord *, 64> latest GUARDED_BY(statsLock){};
    std::atomic<time_t> completeFrom{0}; ///< `recent` holds all since then that have not expired
    /// Newest first, hour after hour without a gap.
    std::deque<QueryStatsAggregateRecord> aggregated GUARDED_BY(statsLock);
};

/// Queries that have ended and that no aggregator has taken in yet.
class EndedQueries
{
public:
    void add(CQueryStatsAggregator &aggregator, const QueryStatsRecord &query);
    void takeInAll() NEEDS_LOCK(statsLock)
    {
        for (Part &part : parts)
            takeIn(part);
    }

private:
    struct Ended
    {
        CQueryStatsAggregator *aggregator; // which has all of its own taken in before it goes
        QueryStatsRecord query;
    };
    struct Part
    {
        BriefMutex lock;
        std::vector<Ended> queries GUARDED_BY(lock);
    };

    void takeIn(Part &part) NEEDS_LOCK(statsLock);

    ByCore<Part> parts;
    std::vector<Ended> taken GUARDED_BY(statsLock); // empty but for its room, which goes round
};
EndedQueries &endedQueries = *new EndedQueries; // as all here: queries may still be released when the process ends

void EndedQueries::add(CQueryStatsAggregator &aggregator, const QueryStatsRecord &query)
{
    constexpr size_t enough = 128;
    Part &part = parts.own();
    {
        LockScope block(part.lock);
        part.queries.push_back({&aggregator, query});
        if (part.queries.size() < enough)
            return;
    }
    if (!statsLock.tryEnter()) // no request waits for statistics: the next one tries again
        return;
    takeIn(part);
    statsLock.leave();
}

void EndedQueries::takeIn(Part &part)
{
    {
        LockScope block(part.lock);
        taken.swap(part.queries);
    }
    try {
        for (const Ended &ended : taken)
            ended.aggregator->takeIn(ended.query);
    } catch (const std::bad_alloc &) { // for want of memory some are not counted
    }
    taken.clear();
}

void CQueryStatsAggregator::noteQuery(time_t startTime, bool failed, unsigned elapsedTimeMs, unsigned memUsed,
                                      unsigned agentsReplyLen, unsigned bytesOut)
{
    endedQueries.add(*this, {bytesOut, elapsedTimeMs, memUsed, agentsReplyLen, startTime, failed});
}

void CQueryStatsAggregator::takeIn(const QueryStatsRecord &query)
{
    if (expirySeconds)
        keepRecord(query);
    if (expirySeconds != keepForever)
        while (!recent.empty() && recent.front().startTime < query.startTime - time_t(expirySeconds))
            dropOldest();
    slotOf(query.startTime).note(query);
}

void CQueryStatsAggregator::keepRecord(const QueryStatsRecord &query)
{
    QueryStatsRecord *&known = latestLike(query);
    if (known && known->isLike(query)) {
        ++known->count;
        return;
    }
    known = &recent.emplace_back(query);
    if (recent.size() <= maxRecords)
        return;
    completeFrom = std::max<time_t>(completeFrom, recent.front().startTime + 1);
    dropOldest();
}

void CQueryStatsAggregator::dropOldest()
{
    QueryStatsRecord *&known = latestLike(recent.front());
    if (known == &recent.front())
        known = nullptr;
    recent.pop_front();
}

QueryStatsAggregateRecord &CQueryStatsAggregator::slotOf(time_t startTime)
{
    if (!aggregated.empty() && startTime >= aggregated.front().startTime && startTime < aggregated.front().endTime)
        return aggregated.front();
    // A clock that was stepped far would otherwise ask for every hour between, under the lock.
    if (!aggregated.empty() &&
        (startTime >= aggregated.front().endTime + longestGap || startTime < aggregated.back().startTime - longestGap))
        aggregated.clear();
    if (aggregated.empty())
        aggregated.push_back(hourOf(startTime));
    while (startTime >= aggregated.front().endTime)
        aggregated.push_front(hourOf(aggregated.front().endTime));
    while (startTime < aggregated.back().startTime)
        aggregated.push_back(hourOf(aggregated.back().startTime - 1));
    return *std::find_if(aggregated.begin(), aggregated.end(),
                         [startTime](auto &slot) { return startTime >= slot.startTime; });
}

std::vector<QueryStatsRecord> CQueryStatsAggregator::copyRecords(time_t from, time_t to)
{
    std::vector<QueryStatsRecord> records;
    LockScope block(statsLock);
    endedQueries.takeInAll();
    std::copy_if(recent.begin(), recent.end(), std::back_inserter(records),
                 [from, to](auto &alike) { return alike.startTime >= from && alike.startTime < to; });
    return records;
}

std::vector<QueryStatsAggregateRecord> CQueryStatsAggregator::copySlots(time_t from, time_t to)
{
    std::vector<QueryStatsAggregateRecord> slots;
    LockScope block(statsLock);
    endedQueries.takeInAll();
    for (auto &slot : aggregated) {
        if (slot.endTime <= from)
            break;
        if (slot.startTime <= from || slot.startTime < to)
            slots.push_back(slot);
    }
    return slots;
}

/// A reload that makes the query anew begins to count anew.
IPropertyTree *CQueryStatsAggregator::createReport() const
{
    Owned<IPropertyTree> tree(createPTree("Query"));
    tree->writeText("@id", queryId());
    writeTime(*tree, "@countsSince", countsSince);
    return tree.detach();
}

IPropertyTree *CQueryStatsAggregator::getStats(time_t from, time_t to)
{
    Owned<IPropertyTree> tree(createReport());
    if (expirySeconds && from >= std::max<time_t>(time(nullptr) - time_t(expirySeconds), completeFrom)) {
        writeExact(*tree, copyRecords(from, to), from, to);
    } else {
        QueryStatsAggregateRecord summary(from, to);
        for (auto &slot : copySlots(from, to))
            summary.merge(slot);
        writeEstimated(*tree, summary);
    }
    return tree.detach();
}

IPropertyTree *CQueryStatsAggregator::getRawStats(time_t from, time_t to)
{
    Owned<IPropertyTree> tree(createReport());
    constexpr size_t mostReported = 10000;
    std::vector<QueryStatsRecord> records = copyRecords(from, to);
    std::stable_sort(records.begin(), records.end(),
                     [](auto &left, auto &right) { return left.startTime < right.startTime; });
    size_t first = records.size() > mostReported ? records.size() - mostReported : 0;
    if (first)
        tree->writeInt64("@omittedRecords", int64_t(first));
    for (size_t i = first; i < records.size(); i++)
        writeRecord(*tree->addChild("QueryStatsRecord", createPTree("QueryStatsRecord")), records[i]);
    for (auto &slot : copySlots(from, to))
        writeEstimated(*tree->addChild("QueryStatsAggregateRecord", createPTree("QueryStatsAggregateRecord")), slot);
    return tree.detach();
}

/// The aggregators alive, in order of creation. The list holds no references: an aggregator whose last user has gone
/// takes itself out, and until then `isAliveAndLink` refuses it.
class Registry
{
public:
    void add(CQueryStatsAggregator *aggregator)
    {
        WriteLockScope block(lock);
        aggregators.push_back(aggregator);
    }
    void remove(CQueryStatsAggregator *aggregator)
    {
        WriteLockScope block(lock);
        std::erase(aggregators, aggregator);
    }
    /// Linked, so that reports are made, and last references released, without the lock.
    std::vector<Owned<CQueryStatsAggregator>> snapshot()
    {
        std::vector<Owned<CQueryStatsAggregator>> alive;
        ReadLockScope block(lock);
        alive.reserve(aggregators.size());
        for (auto *aggregator : aggregators)
            if (aggregator->isAliveAndLink())
                alive.emplace_back(aggregator);
        return alive;
    }

private:
    ReadWriteLock lock;
    std::vector<CQueryStatsAggregator *> aggregators GUARDED_BY(lock);
};
Registry &registry = *new Registry;
CQueryStatsAggregator &globalStatsAggregator = *new CQueryStatsAggregator(nullptr, 3600);

void CQueryStatsAggregator::beforeDispose()
{
    {
        LockScope block(statsLock);
        endedQueries.takeInAll();
    }
    registry.remove(this);
}

} // namespace

IQueryStatsAggregator *createQueryStatsAggregator(const char *queryName, unsigned expirySeconds)
{
    auto *aggregator = new CQueryStatsAggregator(queryName, expirySeconds);
    registry.add(aggregator);
    return aggregator;
}

IQueryStatsAggregator *queryGlobalQueryStatsAggregator() { return &globalStatsAggregator; }

IPropertyTree *getQueryRawStats(const char *queryId, time_t from, time_t to)
{
    Owned<IPropertyTree> stats(createPTree("QueryStats"));
    for (auto &aggregator : registry.snapshot())
        if (equalNoCase(aggregator->queryId(), queryId)) {
            stats->addChild("Query", aggregator->getRawStats(from, to));
            break;
        }
    return stats.detach();
}

IPropertyTree *getAllQueryStats(bool includeQueries, bool rawStats, time_t from, time_t to)
{
    Owned<IPropertyTree> stats(createPTree("QueryStats"));
    auto report = [&](const char *name, CQueryStatsAggregator &aggregator) {
        stats->addChild(name, rawStats ? aggregator.getRawStats(from, to) : aggregator.getStats(from, to));
    };
    if (includeQueries)
        for (auto &aggregator : registry.snapshot())
            report("Query", *aggregator);
    report("Global", globalStatsAggregator);
    return stats.detach();
}
