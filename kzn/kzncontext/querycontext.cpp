#include "kzn/kzncontext/querycontext.h"
#include "platform/workunit/workunit.h"

#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "platform/core/caught.h"
#include "platform/formats/rowtext.h"
#include "platform/index/keycache.h"
#include "platform/loader/dllserver.h"
#include "platform/runtime/basics.h"
#include "platform/streams/rowallocators.h"
#include "platform/threads/semaphore.h"
#include "platform/udp/transport.h"

#include <algorithm>
#include <sched.h>

constexpr unsigned longestCheckInterval = 5000; // ms

static constexpr StatisticsMapping graphStatistics{};

CQuirnContextBase::CQuirnContextBase(const IQueryFactory *factory, const IQuirnContextLogger &logctx)
    : factory(factory), logctx(logctx), options(factory->queryOptions()), startCycles(cycleCount()),
      cyclesPerMs(msToCycles(1)), lastLimitCheck(startCycles), globalStats(graphStatistics)
{
}

CQuirnContextBase::~CQuirnContextBase() = default;

// ---- The end of a run ----------------------------------------------------------------------------------------------

void CQuirnContextBase::throwAborted()
{
    LockScope block(abortLock);
    if (!exception)
        setException(Owned<IException>(makeError(errorInternal, "Query was aborted")).get());
    throw exception.getLink();
}

/// This is called for every few rows, by all threads.
void CQuirnContextBase::checkAbort()
{
    if (linuxYield.load(std::memory_order_relaxed))
        sched_yield();
    if (aborted.load(std::memory_order_acquire))
        throwAborted();
    if (IActivityGraph *running = runningGraph.load(std::memory_order_acquire))
        running->checkAbort();
    const uint64_t now = cycleCount();
    if (now - lastLimitCheck.load(std::memory_order_relaxed) < cyclesPerMs && !debugContext)
        return;
    if (QOQ)
        QOQ->handOverHeld();
    checkLimits(); // once the limits are exceeded, this throws for every thread
    lastLimitCheck.store(now, std::memory_order_relaxed);
}

void CQuirnContextBase::checkLimits()
{
    if (isEndDue)
        throwError(errorServerAborted, "The node is shutting down");
    if (debugContext)
        debugContext->checkEnded();
    if (!options.timeLimit && !workUnit)
        return;

    const unsigned now = getElapsedMs();
    if (options.timeLimit && now > options.timeLimit) {
        Owned<IException> late(makeErrorf(errorTimeLimit, "Query %s exceeded time limit (%u ms) - terminated",
                                          factory->queryQueryName(), options.timeLimit));
        LockScope block(abortLock);
        if (!exceptionLogged) {
            exceptionLogged = true;
            logOperatorException(late.get(), nullptr, 0, nullptr);
        }
        throw late.detach();
    }
    if (workUnit && now - lastWuAbortCheck.load(std::memory_order_relaxed) > longestCheckInterval) {
        LockScope block(abortLock);
        if (workUnit->isAborting())
            throwAborted();
        lastWuAbortCheck = now;
    }
}

IException *CQuirnContextBase::getReasonToEnd()
{
    try {
        checkLimits();
        return nullptr;
    } catch (...) {
        return takeCaught();
    }
}

unsigned CQuirnContextBase::checkInterval() const
{
    return options.timeLimit ? std::clamp(options.timeLimit / 10, 10u, longestCheckInterval) : longestCheckInterval;
}

static bool isInterruption(IException *e) { return dynamic_cast<InterruptedSemaphoreException *>(e) != nullptr; }

void CQuirnContextBase::notifyAbort(IException *e)
{
    LockScope block(abortLock);
    if (aborted || isInterruption(e))
        return;
    setException(e);
    aborted.store(true, std::memory_order_release);
    setWUState(WUStateAborting);
}

/// Forgets the failure of a graph. The code that handles it runs the next graph as if nothing had happened. If the
/// whole run was ended from outside, the next check finds that out again.
void CQuirnContextBase::forgetFailure()
{
    LockScope block(abortLock);
    exception.clear();
    if (!aborted)
        return;
    hasAborted = true;
    aborted.store(false, std::memory_order_release);
    setWUState(WUStateRunning);
}

void CQuirnContextBase::beginGraph() { hasAborted = false; }

void CQuirnContextBase::notifyException(IException *e)
{
    LockScope block(abortLock);
    if (!exception && !isInterruption(e))
        setException(e);
}

void CQuirnContextBase::setException(IException *e)
{
    exception.set(e);
    hadException.store(true, std::memory_order_release);
}

