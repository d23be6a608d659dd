/*
 * Hands out the memory for rows of one format and activity, and keeps the allocators that do so. A
 * row passes through createRow, through growRow if it outgrows its capacity while it is built, and
 * through finalizeRow, which may move it and arms the call of endRow where one is needed. The pool
 * behind an allocator is opened for its first row. AllocatorCache owns the allocators and gives
 * itself to the callback that creates them, so that they can ask it for the allocators of child
 * formats. They hold it as a plain pointer, so it must outlive those requests.
 */
#include "platform/streams/rowallocators.h"
#include "platform/core/hash.h"
#include "platform/observe/log.h"
#include "platform/observe/statistics.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/firstrow.h"
#include "platform/runtime/meta.h"
#include "platform/runtime/rowbuilder.h"
#include "platform/threads/lock.h"

#include <algorithm>
#include <cstring>

using namespace quirnmem;

// ---- Allocators ------------------------------------------------------------------------------------------------

namespace {

class AllocatorBase : public CInterfaceOf<IEngineRowAllocator>, protected IRowEnd
{
public:
    AllocatorBase(IRowAllocatorMetaActIdCache *cache, IRowManager &rowManager, IOutputMetaData *meta,
                  unsigned activityId, unsigned heapFlags)
        : meta(meta), rowManager(rowManager), activityId(activityId), heapFlags(heapFlags), cache(cache)
    {
    }
    ~AllocatorBase() override
    {
        // The exchange steps to the next entry before the current one, which holds that pointer,
        // is deleted.
        for (Child *child = children.load(); child;)
            delete std::exchange(child, child->next);
    }

