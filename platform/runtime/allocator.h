#pragma once

// Row sets, and where rows come from.
//
// A row set is a counted row-heap block of row pointers; null entries are group ends, or free slots of a dictionary.
// A set with more than one reference is never changed: builders copy it first.

#include "platform/core/refcount.h"
#include "platform/core/types.h"

class CRuntimeStatisticCollection;
struct ICodeContext;
struct IOutputMetaData;
struct IOutputRowDeserializer;
struct IOutputRowSerializer;

const byte **rtlLinkRowset(const byte **rowset);            // one more reference on the SET; null stays null
void rtlReleaseRowset(size32_t count, const byte **rowset); // the last one releases every row and the array

struct IEngineRowAllocator : IInterface // rows of one format; thread-safe
{
    // One reference. `capacity`: the row's size, 0 while that is not known; then what it has room for, at least the
    // format's initial size.
    virtual void *createRow(size32_t &capacity) = 0;
    virtual void *growRow(void *row, size32_t used, size32_t needed, size32_t &capacity) = 0; // may move it
    virtual const void *finalizeRow(void *row, size32_t size, size32_t capacity) = 0; // from now on immutable; destruct
                                                                                      // will run
    virtual void discardRow(void *row) = 0;                  // an unfinished row: freed without destruct
    virtual const byte **allocateRowset(size32_t count) = 0; // all null
    virtual IOutputMetaData *queryOutputMeta() = 0;
    virtual unsigned queryActivityId() const = 0;
    virtual IOutputRowSerializer *createDiskSerializer(ICodeContext *) = 0;
    virtual IOutputRowDeserializer *createDiskDeserializer(ICodeContext *) = 0;
    virtual void gatherStats(CRuntimeStatisticCollection &) = 0; // adds its own
    virtual void releaseAllRows() = 0; // frees every row of an own heap at once, destruct run on live ones
    virtual void trim() = 0;           // gives unused reserved rows back
    // Rows of another format for the same activity in the same heap: the children of this allocator's rows.
    [[nodiscard]] virtual IEngineRowAllocator *getChildAllocator(IOutputMetaData *child) = 0; // new reference
};

struct IRowAllocatorMetaActIdCache : IInterface // one allocator per (format, activity, flags); thread-safe
{
    [[nodiscard]] virtual IEngineRowAllocator *getAllocator(IOutputMetaData *, unsigned activityId,
                                                            unsigned heapFlags) = 0; // new
                                                                                     // reference
};
struct IRowAllocatorMetaActIdCacheCallback // not counted
{
    virtual IEngineRowAllocator *createAllocator(IRowAllocatorMetaActIdCache *, IOutputMetaData *, unsigned activityId,
                                                 unsigned cacheId, unsigned heapFlags) const = 0;
};

struct IRowInterfaces : IInterface // what a row writer needs, in one object
{
    virtual IEngineRowAllocator *queryAllocator() = 0;
    virtual IOutputRowSerializer *querySerializer() = 0;
    virtual IOutputMetaData *queryMeta() = 0;
};
IRowInterfaces *createRowInterfaces(IOutputMetaData *, unsigned activityId, unsigned heapFlags, ICodeContext *);
