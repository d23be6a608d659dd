/*
 * Allocates the fixed-size blocks that hold packets, using one SizeHeap in a run heap of its own,
 * which has no limit and no time limiter. The heap is created on first use and is not deleted.
 * From then on the block size is fixed, because the start of a block is found by masking an
 * address with it. A block can also be charged to a query's run, which it then holds until its
 * last release discharges the bytes.
 */
#include "platform/rowmem/blocks.h"
#include "platform/core/clock.h"
#include "platform/rowmem/heap.h"

#include <bit>

namespace quirnmem {

size32_t DATA_ALIGNMENT_SIZE = 2048;
std::atomic<unsigned> numRefusedBlocks{0};

/// Allocates data blocks from pages of the process, in the same way as rows.
class BlockHeap : public IDataBlockSource
{
public:
    DataBlock *tryAllocate() override
    {
        // The head of a place and the start of a DataBlock share their memory, so the heap's count
        // is the block's count. The place may have been used before, so `account` has to be reset.
        auto *block = reinterpret_cast<DataBlock *>(heap.allocateShared(0));
        if (block)
            block->account.store(nullptr, std::memory_order_relaxed);
        else
            numRefusedBlocks.fetch_add(1, std::memory_order_relaxed);
        return block;
    }
    DataBlock *allocate() override
    {
        if (DataBlock *block = tryAllocate())
            return block;
        throw createHeapFullException(DATA_ALIGNMENT_SIZE, 0);
    }
    StringBuffer &getStats(StringBuffer &out) override
    {
        return out.appendFormat(" blocks=%u pages=%u size=%u", active(), unsigned(run.numPages()), DATA_ALIGNMENT_SIZE);
    }

    unsigned active()
    {
        unsigned alive = 0;
        heap.forEachPage([&](Page &page, char *end) {
            for (char *place = page.start; place < end; place += page.placeSize)
                alive += reinterpret_cast<RowHead *>(place)->count.load(std::memory_order_relaxed) != 0;
        });
        return alive;
    }
    unsigned numPages() const { return unsigned(run.numPages()); }
    bool trim() { return heap.trim(); }
    static void free(DataBlock *block, Page &page)
    {
        // Settle the account before the place is freed, because another thread may reuse it at
        // once. The size of the place equals the DATA_ALIGNMENT_SIZE that attachToRowMgr charged.
        if (auto *run = static_cast<RunHeap *>(block->account.load(std::memory_order_relaxed))) {
            run->discharge(page.placeSize);
            run->drop();
        }
        freePlace(reinterpret_cast<RowHead *>(block), page);
    }

private:
    static RunHeap &openRun()
    {
        // Without a limiter and with PageUse::blocks, takePages does not wait for a turn, and
        // returns null when it gets no page.
        RunHeap &run = *RunHeap::open(0, nullptr, nullptr, false, cycleCount());
        run.rowUse = PageUse::blocks;
        return run;
    }

    RunHeap &run = openRun();
    SizeHeap heap{run, DATA_ALIGNMENT_SIZE};
};

static std::atomic<BlockHeap *> blockHeap{nullptr}; // created for the first block
static Mutex makingBlockHeap;

static BlockHeap &needBlockHeap()
{
    if (BlockHeap *heap = blockHeap.load(std::memory_order_acquire))
        return *heap;
    LockScope block(makingBlockHeap);
    if (!blockHeap.load(std::memory_order_relaxed))
        blockHeap.store(new BlockHeap, std::memory_order_release);
    return *blockHeap.load(std::memory_order_relaxed);
}

IDataBlockSource *queryDataBlocks() { return &needBlockHeap(); }

void configureDataBlocks(size32_t alignment)
{
    REQUIRE(std::has_single_bit(alignment) && alignment >= 1024 && alignment <= 16384);
    // needBlockHeap creates the heap under the same lock, so none can appear between the check and
    // the assignment.
    LockScope block(makingBlockHeap);
    if (alignment == DATA_ALIGNMENT_SIZE)
        return;
    if (blockHeap.load(std::memory_order_relaxed))
        throwError(MSGAUD_operator, errorBadUse, "The size of data blocks cannot be set while they are in use");
    DATA_ALIGNMENT_SIZE = alignment;
}

bool trimDataBlocks()
{
    BlockHeap *heap = blockHeap.load(std::memory_order_acquire);
    return heap && heap->trim();
}

unsigned getDataBufferPages()
{
    BlockHeap *heap = blockHeap.load(std::memory_order_acquire);
    return heap ? heap->numPages() : 0;
}

unsigned getDataBuffersActive()
{
    BlockHeap *heap = blockHeap.load(std::memory_order_acquire);
    return heap ? heap->active() : 0;
}

void freeDataBlock(const void *row, Page &page)
{
    // With blocks of 2048 bytes, a row at 0x12345a10 lies in the block at 0x12345800.
    auto address = reinterpret_cast<uintptr_t>(row) & ~uintptr_t(DATA_ALIGNMENT_SIZE - 1);
    BlockHeap::free(reinterpret_cast<DataBlock *>(address), page);
}

bool DataBlock::Release() const
{
    bool last = HeapletBase::dropIsLast(this);
    if (last)
        HeapletBase::release(this);
    return last;
}

bool DataBlock::attachToRowMgr(IRowManager *manager)
{
    if (!manager || account.load(std::memory_order_relaxed))
        return true;
    RunHeap &run = runOf(*manager);
    if (!run.chargeReply(DATA_ALIGNMENT_SIZE))
        return false;
    // Hold the run before the block points to it, because BlockHeap::free drops that hold. The
    // loser of a race undoes both the charge and the hold.
    run.hold();
    void *none = nullptr;
    if (!account.compare_exchange_strong(none, &run, std::memory_order_release, std::memory_order_relaxed)) {
        run.discharge(DATA_ALIGNMENT_SIZE); // another thread has attached the block first
        run.drop();
    }
    return true;
}

} // namespace quirnmem