void CQuirnContextBase::throwPendingException()
{
    if (!hadException.load(std::memory_order_acquire)) // each graph calls this at its end
        return;
    LockScope block(abortLock);
    if (exception)
        throw exception.detach();
}

// ---- The workunit --------------------------------------------------------------------------------------------------

void CQuirnContextBase::setWUState(WUState state)
{
    if (workUnit) {
        Owned<IWorkUnit> locked(workUnit->lock());
        locked->setState(state);
    }
}

bool CQuirnContextBase::checkWuAborted() { return workUnit && workUnit->isAborting(); }

IWorkUnit *CQuirnContextBase::updateWorkUnit() const { return workUnit ? workUnit->lock() : nullptr; }

IWorkUnit *CQuirnContextBase::lockStatsTarget() const
{
    const Owned<IConstWorkUnit> &target = workUnit ? workUnit : statsWu;
    return target ? target->lock() : nullptr;
}

// ---- Rows ----------------------------------------------------------------------------------------------------------

quirnmem::IRowManager &CQuirnContextBase::openRowMemory() const
{
    LockScope block(rowMemoryLock);
    if (!rowManager) {
        auto &run = const_cast<CQuirnContextBase &>(*this);
        allocatorMetaCache.take(createRowAllocatorCache(&run));
        rowManager = quirnmem::createRowManager(options.memoryLimit, &run, logctx, allocatorMetaCache.get());
        usedRowManager.store(rowManager.get(), std::memory_order_release);
    }
    return *rowManager;
}

IEngineRowAllocator *CQuirnContextBase::createAllocator(IRowAllocatorMetaActIdCache *cache, IOutputMetaData *meta,
                                                        unsigned activityId, unsigned cacheId, unsigned heapFlags) const
{
    auto *create = options.checkingHeap ? createCrcQuirnRowAllocator : createQuirnRowAllocator;
    return create(cache, useRowManager(), meta, activityId, cacheId, heapFlags);
}

IEngineRowAllocator *CQuirnContextBase::getRowAllocatorEx(IOutputMetaData *meta, unsigned activityId,
                                                          unsigned heapFlags) const
{
    useRowManager();
    return allocatorMetaCache->getAllocator(&rtlNeedMeta(meta), activityId, heapFlags);
}

IEngineRowAllocator *CQuirnContextBase::getRowAllocator(IOutputMetaData *meta, unsigned activityId) const
{
    return getRowAllocatorEx(meta, activityId, quirnmem::QHFnone);
}

const char *CQuirnContextBase::cloneVString(const char *text) const
{
    return text ? cloneVString(strlen(text), text) : nullptr;
}

const char *CQuirnContextBase::cloneVString(unsigned len, const char *text) const
{
    char *copy = static_cast<char *>(useRowManager().allocate(size_t(len) + 1, 0));
    memcpy(copy, text, len);
    copy[len] = 0;
    return copy;
}

const void *CQuirnContextBase::fromXml(IEngineRowAllocator *allocator, unsigned len, const char *utf8,
                                       IXmlToRowTransformer *xml, bool stripWhitespace)
{
    return createRowFromXml(allocator, len, utf8, xml, stripWhitespace);
}

const void *CQuirnContextBase::fromJson(IEngineRowAllocator *allocator, unsigned len, const char *utf8,
                                        IXmlToRowTransformer *xml, bool stripWhitespace)
{
    return createRowFromJson(allocator, len, utf8, xml, stripWhitespace);
}

void CQuirnContextBase::getRowXML(unsigned &len, char *&text, IOutputMetaData &meta, const void *row, unsigned flags)
{
    convertRowToXML(len, text, meta, row, flags);
}

void CQuirnContextBase::getRowJSON(unsigned &len, char *&text, IOutputMetaData &meta, const void *row, unsigned flags)
{
    convertRowToJSON(len, text, meta, row, flags);
}

// ---- Log and time --------------------------------------------------------------------------------------------------

StringBuffer &CQuirnContextBase::getLogPrefix(StringBuffer &out) const
{
    return logctx.getLogPrefix(out).append(':').append(factory->queryQueryName());
}

void CQuirnContextBase::CTXLOGva(const LogMsgCategory &cat, LogMsgCode code, const char *format, va_list args) const
{
    if (isIntercepted() || isLogWanted())
        IQuirnContextLogger::CTXLOGva(cat, code, format, args);
}

unsigned CQuirnContextBase::logString(const char *text) const
{
    if (!text || !*text)
        return 0;
    CTXLOG("USER: %s", text);
    return strlen(text);
}