    void discardRow(void *row) override { releaseRow(row); }
    const byte **allocateRowset(size32_t count) override
    {
        constexpr size_t fewest = 7; // takes as much memory as a small row, so that both can be on one page
        // With pointers of 8 bytes, a request for 3 rows gets 7 * 8 = 56 bytes and one for 10 rows
        // gets 80. All of them are cleared, so a slot that was not filled yet reads as null.
        const size_t size = std::max<size_t>(count, fewest) * sizeof(const byte *);
        return static_cast<const byte **>(memset(rowManager.allocate(size, activityId), 0, size));
    }
    IOutputMetaData *queryOutputMeta() override { return meta.get(); }
    unsigned queryActivityId() const override { return activityId; }
    IOutputRowSerializer *createDiskSerializer(ICodeContext *context) override
    {
        return meta->createDiskSerializer(context, activityId);
    }
    IOutputRowDeserializer *createDiskDeserializer(ICodeContext *context) override
    {
        return meta->createDiskDeserializer(context, activityId);
    }
    IEngineRowAllocator *getChildAllocator(IOutputMetaData *childMeta) override;

protected:
    const Linked<IOutputMetaData> meta;
    IRowManager &rowManager;
    const unsigned activityId, heapFlags;

private:
    /// The allocator of one child format. It is needed for each row that has children, so it is found without a lock.
    /// Entries are only added.
    struct Child
    {
        IOutputMetaData *meta; // the allocator keeps it alive
        Owned<IEngineRowAllocator> allocator;
        Child *next;
    };
    IRowAllocatorMetaActIdCache *const cache;
    std::atomic<Child *> children{nullptr};
    Mutex childLock; // held while an entry is added
};

// Returns a link that the caller owns. The cache is asked only when the list has no entry for the
// format. This matters with QHFunique, for which the cache makes a new allocator on each call: the
// list is what lets all rows of this allocator share one per child format.
IEngineRowAllocator *AllocatorBase::getChildAllocator(IOutputMetaData *childMeta)
{
    auto find = [&]() -> IEngineRowAllocator * {
        for (Child *child = children.load(std::memory_order_acquire); child; child = child->next)
            if (child->meta == childMeta)
                return child->allocator.getLink();
        return nullptr;
    };
    if (IEngineRowAllocator *known = find())
        return known;
    LockScope block(childLock);
    // Another thread may have added the format between the first search and the lock, and a second
    // entry for it must not arise.
    if (IEngineRowAllocator *known = find())
        return known;
    Owned<IEngineRowAllocator> made(cache->getAllocator(childMeta, activityId, heapFlags));
    // The release store comes after the entry is complete and pairs with the acquire load in
    // `find`, so a reader without the lock sees all its members. The list takes one link here, and
    // the other goes to the caller.
    children.store(new Child{childMeta, Owned<IEngineRowAllocator>(made.getLink()), children.load()},
                   std::memory_order_release);
    return made.detach();
}

/// A pool that is created for its first row. Many activities only pass on rows that others have made, or write rows
/// where no pool is needed.
template <class Pool> class PoolWhenUsed
{
public:
    PoolWhenUsed() = default;
    ~PoolWhenUsed() { releaseIfSet(query()); }
    PoolWhenUsed(const PoolWhenUsed &) = delete;
    PoolWhenUsed &operator=(const PoolWhenUsed &) = delete;

    Pool *query() const { return made.load(std::memory_order_acquire); } // null: no row was made yet
    template <class Make> Pool &use(Make make)
    {
        Pool *known = query();
        return __builtin_expect(known != nullptr, 1) ? *known : *open(make);
    }

private:
    // The slow path of `use`, kept out of line so that the usual path stays a load and a test.
    // Threads may get here together and each make a pool. The first exchange wins; for the others
    // it fails and puts the winner's pool into `others`, and their own pool is released by `pool`.
    template <class Make> [[gnu::noinline]] Pool *open(Make make)
    {
        rtlFirstRow = {.isAnnounced = true};
        Owned<Pool> pool(make());
        Pool *others = nullptr; // another thread may have created one first
        return made.compare_exchange_strong(others, pool.get(), std::memory_order_acq_rel) ? pool.detach() : others;
    }

    std::atomic<Pool *> made{nullptr};
};

// Adds the pool to the base. Statistics, trimming and freeing do nothing while there is no pool,
// and do not create one. As a member of the derived class, the pool is destroyed before the format
// and the child allocators in the base.
template <class Pool> class PooledAllocator : public AllocatorBase
{
public:
    using AllocatorBase::AllocatorBase;

    void gatherStats(CRuntimeStatisticCollection &into) override
    {
        if (Pool *made = pool.query())
            made->gatherStats(into);
    }
    void releaseAllRows() override
    {
        if (Pool *made = pool.query())
            made->freeAll();
    }
    void trim() override
    {
        if (Pool *made = pool.query())
            made->trim();
    }

protected:
    // The pool reaches this through IRowEnd, which it is given only if `needsEnd` is set.
    void endRow(void *row) override { meta->destruct(static_cast<byte *>(row)); }

    PoolWhenUsed<Pool> pool;
};

class FixedAllocator : public PooledAllocator<IRowPool>
{
public:
    FixedAllocator(IRowAllocatorMetaActIdCache *cache, IRowManager &rowManager, IOutputMetaData *meta,
                   unsigned activityId, unsigned heapFlags)
        : PooledAllocator(cache, rowManager, meta, activityId, heapFlags), size(meta->getFixedSize()),
          needsEnd(meta->getMetaFlags() & MDFneeddestruct)
    {
    }
    void *createRow(size32_t &capacity) override
    {
        capacity = size;
        auto make = [this] { return rowManager.createPool(size, activityId, heapFlags, needsEnd ? this : nullptr); };
        return pool.use(make).allocate();
    }
    // A row of fixed size has its full capacity from the start, so a request for more means that
    // its fields do not fit the format.
    void *growRow(void *, size32_t, size32_t needed, size32_t &) override
    {
        rtlThrowFieldOverflow(needed, size, "row");
    }
    const void *finalizeRow(void *row, size32_t, size32_t) override
    {
        // Armed only now, when all fields are written, because destruct reads them.
        if (needsEnd)
            HeapletBase::armEnd(row);
        return row;
    }

private:
    const size32_t size;
    const bool needsEnd;
};

class VariableAllocator : public PooledAllocator<IVariableRowPool>
{
public:
    VariableAllocator(IRowAllocatorMetaActIdCache *cache, IRowManager &rowManager, IOutputMetaData *meta,
                      unsigned activityId, unsigned heapFlags, bool alwaysEnds = false)
        : PooledAllocator(cache, rowManager, meta, activityId, heapFlags), initialSize(meta->getRecordSize(nullptr)),
          needsEnd(alwaysEnds || (meta->getMetaFlags() & MDFneeddestruct))
    {
    }
    // On entry `capacity` is the size that the caller wants, or 0 if it is unknown; on return it
    // is what the pool gave. With an initial size of 32, a request for 20 becomes 32, while 0
    // takes the expected size.
    void *createRow(size32_t &capacity) override
    {
        const size32_t size = capacity ? std::max(capacity, initialSize) : expectedSize.load(std::memory_order_relaxed);
        return usePool().allocate(size, capacity);
    }
    void *growRow(void *row, size32_t used, size32_t needed, size32_t &capacity) override
    {
        return usePool().grow(row, used, needed, capacity);
    }
    const void *finalizeRow(void *row, size32_t size, size32_t) override
    {
        void *finished = usePool().finish(row, size);
        const size32_t expected = expectedSize.load(std::memory_order_relaxed);
        // The expectation rises with a larger row and can fall only when `finish` moved the row.
        // With an initial size of 20, a row of 300 bytes raises 48 to 300; one of 100 bytes then
        // lowers it to 100 if it was moved, and otherwise leaves 300. A row of 10000 bytes gives
        // 4096. The inner max keeps the upper limit of clamp from falling below the lower one.
        // Relaxed order is enough, because the value is only a hint.
        if (size > expected || finished != row)
            expectedSize.store(std::clamp(size, initialSize, std::max(initialSize, mostExpected)),
                               std::memory_order_relaxed);
        if (needsEnd)
            HeapletBase::armEnd(finished);
        return finished;
    }

protected:
    IVariableRowPool &usePool()
    {
        return pool.use([this] {
            return rowManager.createVariablePool(initialSize, activityId, heapFlags, needsEnd ? this : nullptr);
        });
    }

