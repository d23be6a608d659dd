#pragma once

// Allocators make rows and row sets.
//
// A row set is a block of the row heap with a reference count, which holds pointers to rows. Null pointers mark the
// ends of groups, or free slots of a dictionary. A set with more than one reference is never changed: builders copy it
// first.

#include "platform/core/refcount.h"
#include "platform/core/types.h"

class CRuntimeStatisticCollection;
struct ICodeContext;
struct IOutputMetaData;
struct IOutputRowDeserializer;
struct IOutputRowSerializer;

const byte **rtlLinkRowset(const byte **rowset);            // adds a reference to the SET; null stays null
void rtlReleaseRowset(size32_t count, const byte **rowset); // the last call releases all rows and the array

struct IEngineRowAllocator : IInterface // makes rows of one format; thread-safe
{
    // Returns a row with one reference. Pass the size of the row as `capacity`, or 0 if it is not known yet. It is set
    // to the room that the row has, which is at least the initial size of the format.
    virtual void *createRow(size32_t &capacity) = 0;
    virtual void *growRow(void *row, size32_t used, size32_t needed, size32_t &capacity) = 0; // may move the row
    // Makes the row immutable; `destruct` will be called for it.
    virtual const void *finalizeRow(void *row, size32_t size, size32_t capacity) = 0;
    virtual void discardRow(void *row) = 0;                  // frees an unfinished row, without `destruct`
    virtual const byte **allocateRowset(size32_t count) = 0; // all pointers are null
    virtual IOutputMetaData *queryOutputMeta() = 0;
    virtual unsigned queryActivityId() const = 0;
    virtual IOutputRowSerializer *createDiskSerializer(ICodeContext *) = 0;
    virtual IOutputRowDeserializer *createDiskDeserializer(ICodeContext *) = 0;
    virtual void gatherStats(CRuntimeStatisticCollection &) = 0; // adds the statistics of this allocator
    // Frees all rows of an allocator that has its own heap, and calls `destruct` for those in use.
    virtual void releaseAllRows() = 0;
    virtual void trim() = 0; // returns unused rows to the heap
    // Returns a new reference to an allocator for the child rows of this allocator's rows. They have another format,
    // but belong to the same activity and heap.
    [[nodiscard]] virtual IEngineRowAllocator *getChildAllocator(IOutputMetaData *child) = 0;
};

struct IRowAllocatorMetaActIdCache : IInterface // has one allocator for each format, activity and flags; thread-safe
{
    [[nodiscard]] virtual IEngineRowAllocator *getAllocator(IOutputMetaData *, unsigned activityId,
                                                            unsigned heapFlags) = 0; // a new reference
};
struct IRowAllocatorMetaActIdCacheCallback // no reference count
{
    virtual IEngineRowAllocator *createAllocator(IRowAllocatorMetaActIdCache *, IOutputMetaData *, unsigned activityId,
                                                 unsigned cacheId, unsigned heapFlags) const = 0;
};

struct IRowInterfaces : IInterface // what a row writer needs
{
    virtual IEngineRowAllocator *queryAllocator() = 0;
    virtual IOutputRowSerializer *querySerializer() = 0;
    virtual IOutputMetaData *queryMeta() = 0;
};
IRowInterfaces *createRowInterfaces(IOutputMetaData *, unsigned activityId, unsigned heapFlags, ICodeContext *);
