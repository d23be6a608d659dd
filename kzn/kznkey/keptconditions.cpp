#include "kzn/kznkey/keptconditions.h"

#include "platform/core/buffer.h"
#include "platform/runtime/storedfilter.h"

void KeptConditions::serialize(const RtlRecord &conditioned, MemoryBuffer &out) const
{
    const unsigned numRanges = record ? ranges.count() : 0;
    out.append(numRanges + unsigned(filters.size()));
    for (unsigned i = 0; i < numRanges; ++i)
        serializeFilter(conditioned, *Owned<IFieldFilter>(ranges.createFilter(*record, i)), out);
    for (const Owned<const IFieldFilter> &filter : filters)
        serializeFilter(conditioned, *filter, out);
}

void KeptConditions::deserialize(const RtlRecord &conditioned, MemoryBuffer &in)
{
    clear();
    unsigned count;
    for (in.read(count); count; --count)
        filters.emplace_back(deserializeFilter(conditioned, in));
}
