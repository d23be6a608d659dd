#pragma once

#include "platform/core/error.h"
#include "platform/core/refcount.h"
#include "platform/core/runscope.h"
#include "platform/core/types.h"
#include "platform/rowmem/row.h"

#include <utility>

class CRuntimeStatisticCollection;
class IContextLogger;
class IPerfMonHook;
class IPropertyTree;
class IStatisticTarget;

namespace quirnmem {

// ---- The row memory of one run of a query ----------------------------------------------------------------------

/// Limits the time of a run. Its checkAbort stops the thread that allocates.
class ITimeLimiter : public IRunCheck
{
public:
    virtual unsigned checkInterval() const = 0; // ms between calls

    // The others are for runs that need so much that they may have to wait for each other: see turns.h.
    virtual uint64_t cameAt() const { return 0; }       // when its request came, in cycles; 0: others wait for it
    virtual bool mayStartOver() const { return false; } // whether checkAbort ends it if mustGiveWay says so
    virtual void leavePlace() {}                        // the run has to wait; throws if too many do

protected:
    ~ITimeLimiter() = default;
};

/// Bits without a name here are ignored, because queries may pass any number as a hint.
enum QuirnHeapFlags : unsigned
{
    QHFnone = 0,
    QHFblocked = 1,       // the pool reserves several rows at a time
    QHFunique = 4,        // the pool has a heap of its own, which freeAll requires
    QHFscanning = 128,    // a hint without effect
    QHFdelayrelease = 256 // a hint without effect
};

/// Does what is necessary when a finished row is freed: it releases the child rows. It must not throw.
class IRowEnd
{
public:
    virtual void endRow(void *row) = 0;

protected:
    ~IRowEnd() = default;
};

enum class Relief
{
    nothing, // there is nothing to give
    later, // another thread is working on the rows: ask again soon. That thread must not allocate rows in the meantime
    given
};

/// Can release row memory if it runs short, for example by writing rows to disk.
class IMemoryReliever
{
public:
    virtual unsigned reliefCost() const = 0; // relievers with a lower cost are asked first
    /// Any thread that allocates may call this. So it must not wait for a lock that a thread may hold while allocating;
    /// use a try-lock. If it throws and no other reliever releases memory, the allocation fails with its exception.
    virtual Relief relieve() = 0;

protected:
    ~IMemoryReliever() = default;
};

/// Allocates rows of one size. Any thread may use it. The memory is not cleared.
class IRowPool : public IInterface
{
public:
    [[nodiscard]] virtual void *allocate() = 0; // returns one reference
    virtual void trim() = 0;                    // returns reserved and completely free pages
    /// Frees every row, whatever its reference count, and calls the end hooks of finished rows. Requires QHFunique. No
    /// other thread may use the pool or its rows during the call.
    virtual void freeAll() = 0;
    virtual void gatherStats(CRuntimeStatisticCollection &into) const = 0;
};

/// Allocates rows whose size becomes known while they are written. allocate() without arguments uses the initial size.
class IVariableRowPool : public IRowPool
{
public:
    using IRowPool::allocate;
    [[nodiscard]] virtual void *allocate(size32_t size, size32_t &capacity) = 0;
    /// Makes room in a row that has only one reference. It may move the row, and then the old address is invalid. The
    /// capacity grows by at least half, or by an eighth if memory is short. If it throws, the row is unchanged.
    [[nodiscard]] virtual void *grow(void *row, size32_t used, size32_t needed, size32_t &capacity) = 0;
    /// Moves the row to a smaller place if that saves at least half of its memory.
    [[nodiscard]] virtual void *finish(void *row, size32_t size) = 0;
};

/// Manages the rows of one run, its memory limit and its memory use. Any thread may use it. Release all objects that
/// hold rows before the manager. It logs rows that are left as a leak, and their memory is freed when they are
/// released.
class IRowManager : public IInterface
{
public:
    /// Allocates a plain row of any size, without an end hook.
    [[nodiscard]] virtual void *allocate(size_t size, unsigned activityId) = 0;
    virtual IRowPool *createPool(size32_t rowSize, unsigned activityId, unsigned heapFlags, IRowEnd *end = nullptr) = 0;
    virtual IVariableRowPool *createVariablePool(size32_t initialSize, unsigned activityId, unsigned heapFlags,
                                                 IRowEnd *end = nullptr) = 0;

