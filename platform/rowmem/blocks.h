#pragma once

#include "platform/core/text.h"
#include "platform/core/types.h"
#include "platform/rowmem/rowmem.h"

#include <atomic>
#include <cstddef>

namespace quirnmem {

/// Sets the size of blocks, which is also their alignment: a power of two from 1024 to 16384. Call it before the first
/// block is allocated; after that it throws error 3031.
void configureDataBlocks(size32_t alignment);

/// Holds the bytes of a packet, with counted references. Rows inside a block are linked and released like any other
/// row, and keep the block alive.
class DataBlock
{
public:
    static constexpr size32_t headSize = 32;

    void Link() const { HeapletBase::link(this); }
    bool Release() const; // returns true if the block was freed
    byte *data() { return reinterpret_cast<byte *>(this) + headSize; }
    static size32_t dataSize() { return DATA_ALIGNMENT_SIZE - headSize; }
    /// Counts the block towards a query's memory until its last release. Returns false if that would exceed the query's
    /// limit (and, if the run has relievers, twice the limit), and true if the manager is null or the block is attached
    /// already. It never throws and calls no code of others, because it runs on receiving threads.
    bool attachToRowMgr(IRowManager *manager);

private:
    friend class BlockHeap;
    std::atomic<uint32_t> count;
    uint32_t nextFree;
    std::atomic<void *> account;
    uint64_t reserved[2];
};
static_assert(sizeof(DataBlock) == DataBlock::headSize);

class IDataBlockSource
{
public:
    virtual DataBlock *allocate() = 0;                     // returns one reference; throws IHeapFullException
    virtual DataBlock *tryAllocate() = 0;                  // returns null instead of throwing
    virtual StringBuffer &getStats(StringBuffer &out) = 0; // appends " blocks=%u pages=%u size=%u"

protected:
    ~IDataBlockSource() = default;
};
IDataBlockSource *queryDataBlocks(); // borrowed, never null

} // namespace quirnmem
