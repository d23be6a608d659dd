#pragma once

#include "platform/rowmem/rowmem.h"
#include "platform/runtime/meta.h"
#include "platform/streams/rowallocators.h"
#include "tests/fuzz/fuzz.h"

/// Row memory as a query has it.
class Rows : IRowAllocatorMetaActIdCacheCallback
{
public:
    IEngineRowAllocator *getAllocator(IOutputMetaData *meta) { return cache->getAllocator(meta, 1, 0); }
    void mustBeFree() { MUST_HOLD(!manager->hasLiveRows()); }

private:
    IEngineRowAllocator *createAllocator(IRowAllocatorMetaActIdCache *all, IOutputMetaData *meta, unsigned activityId,
                                         unsigned cacheId, unsigned heapFlags) const override
    {
        return createQuirnRowAllocator(all, *manager, meta, activityId, cacheId, heapFlags);
    }
    Owned<IRowAllocatorMetaActIdCache> cache{createRowAllocatorCache(this)};
    Owned<quirnmem::IRowManager> manager{quirnmem::createRowManager(1 << 28)};
};

/// Of every kind of field one.
constexpr const char *fuzzedLayout =
    "unsigned4 id; string name; dataset{real8 x; set<string> tags; dataset{int3 a} inner} points; bool b; "
    "bigint5 big; decimal10_2 money; udecimal7_7 part; real4 r; string5 s; data d; data3 f; set<decimal5_1> n; "
    "inline{string k; unsigned2 v} pairs";

/// A row that was read is read by its query: everything in it must be usable.
void useRow(IOutputMetaData &meta, const void *row);
