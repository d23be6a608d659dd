/*
 * Gives each test a row manager with an allocator cache, helpers that build rows and read numbers
 * back, and a check at the end that no row is left. Test classes derive from HelperTest; make()
 * and numberRow() take their allocator from the cache, which gets new ones from the fixture
 * through createAllocator(). QuietLogger keeps in memory what is logged to it, for takeLines() to
 * fetch.
 */
#pragma once

// A request's row memory with the engine's own allocators over it.

#include "platform/core/text.h"
#include "platform/observe/contextlogger.h"
#include "platform/observe/statistics.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/datasetbuilder.h"
#include "platform/runtime/meta.h"
#include "platform/runtime/rowwriter.h"
#include "platform/runtime/serialize.h"
#include "platform/streams/rowallocators.h"
#include "platform/streams/streams.h"
#include "tests/kit/errors.h"
#include "tests/kit/plainlogger.h"

#include <functional>
#include <gtest/gtest.h>
#include <mutex>
#include <string>
#include <vector>

class QuietLogger : public PlainLogger<IQuirnContextLogger>
{
public:
    StringBuffer &getLogPrefix(StringBuffer &out) const override { return out.append("[q]"); }
    bool isIntercepted() const override { return false; }
    void CTXLOGa(TracingCategory category, const LogMsgCategory &, LogMsgCode, const char *prefix,
                 const char *text) const override
    {
        // Guards the lines against threads that log at the same time. Category 2, prefix "p" and
        // text "t" give the line "2p t".
        std::lock_guard<std::mutex> block(lock);
        lines.append(std::to_string(category)).append(prefix).append(" ").append(text).append("\n");
    }
    void CTXLOGaeva(IException *e, const char *, unsigned, const char *prefix, const char *, va_list) const override
    {
        // Has to live until the line is stored, as the text passed on may point into it. Without
        // an exception, or when blind, the text stays empty.
        StringBuffer text;
        CTXLOGa(LOG_ERROR, MCoperatorError, 0, prefix, e && !blind ? describeError(e, text).text() : "");
    }
    void CTXLOGl(LogItem *) const override {}
    bool isBlind() const override { return blind; }
    StringBuffer &getStats(StringBuffer &out) const override { return out; }
    bool collectingDetailedStatistics() const override { return false; }
    void noteStatistic(StatisticKind kind, uint64_t value) const override { stats.mergeValue(kind, value); }
    void setStatistic(StatisticKind, uint64_t) const override {}
    void mergeStats(unsigned, const CRuntimeStatisticCollection &) const override {}
    const CRuntimeStatisticCollection &queryStats() const override { return stats; }

    std::string takeLines() const
    {
        std::lock_guard<std::mutex> block(lock);
        // Empties the store as well, so a second call returns just what was logged since the
        // first.
        return std::exchange(lines, {});
    }
    bool blind = false;

private:
    // Mutable because the logging methods are const and still add to these.
    mutable std::mutex lock;
    mutable std::string lines;
    mutable CRuntimeStatisticCollection stats{allStatistics};
};

class HelperTest : public testing::Test, protected IRowAllocatorMetaActIdCacheCallback
{
protected:
    IEngineRowAllocator *createAllocator(IRowAllocatorMetaActIdCache *cache, IOutputMetaData *meta, unsigned activityId,
                                         unsigned cacheId, unsigned heapFlags) const override
    {
        return createQuirnRowAllocator(cache, *manager, meta, activityId, cacheId, heapFlags);
    }
    IEngineRowAllocator &allocatorOf(IOutputMetaData *meta)
    {
        Owned<IEngineRowAllocator> found(cache->getAllocator(meta, 1, 0));
        return *found; // kept by the cache
    }
    quirnmem::OwnedRow make(IOutputMetaData *meta, const std::function<size32_t(RtlRowWriter &)> &fill)
    {
        RtlDynamicRowBuilder builder(&allocatorOf(meta));
        RtlRowWriter writer(builder, *meta->queryTypeInfo());
        // fill() returns the final size of the row, which finish() needs to complete it.
        return quirnmem::OwnedRow(builder.finish(fill(writer)));
    }
    /// A row of one number.
    const void *numberRow(int value)
    {
        // detach() gives up ownership: the caller has to release the row or pass it on.
        return make(numbers.get(), [=](RtlRowWriter &out) { return out.put(value).finish(); }).detach();
    }
    static int numberOf(const void *row)
    {
        int value;
        memcpy(&value, row, sizeof(value));
        return value;
    }
    // Runs after the test body's locals are gone, so streams and rows held there no longer count.
    void TearDown() override { EXPECT_FALSE(manager->hasLiveRows()); }

    QuietLogger logger;
    // Gets the fixture before manager exists, so createAllocator() must not be called until the
    // members are built. manager in turn takes the logger and the cache, so keep this order.
    Owned<IRowAllocatorMetaActIdCache> cache{createRowAllocatorCache(this)};
    quirnmem::RunMemory manager = quirnmem::createRowManager(0, nullptr, logger, cache.get());
    Owned<IOutputMetaData> numbers{createRecordMeta("int4 value")};
};