    virtual void setMemoryLimit(memsize_t bytes) = 0; // at least 4 MiB; 0: only the limit of the process holds
    virtual memsize_t getMemoryUsage() = 0;           // in bytes; counts whole pages, and attached data blocks
    virtual bool isMemoryShort() = 0;                 // whether the run uses more than half of what it may use
    virtual memsize_t getPeakUsage() = 0;
    virtual void setTracePeak(bool on) = 0; // logs each new peak with the five activities that use most memory
    virtual void reportPeak(IStatisticTarget &target) = 0;
    virtual bool hasLiveRows() = 0;
    virtual void reportLeaks() = 0;

    virtual void addReliever(IMemoryReliever *reliever) = 0; // borrowed
    /// Waits for a call of the reliever to end, so the reliever must not call this itself.
    virtual void removeReliever(IMemoryReliever *reliever) = 0;
    /// Call this before you wait for data blocks. Threads that receive them cannot ask the relievers, so this does it
    /// if the run has exceeded its limit, or if blocks found no memory.
    virtual void makeRoomForReplies() = 0;

    /// Whether requests that came earlier need the memory of the run, so that it should start over.
    virtual bool mustGiveWay() const = 0;
    virtual void waitForTurn() = 0; ///< call it before a request that has started over runs again

    /// Logs the rows that are left, and forgets the time limiter and the logger, which end with the run.
    virtual void endRun() = 0;
    /// Only forgets them, because rows of ONCE values stay.
    virtual void detachRun() = 0;
};

/// The row memory of a run, which ends with this object. Others may hold the manager longer: for example, threads that
/// still bring replies.
class RunMemory
{
public:
    RunMemory() = default;
    explicit RunMemory(IRowManager *taken) : manager(taken) {}
    RunMemory(RunMemory &&) = default;
    RunMemory &operator=(RunMemory &&other) noexcept
    {
        std::swap(manager, other.manager);
        return *this;
    }
    ~RunMemory()
    {
        if (manager)
            manager->endRun();
    }

    IRowManager *get() const { return manager.get(); }
    IRowManager *operator->() const { return manager.get(); }
    IRowManager &operator*() const { return *manager; }
    explicit operator bool() const { return bool(manager); }

private:
    Owned<IRowManager> manager;
};

/// The limiter and the logger are borrowed until the run ends. The cache of row formats holds the end hooks, and is
/// linked until the manager ends. If `checkRows` is set, freed rows are overwritten, and checked for changes before
/// their memory is reused.
RunMemory createRowManager(memsize_t memoryLimit, ITimeLimiter *limiter, const IContextLogger &logger,
                           IInterface *allocatorCache = nullptr, bool checkRows = false);
/// Creates a manager for rows that belong to no run: a new reference. It writes to the log of the process.
IRowManager *createRowManager(memsize_t memoryLimit = 0);

// ---- The row memory of the process -----------------------------------------------------------------------------

/// Whether more than half of it is in use.
bool isRowMemoryShort();

/// Thrown if the row memory of the process is full. The caller may wait for memory instead of failing.
class IHeapFullException : public IOutOfMemoryException
{
};

/// Reserves the row memory. Call it only while no row memory is in use. Without this call, the first use reserves 1
/// GiB. If `warnAt` is not 0, a separate thread calls warn->relieve() when more than `warnAt` bytes are in use.
void setTotalMemoryLimit(bool hugePages, bool transparentHugePages, bool retainMemory, bool lockMemory, memsize_t limit,
                         memsize_t warnAt, IMemoryReliever *warn);
void setMemoryOptions(IPropertyTree *options); // reads "@heapCheckRows", which sets `checkRows` for every manager
void setMemTraceLevel(unsigned level); // 0: nothing; 1: limits, leaks and full memory; 2: also the end of each manager
void setMemTraceSizeLimit(memsize_t bytes); // logs each row of at least this size; 0: off
/// The shortest time between two log lines with the figures below; 0: never.
void setMemoryStatsInterval(uint64_t seconds);
/// New reference; adds the same figures to the monitor's line.
[[nodiscard]] IPerfMonHook *createQuirnMemStatsPerfMonHook();

int lockQuirnMem(bool lock); // returns 0 or the system's error number; after an error nothing has changed
bool getQuirnMemLocked();
memsize_t getTotalMemoryLimit();
unsigned getHeapAllocated(); // in use, in MiB
unsigned getHeapPercentAllocated();
unsigned getDataBufferPages();   // pages that hold data blocks
unsigned getDataBuffersActive(); // data blocks in use

/// Returns whether the bytes contain the address of a row of that run, at any offset. Numbers that only look like an
/// address of row memory do not count.
bool hasRowAddress(IRowManager &manager, const void *bytes, size_t size);

/// Frees the row memory. Call it after the last manager has ended. If rows are still alive, it logs this and keeps the
/// memory.
void releaseQuirnHeap();

} // namespace quirnmem