    const size32_t initialSize;
    const bool needsEnd;

private:
    /// A row of unknown size starts with the size that the last one reached, so that few rows have to move while they
    /// are built.
    static constexpr size32_t firstExpected = 48, mostExpected = 4096;
    // Uses initialSize, which therefore has to be declared before it.
    std::atomic<size32_t> expectedSize{std::max(initialSize, firstExpected)};
};

/// Stores the size and the checksum of each row in the last bytes of the row's memory.
class CheckedAllocator : public VariableAllocator
{
public:
    CheckedAllocator(IRowAllocatorMetaActIdCache *cache, IRowManager &rowManager, IOutputMetaData *meta,
                     unsigned activityId, unsigned heapFlags)
        : VariableAllocator(cache, rowManager, meta, activityId, heapFlags, true)
    {
    }
    // Reserves 8 bytes more than the row needs and hides them from the builder: a request for 100
    // asks the pool for 108, and if that gives 112, the builder may use 104. It starts from
    // initialSize, as the finalizeRow of this class does not maintain an expected size.
    void *createRow(size32_t &capacity) override
    {
        const size32_t size = std::max(capacity, initialSize);
        if (size > UINT32_MAX - sizeof(Seal))
            throwOutOfMemory(size);
        void *row = usePool().allocate(size + sizeof(Seal), capacity);
        capacity -= sizeof(Seal);
        return row;
    }
    void *growRow(void *row, size32_t used, size32_t needed, size32_t &capacity) override
    {
        // Without this check the sum could wrap: 4294967291 + 8 would become 3.
        if (needed > UINT32_MAX - sizeof(Seal))
            throwOutOfMemory(needed);
        void *grown = usePool().grow(row, used, needed + sizeof(Seal), capacity);
        capacity -= sizeof(Seal);
        return grown;
    }
    const void *finalizeRow(void *row, size32_t size, size32_t) override
    {
        // `finish` comes first, because it may move the row and the seal's place depends on the
        // final capacity. For 20 bytes in a capacity of 32, the seal takes bytes 24 to 31, and
        // bytes 20 to 23 are not covered by the checksum.
        row = usePool().finish(row, size + sizeof(Seal));
        Seal seal{size, checksum(row, size)};
        memcpy(sealOf(row), &seal, sizeof(seal));
        HeapletBase::armEnd(row);
        return row;
    }

private:
    struct Seal
    {
        // The size is stored because only the capacity can be found from the row later.
        uint32_t size, checksum;
    };
    static uint32_t checksum(const void *row, size32_t size)
    {
        Crc32 crc;
        crc.add(size, row);
        return crc.value();
    }
    static byte *sealOf(void *row) { return static_cast<byte *>(row) + HeapletBase::capacity(row) - sizeof(Seal); }

