#pragma once

#include "platform/runtime/allocator.h"

namespace quirnmem {
class IRowManager;
}

/// Creates a cache with one allocator for each combination of format, activity and flags. Any thread may use it. It
/// borrows the callback, and calls it once for each allocator, without holding the lock.
IRowAllocatorMetaActIdCache *createRowAllocatorCache(IRowAllocatorMetaActIdCacheCallback *callback);

/// Creates an allocator over a row pool of the manager, which is borrowed. The cache provides the allocators of child
/// rows and is not linked.
IEngineRowAllocator *createQuirnRowAllocator(IRowAllocatorMetaActIdCache *cache, quirnmem::IRowManager &rowManager,
                                             IOutputMetaData *meta, unsigned activityId, unsigned allocatorId,
                                             unsigned heapFlags);
/// Creates an allocator that stores a checksum after each row and checks it when the row is released. It logs an error
/// if a row was changed.
IEngineRowAllocator *createCrcQuirnRowAllocator(IRowAllocatorMetaActIdCache *cache, quirnmem::IRowManager &rowManager,
                                                IOutputMetaData *meta, unsigned activityId, unsigned allocatorId,
                                                unsigned heapFlags);
