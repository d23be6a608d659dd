/*
 * Gives tests loggers that need no setup. PlainLogger answers the questions about ids, headers and
 * spans for whichever logger interface it is given. SilentLogger completes it for IContextLogger:
 * messages are dropped, while statistics go into one collection, which queryStats() returns.
 */
#pragma once

#include "platform/observe/log.h"
#include "platform/observe/span.h"
#include "platform/observe/statistics.h"

/// The default answers of loggers in tests: no ids, no span, trace level 0.
template <class I> class PlainLogger : public CInterfaceOf<I>
{
public:
    unsigned queryTraceLevel() const override { return 0; }
    const char *queryGlobalId() const override { return nullptr; }
    const char *queryLocalId() const override { return nullptr; }
    const char *queryCallerId() const override { return nullptr; }
    // Unlike the ids and header sets, this is not a null pointer but the shared null span.
    ISpan *queryActiveSpan() const override { return observe::queryNullSpan(); }
    void setActiveSpan(ISpan *) const override {}
    NameValueSet *getSpanContext() const override { return nullptr; }
    NameValueSet *getClientHeaders() const override { return nullptr; }
    void setSpanAttribute(const char *, const char *) const override {}
    void setSpanAttribute(const char *, uint64_t) const override {}
    void recordStatistics(IStatisticGatherer &) const override {}
};

/// Collects statistics, but writes no messages.
class SilentLogger : public PlainLogger<IContextLogger>
{
public:
    void CTXLOGva(const LogMsgCategory &, LogMsgCode, const char *, va_list) const override {}
    void logOperatorExceptionVA(IException *, const char *, unsigned, const char *, va_list) const override {}
    void noteStatistic(StatisticKind kind, uint64_t value) const override { stats.add(kind, value); }
    void setStatistic(StatisticKind kind, uint64_t value) const override { stats.set(kind, value); }
    // The first argument is ignored, so whatever its value, the figures land in the same
    // collection.
    void mergeStats(unsigned, const CRuntimeStatisticCollection &from) const override { stats.merge(from); }
    const CRuntimeStatisticCollection &queryStats() const override { return stats; }

    // Mutable because the interface's logging methods are const but still have to record. It is
    // public, so a test can also reach it directly.
    mutable CRuntimeStatisticCollection stats{allStatistics};
};