    void endRow(void *row) override
    {
        Seal seal;
        memcpy(&seal, sealOf(row), sizeof(seal));
        // The size is tested first: if the seal itself was overwritten, the checksum could
        // otherwise read past the row's memory. The check has to come before destruct, which may
        // change the row.
        if (seal.size > HeapletBase::capacity(row) - sizeof(Seal) || seal.checksum != checksum(row, seal.size))
            logInternalError("Assertion failed: a row of activity %u was changed after it was finished", activityId);
        VariableAllocator::endRow(row);
    }
};

} // namespace

IEngineRowAllocator *createQuirnRowAllocator(IRowAllocatorMetaActIdCache *cache, IRowManager &rowManager,
                                             IOutputMetaData *meta, unsigned activityId, unsigned, unsigned heapFlags)
{
    if (meta->getFixedSize())
        return new FixedAllocator(cache, rowManager, meta, activityId, heapFlags);
    return new VariableAllocator(cache, rowManager, meta, activityId, heapFlags);
}

IEngineRowAllocator *createCrcQuirnRowAllocator(IRowAllocatorMetaActIdCache *cache, IRowManager &rowManager,
                                                IOutputMetaData *meta, unsigned activityId, unsigned,
                                                unsigned heapFlags)
{
    // Fixed formats also get an allocator for variable sizes, since the seal needs room behind the
    // row.
    return new CheckedAllocator(cache, rowManager, meta, activityId, heapFlags);
}

// ---- The cache -------------------------------------------------------------------------------------------------

namespace {

/// Keeps every allocator until the cache ends, because rows need their allocator when they are released.
class AllocatorCache : public CInterfaceOf<IRowAllocatorMetaActIdCache>
{
public:
    explicit AllocatorCache(IRowAllocatorMetaActIdCacheCallback *callback) : callback(callback) {}
    ~AllocatorCache() override
    {
        for (Entry *entry : byActivity)
            while (entry)
                delete std::exchange(entry, entry->next);
    }

    IEngineRowAllocator *getAllocator(IOutputMetaData *meta, unsigned activityId, unsigned heapFlags) override
    {
        LockScope block(lock);
        // Activities 5 and 13 share chain 5, so the search compares the activity too. `first` is a
        // reference, so assigning to it below changes the head of the chain.
        Entry *&first = byActivity[activityId % std::size(byActivity)];
        if (!(heapFlags & QHFunique)) // a caller that asks for a heap of its own must not share one
            for (Entry *entry = first; entry; entry = entry->next)
                if (entry->meta == meta && entry->activityId == activityId && entry->heapFlags == heapFlags)
                    return entry->allocator.getLink();
        Owned<IEngineRowAllocator> made(callback->createAllocator(this, meta, activityId, count++, heapFlags));
        // Unique allocators are entered as well, so that the cache keeps them alive. No later call
        // finds them: one with QHFunique does not search, and one without it has different flags.
        first = new Entry{meta, activityId, heapFlags, std::move(made), first};
        return first->allocator.getLink();
    }

private:
    struct Entry
    {
        IOutputMetaData *meta; // the allocator keeps it alive
        unsigned activityId, heapFlags;
        Owned<IEngineRowAllocator> allocator;
        Entry *next;
    };

    IRowAllocatorMetaActIdCacheCallback *const callback;
    BriefMutex lock;
    unsigned count GUARDED_BY(lock) = 0;
    Entry *byActivity[8] GUARDED_BY(lock){}; // hash chains; most graphs are small, and one is made for each request
};

} // namespace

IRowAllocatorMetaActIdCache *createRowAllocatorCache(IRowAllocatorMetaActIdCacheCallback *callback)
{
    return new AllocatorCache(callback);
}
