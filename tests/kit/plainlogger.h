#pragma once

#include "platform/observe/log.h"
#include "platform/observe/statistics.h"

/// What a logger of tests answers when nobody asks it anything special: no ids, no span, trace level 0.
template <class I> class PlainLogger : public CInterfaceOf<I>
{
public:
    unsigned queryTraceLevel() const override { return 0; }
    const char *queryGlobalId() const override { return nullptr; }
    const char *queryLocalId() const override { return nullptr; }
    const char *queryCallerId() const override { return nullptr; }
    ISpan *queryActiveSpan() const override { return nullptr; }
    void setActiveSpan(ISpan *) const override {}
    NameValueSet *getSpanContext() const override { return nullptr; }
    NameValueSet *getClientHeaders() const override { return nullptr; }
    void setSpanAttribute(const char *, const char *) const override {}
    void setSpanAttribute(const char *, uint64_t) const override {}
    void recordStatistics(IStatisticGatherer &) const override {}
};
