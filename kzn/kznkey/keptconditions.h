#pragma once

#include "platform/core/error.h"
#include "platform/runtime/fieldranges.h"
#include "platform/runtime/filter.h"

#include <vector>

class MemoryBuffer;

/// Keeps the conditions for several keys, so that the helper has to create them only once.
class KeptConditions final : public IIndexReadContext
{
public:
    void append(IKeySegmentMonitor *) override { throwUnexpectedCall("append"); }
    void append(FFoption, const IFieldFilter *taken) override { filters.emplace_back(taken); }
    void append(const RtlRecord &given, const FieldRanges &added) override
    {
        if (record || !filters.empty())
            return IIndexReadContext::append(given, added);
        record = &given;
        ranges = added;
    }
    void clear()
    {
        filters.clear();
        record = nullptr;
    }
    void handTo(IIndexReadContext &out) const
    {
        if (record)
            out.append(*record, ranges);
        for (const Owned<const IFieldFilter> &filter : filters)
            out.append(FFnone, filter.getLink());
    }

    // These are for agents, which have the same record
    void serialize(const RtlRecord &conditioned, MemoryBuffer &out) const;
    void deserialize(const RtlRecord &conditioned, MemoryBuffer &in);

private:
    const RtlRecord *record = nullptr; // record of the ranges; null if there are no ranges
    FieldRanges ranges;
    std::vector<Owned<const IFieldFilter>> filters;
};