const IContextLogger &CQuirnContextBase::queryContextLogger() const { return logctx; }
IDebuggableContext *CQuirnContextBase::queryDebugContext() const { return debugContext.get(); }
uint64_t CQuirnContextBase::queryElapsedCycles() const { return cycleCount() - startCycles; }
unsigned CQuirnContextBase::getElapsedMs() const { return unsigned(cyclesToNs(queryElapsedCycles()) / 1000000); }

void CQuirnContextBase::addAgentsReplyLen(unsigned len, unsigned duplicates, unsigned resends)
{
    totAgentsReplyLen += len;
    totAgentsDuplicates += duplicates;
    totAgentsResends += resends;
}

ISectionTimer *CQuirnContextBase::registerTimer(unsigned activityId, const char *name)
{
    return registerStatsTimer(activityId, name, 0);
}

ISectionTimer *CQuirnContextBase::registerStatsTimer(unsigned, const char *name, unsigned statsOption)
{
    return functionTimers.query(globalStats, name, statsOption);
}

// ---- Around the query ----------------------------------------------------------------------------------------------

const char *CQuirnContextBase::loadResource(unsigned id) { return factory->queryDll()->loadResource(id); }
char *CQuirnContextBase::getOS() { return rtlCopyText("linux"); }
IEngineContext *CQuirnContextBase::queryEngineContext() { return nullptr; }

// ---- What the server's contexts alone offer ------------------------------------------------------------------------

#define REFUSED(declaration)                                                                                           \
    declaration { throwInternalError(); }
#define REFUSED_SETTER(name, ...) REFUSED(void CQuirnContextBase::name(const char *, unsigned, __VA_ARGS__))

REFUSED_SETTER(setResultBool, bool)
REFUSED_SETTER(setResultData, int, const void *)
REFUSED_SETTER(setResultDecimal, int, int, bool, const void *)
REFUSED_SETTER(setResultInt, int64_t, unsigned)
REFUSED_SETTER(setResultRaw, int, const void *)
REFUSED_SETTER(setResultReal, double)
REFUSED_SETTER(setResultSet, bool, unsigned, const void *, ISetToXmlTransformer *)
REFUSED_SETTER(setResultString, int, const char *)
REFUSED_SETTER(setResultUInt, uint64_t, unsigned)
REFUSED_SETTER(setResultUnicode, int, const UChar *)
REFUSED_SETTER(setResultVarString, const char *)
REFUSED_SETTER(setResultVarUnicode, const UChar *)
REFUSED(void CQuirnContextBase::printResults(IXmlWriter *, const char *, unsigned))
REFUSED(IWorkUnitRowReader *CQuirnContextBase::createStreamedRawRowReader(IEngineRowAllocator *, bool, const char *))

REFUSED(unsigned CQuirnContextBase::getResultHash(const char *, unsigned))
REFUSED(unsigned CQuirnContextBase::getExternalResultHash(const char *, const char *, unsigned))
REFUSED(void CQuirnContextBase::getExternalResultRaw(unsigned &, void *&, const char *, const char *, unsigned,
                                                     IXmlToRowTransformer *, ICsvToRowTransformer *))
REFUSED(uint64_t CQuirnContextBase::getDatasetHash(const char *, uint64_t))

REFUSED(char *CQuirnContextBase::getWuid())
REFUSED(char *CQuirnContextBase::getJobName())
REFUSED(char *CQuirnContextBase::getJobOwner())
REFUSED(char *CQuirnContextBase::getClusterName())
REFUSED(char *CQuirnContextBase::getGroupName())
REFUSED(char *CQuirnContextBase::getPlatform())
REFUSED(unsigned CQuirnContextBase::getPriority() const)
REFUSED(unsigned CQuirnContextBase::getNodes())
REFUSED(unsigned CQuirnContextBase::getNodeNum())
REFUSED(char *CQuirnContextBase::getEnv(const char *, const char *))

REFUSED(void CQuirnContextBase::addWuException(const char *, unsigned, unsigned, const char *))
REFUSED(void CQuirnContextBase::addWuExceptionEx(const char *, unsigned, unsigned, unsigned, const char *))
REFUSED(void CQuirnContextBase::addWuAssertFailure(unsigned, const char *, const char *, unsigned, unsigned, bool))

REFUSED(char *CQuirnContextBase::getExpandLogicalName(const char *))
REFUSED(char *CQuirnContextBase::getFilePart(const char *, bool))
REFUSED(uint64_t CQuirnContextBase::getFileOffset(const char *))
REFUSED(char *CQuirnContextBase::queryIndexMetaData(const char *, const char *))
REFUSED(IDistributedFileTransaction *CQuirnContextBase::querySuperFileTransaction())
REFUSED(IUserDescriptor *CQuirnContextBase::queryUserDescriptor())
REFUSED(char *CQuirnContextBase::getPilkServers())
