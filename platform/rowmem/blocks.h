#pragma once

#include "platform/core/text.h"
#include "platform/core/types.h"
#include "platform/rowmem/rowmem.h"

#include <atomic>
#include <cstddef>

namespace quirnmem {

/// Before the first block, else error 3031. The alignment is the size of a block, a power of two from 1024 to 16384.
void configureDataBlocks(size32_t alignment);

/// A packet's bytes, with counted references. Rows inside it are linked and released like any row and hold the block.
class DataBlock
{
public:
    static constexpr size32_t headSize = 32;

    void Link() const { HeapletBase::link(this); }
    bool Release() const; // true = the block is gone
    byte *data() { return reinterpret_cast<byte *>(this) + headSize; }
    static size32_t dataSize() { return DATA_ALIGNMENT_SIZE - headSize; }
    /// Counts the block against a query until its last release. False when that passes the query's limit. Never throws
    /// and never calls foreign code: it runs on receiving threads. A null manager or a block that is attached already:
    /// true.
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
    virtual DataBlock *allocate() = 0;                     // one reference; throws IHeapFullException
    virtual DataBlock *tryAllocate() = 0;                  // null instead
    virtual StringBuffer &getStats(StringBuffer &out) = 0; // " blocks=%u pages=%u size=%u"

protected:
    ~IDataBlockSource() = default;
};
IDataBlockSource *queryDataBlocks(); // borrowed, never null

} // namespace quirnmem
