#pragma once

#include "platform/core/error.h"
#include "platform/core/refcount.h"
#include "platform/core/runscope.h"
#include "platform/core/types.h"
#include "platform/rowmem/row.h"

class CRuntimeStatisticCollection;
class IContextLogger;
class IPerfMonHook;
class IPropertyTree;
class IStatisticTarget;

namespace quirnmem {

// ---- The row memory of one run of a query ----------------------------------------------------------------------

/// Its checkAbort stops the thread that allocates.
class ITimeLimiter : public IRunCheck
{
public:
    virtual unsigned checkInterval() const = 0; // ms between calls

protected:
    ~ITimeLimiter() = default;
};

/// Bits that are not named here are ignored: queries may give any number as a hint.
enum QuirnHeapFlags : unsigned
{
    QHFnone = 0,
    QHFblocked = 1,       // the pool reserves several rows at a time
    QHFunique = 4,        // a heap of the pool's own, so that freeAll is possible
    QHFscanning = 128,    // a hint without effect
    QHFdelayrelease = 256 // a hint without effect
};

/// What has to be done when a finished row ends: releasing its children. Must not throw.
class IRowEnd
{
public:
    virtual void endRow(void *row) = 0;

protected:
    ~IRowEnd() = default;
};

enum class Relief
{
    nothing, // to give
    later,   // another thread works on its rows: ask again soon. That thread must not allocate rows meanwhile
    given
};

/// Can give up row memory when it runs short, for example by writing rows to disk.
class IMemoryReliever
{
public:
    virtual unsigned reliefCost() const = 0; // lower ones are asked first
    /// Called on any thread that allocates: it must not wait for a lock that anyone holds while allocating (try the
    /// lock). What it throws is the failure of that allocation when nobody else gives anything.
    virtual Relief relieve() = 0;

protected:
    ~IMemoryReliever() = default;
};

/// Rows of one size. Any thread; nothing is cleared.
class IRowPool : public IInterface
{
public:
    [[nodiscard]] virtual void *allocate() = 0; // one reference
    virtual void trim() = 0;                    // gives reserved and wholly free pages back
    /// Only with QHFunique: frees every row, whatever its count, with the end hook of finished ones. Nobody may use the
    /// pool or its rows meanwhile.
    virtual void freeAll() = 0;
    virtual void gatherStats(CRuntimeStatisticCollection &into) const = 0;
};

/// Rows whose size becomes known while they are written. allocate() gives the initial size.
class IVariableRowPool : public IRowPool
{
public:
    using IRowPool::allocate;
    [[nodiscard]] virtual void *allocate(size32_t size, size32_t &capacity) = 0;
    /// For a row that nobody else holds. May move it, and then the old one is gone. Gives at least half as much again;
    /// when it throws, the row is as it was.
    [[nodiscard]] virtual void *grow(void *row, size32_t used, size32_t needed, size32_t &capacity) = 0;
    /// Moves the row to a smaller place when that saves half or more.
    [[nodiscard]] virtual void *finish(void *row, size32_t size) = 0;
};

/// The rows of one run, its limit and its account. Any thread. Row holders go first; what is left at the end is logged
/// as a leak, and its memory returns with the last release of each row.
class IRowManager : public IInterface
{
public:
    /// A plain row of any size, without an end hook.
    [[nodiscard]] virtual void *allocate(size_t size, unsigned activityId) = 0;
    virtual IRowPool *createPool(size32_t rowSize, unsigned activityId, unsigned heapFlags, IRowEnd *end = nullptr) = 0;
    virtual IVariableRowPool *createVariablePool(size32_t initialSize, unsigned activityId, unsigned heapFlags,
                                                 IRowEnd *end = nullptr) = 0;

    virtual void setMemoryLimit(memsize_t bytes) = 0; // 0 = none but the process's; at least 4 MiB
    virtual memsize_t getMemoryUsage() = 0;           // bytes, in whole pages, with attached data blocks
    virtual memsize_t getPeakUsage() = 0;
    virtual void setTracePeak(bool on) = 0; // logs new peaks with the five largest activities
    virtual void reportPeak(IStatisticTarget &target) = 0;
    virtual bool hasLiveRows() = 0;
    virtual void reportLeaks() = 0;

    virtual void addReliever(IMemoryReliever *reliever) = 0;    // borrowed
    virtual void removeReliever(IMemoryReliever *reliever) = 0; // returns after a call in progress; not from inside it

    /// Forgets the time limiter and the logger, which end with the run; rows of ONCE values keep the manager longer.
    virtual void detachRun() = 0;
};

/// New reference. The limiter and the logger are borrowed until detachRun; the cache of row formats, which holds the
/// end hooks, is linked until the manager ends. checkRows: freed rows are overwritten and looked at before they are
/// used again.
IRowManager *createRowManager(memsize_t memoryLimit, ITimeLimiter *limiter, const IContextLogger &logger,
                              IInterface *allocatorCache = nullptr, bool checkRows = false);
/// For rows outside of any run. It logs to the process's log.
IRowManager *createRowManager(memsize_t memoryLimit = 0);

// ---- The row memory of the process -----------------------------------------------------------------------------

/// The process's row memory is used up. Who receives this may wait for memory instead of failing.
class IHeapFullException : public IOutOfMemoryException
{
};

/// Reserves the row memory. Only while none of it is in use; without this call the first use takes 1 GiB.
/// warnAt not 0: warn->relieve() is called, on a thread of its own, when use passes that many bytes.
void setTotalMemoryLimit(bool hugePages, bool transparentHugePages, bool retainMemory, bool lockMemory, memsize_t limit,
                         memsize_t warnAt, IMemoryReliever *warn);
void setMemoryOptions(IPropertyTree *options); // reads "@heapCheckRows": checkRows for every manager
void setMemTraceLevel(unsigned level);         // 0 nothing, 1 limits, leaks and full memory, 2 each manager's end
void setMemTraceSizeLimit(memsize_t bytes);    // logs each row of at least this size; 0 = off
void setMemoryStatsInterval(uint64_t seconds); // one log line of the figures below at most that often; 0 = never
[[nodiscard]] IPerfMonHook *createQuirnMemStatsPerfMonHook(); // new reference; the same figures in the monitor's line

int lockQuirnMem(bool lock); // 0 or the system's error number; then the old state stays
bool getQuirnMemLocked();
memsize_t getTotalMemoryLimit();
unsigned getHeapAllocated(); // MiB in use
unsigned getHeapPercentAllocated();
unsigned getDataBufferPages();   // pages that hold data blocks
unsigned getDataBuffersActive(); // data blocks in use

/// Whether an address of row memory is among the bytes, at any place.
bool hasRowAddress(const void *bytes, size_t size);

/// After the last manager. With rows still alive it logs that and keeps the memory.
void releaseQuirnHeap();

} // namespace quirnmem
