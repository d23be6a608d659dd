// An aggregator keeps a raw record of each query for a while, and one summary for each clock hour. If the raw records
// still cover a range, its sums are exact. The sums for an older range are made from the hours that it touches, with an
// estimated percentile.
//
// A node may answer a hundred million queries in an hour. Short queries are much alike, so those that end within the
// same second and do not differ share a record. The number of records is limited: when it is reached, the oldest
// records are removed early.
//
// When a query ends, it is only added to a list of its core. A thread that fills such a list, or reads the statistics,
// has the aggregators take in the lists.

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
    unsigned count = 1; ///< of similar queries that share this record

    bool isLike(const QueryStatsRecord &other) const
    {
        return bytesOut == other.bytesOut && startTime == other.startTime && elapsedTimeMs == other.elapsedTimeMs &&
               memUsed == other.memUsed && agentsReplyLen == other.agentsReplyLen && failed == other.failed;
    }
};

/// Shared by all aggregators. It is held while ended queries are taken in and while reports are copied.
Mutex statsLock;

constexpr unsigned numBuckets = 16;
/// The longest elapsed time (ms) in each bucket. The last bucket takes all longer times, so its bound is only used for
/// estimates.
constexpr std::array<unsigned, numBuckets> bucketBounds{32,   64,    125,   250,   500,    1000,   2000,   4000,
                                                        8000, 16000, 32000, 64000, 128000, 256000, 512000, 1024000};

struct QueryStatsAggregateRecord
{
    QueryStatsAggregateRecord(time_t start, time_t end) : startTime(start), endTime(end) {}

    void note(const QueryStatsRecord &queries);
    void merge(const QueryStatsAggregateRecord &other);
    void writeTo(IPropertyTree &tree) const; ///< writes everything except the percentile
    unsigned estimatePercentile(double percent) const;

    time_t startTime, endTime; ///< the range does not include the end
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

/// Returns an empty record for the clock hour of local time that contains `moment`.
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

    const StringAttr queryName; ///< null: for all queries
    const time_t countsSince = time(nullptr);
    const unsigned expirySeconds;
    std::deque<QueryStatsRecord> recent GUARDED_BY(statsLock); ///< in the order in which they were added
    /// For each size, the latest of the recent records, in which a similar query may be counted; null: there is none.
    std::array<QueryStatsRecord *, 64> latest GUARDED_BY(statsLock){};
    std::atomic<time_t> completeFrom{0}; ///< `recent` has all records since this time that have not expired
    /// The newest hour comes first. There are no gaps between the hours.
    std::deque<QueryStatsAggregateRecord> aggregated GUARDED_BY(statsLock);
};

CQueryStatsAggregator &globalStatsAggregator = *new CQueryStatsAggregator(nullptr, 3600);

/// Queries that have ended, but have not been added to the aggregators yet.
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
        CQueryStatsAggregator *aggregator; // has all of its queries added before it is destroyed
        QueryStatsRecord query;
    };
    struct Part
    {
        BriefMutex lock;
        std::vector<Ended> queries GUARDED_BY(lock);
    };

    void takeIn(Part &part) NEEDS_LOCK(statsLock);

    ByCore<Part> parts;
    std::vector<Ended> taken GUARDED_BY(statsLock); // empty; it is only kept because its memory is used again
};
EndedQueries &endedQueries = *new EndedQueries; // never destroyed, like the other objects here, because queries may
                                                // still be released when the process ends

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
        for (const Ended &ended : taken) {
            ended.aggregator->takeIn(ended.query);
            globalStatsAggregator.takeIn(ended.query);
        }
    } catch (const std::bad_alloc &) { // if there is no memory, some queries are not counted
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
    // If the clock has been changed by much, all hours in between would have to be added, while the lock is held.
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

/// If a reload loads the query again, counting starts over.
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

/// The existing aggregators, in the order in which they were created. The list has no references. An aggregator removes
/// itself when its last user has released it. Until then, `isAliveAndLink` refuses it.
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
    /// Returns references, so that reports are made, and last references released, without the lock.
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
