#pragma once

#include "platform/runtime/allocator.h"

namespace quirnmem {
class IRowManager;
}

/// One allocator for each format, activity and flags. Any thread. The callback is borrowed and asked once for each,
/// outside of the lock.
IRowAllocatorMetaActIdCache *createRowAllocatorCache(IRowAllocatorMetaActIdCacheCallback *callback);

/// Over a row pool of the manager, which is borrowed. The cache serves child formats; it is not linked.
IEngineRowAllocator *createQuirnRowAllocator(IRowAllocatorMetaActIdCache *cache, quirnmem::IRowManager &rowManager,
                                             IOutputMetaData *meta, unsigned activityId, unsigned allocatorId,
                                             unsigned heapFlags);
/// The same with a checksum behind each row, checked when the row ends: a changed row is reported in the log.
IEngineRowAllocator *createCrcQuirnRowAllocator(IRowAllocatorMetaActIdCache *cache, quirnmem::IRowManager &rowManager,
                                                IOutputMetaData *meta, unsigned activityId, unsigned allocatorId,
                                                unsigned heapFlags);
