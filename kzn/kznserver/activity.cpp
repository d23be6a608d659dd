/*
 * Takes an activity through connecting, starting, stopping and resetting, and passes these steps
 * on to what it reads from. Calls go from the reader down: connectInputStreams binds the streams,
 * then start runs the dependencies, the helper and the inputs, in this order, before rows are
 * read. stop and reset follow the same chain and use `state` to do their work once. A chain that
 * is too deep makes the start throw, while failures met during a stop are at most logged, so that
 * the remaining parts still end. The characteristics of the dependencies decide how they are
 * executed.
 */
#include "kzn/kznserver/activity.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/passing.h"
#include "kzn/kzn/settings.h"
#include "kzn/kzncontext/servercontext.h"
#include "kzn/kznfile/resolvedfile.h"
#include "kzn/kznplan/silenthelper.h"
#include "kzn/kznserver/groups.h"
#include "kzn/kznserver/sinkusers.h"
#include "platform/core/process.h"
#include "platform/core/stack.h"
#include "platform/debugger/debugger.h"
#include "platform/observe/keepgoing.h"
#include "platform/runtime/kinds.h"
#include "platform/streams/rowbatch.h"
#include "platform/threads/parallel.h"
#include "platform/threads/semaphore.h"

#include <cstdio>
#include <cstdlib>

#ifdef QUIRN_DEBUG
bool endAtLateStops = true;
#endif

namespace {

// False without a context or a server context. Callers can therefore use CTXLOG after it without a
// test of their own, which matters for placeholders: they have no context.
bool mayLogStartStopError(IQuirnAgentContext *ctx)
{
    IQuirnServerContext *server = ctx ? ctx->queryServerContext() : nullptr;
    return server && server->okToLogStartStopError();
}

/// Logs a change of state. For the activity that is being watched, it adds a line that is easy to find.
void traceState(const char *what, const void *activity, unsigned id)
{
    DBGLOG("%s %p %u", what, activity, id);
    if (watchActivityId && watchActivityId == id)
        DBGLOG("WATCH: %s %p %u", what, activity, id);
}

/// Repeats another exception, with the activity's name at the end of the message.
template <class Kind> class CWrappedException : public CInterfaceOf<Kind>
{
public:
    CWrappedException(IException *taken, VundActivityKind kind, unsigned queryId)
        : wrapped(taken), kind(kind), queryId(queryId)
    {
    }
    static bool isOne(const IException *e) { return dynamic_cast<const CWrappedException *>(e); }
    int errorCode() const override { return wrapped->errorCode(); }
    MessageAudience errorAudience() const override { return wrapped->errorAudience(); }
    StringBuffer &errorMessage(StringBuffer &out) const override
    {
        // A message "no memory" from activity 7, of a kind with the text "sort", becomes "no
        // memory (in sort 7)". Code and audience stay those of the wrapped exception.
        return wrapped->errorMessage(out).appendFormat(" (in %s %u)", getActivityText(kind), queryId);
    }

private:
    const Owned<IException> wrapped;
    const VundActivityKind kind;
    const unsigned queryId;
};

} // namespace

const char *queryStateText(activityState state)
{
    switch (state) {
    case STATEreset:
        return "reset";
    case STATEstarted:
        return "started";
    case STATEstopped:
        return "stopped";
    case STATEstarting:
        return "starting";
    }
    return "unknown";
}

/// Exists while the state of an activity changes. That needs no lock, because only its reader starts, stops and resets
/// an activity, and because the users of a sink do it one after another. A debug build aborts if that is not the case.
class CQuirnServerActivity::StateChange
{
public:
#ifdef QUIRN_DEBUG
    explicit StateChange(CQuirnServerActivity &activity) UNCHECKED_LOCKS // the destructor leaves the lock
        : lock(activity.statecrit)
    {
        // Must succeed for a thread that already holds the lock, because reset keeps its
        // StateChange while stopLate calls stop, which makes a second one.
        if (lock.tryEnter())
            return;
        fprintf(stderr, "Two threads start or end activity %u (%s) at the same time\n", activity.activityId,
                getActivityText(activity.getKind()));
        ::abort();
    }
    ~StateChange() UNCHECKED_LOCKS { lock.leave(); }

private:
    CriticalSection &lock;
#else
    explicit StateChange(CQuirnServerActivity &) {}
#endif
};

// ---- Making and ending -------------------------------------------------------------------------------------------

/// All factories of the server have the same base. Activities use it directly, because a request asks it many things.
static const CQuirnServerActivityFactory &getBase(const IQuirnServerActivityFactory *factory)
{
    return *static_cast<const CQuirnServerActivityFactory *>(factory);
}

// Members are initialised in the order of their declaration, so factory has to stay declared
// before meta, stats and activityId, which are read from it. They use this->factory, because the
// parameter of the same name is only the interface.
CQuirnServerActivity::CQuirnServerActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                           IProbeManager *probeManager)
    : basehelper(silentUntilStart(&getBase(factory).getHelper())), ctx(ctx), factory(&getBase(factory)),
      meta(this->factory->queryCachedMeta()), stats(this->factory->queryStatsMapping()), probeManager(probeManager),
      activityId(this->factory->id), debugging(probeManager != nullptr)
{
    const QueryOptions &options = ctx->queryOptions();
    timeActivities = options.timeActivities;
    collectFactoryStatistics = options.collectFactoryStatistics && !probeManager;
    collectRunStatistics = options.collectRunStatistics;
    traceActivityCharacteristics = options.traceActivityCharacteristics;
    executeDependenciesSequentially =
        options.executeDependenciesSequentially || this->factory->executeDependenciesSequentially();
    activityStats.owner = static_cast<const IQuirnServerActivity *>(this);
}

CQuirnServerActivity::CQuirnServerActivity(IHVundArg &taken)
    : basehelper(&taken), ctx(nullptr), factory(nullptr), meta(taken.queryOutputMeta()), stats(allStatistics),
      probeManager(nullptr), activityId(0), debugging(false), timeActivities(defaultTimeActivities)
{
}

CQuirnServerActivity::~CQuirnServerActivity() = default;

void CQuirnServerActivity::beforeDispose()
{
    if (traceStartStop) {
        DBGLOG("%p destroy %u state=%s", this, activityId, queryStateText(state));
        if (watchActivityId && watchActivityId == activityId)
            DBGLOG("WATCH: %p destroy %u state=%s", this, activityId, queryStateText(state));
    }
    if (state != STATEreset) {
        DBGLOG("STATE: Activity %u destroyed but not reset", activityId);
        state = STATEreset;
    }
}

void CQuirnServerActivity::_onCreate(IHVundArg *newColocalParent, unsigned numParallel)
{
    colocalParent = newColocalParent;
    // The helper's onCreate is only noted here and runs in ensureCreated. Another call of this
    // function arms it again and sets the row count back to zero, but keeps an existing allocator.
    createPending = true;
    if (needsAllocator())
        ensureRowAllocator();
    processed = 0;
    if (factory && factory->hasChildQueries())
        factory->onCreateChildQueries(ctx, basehelper.get(), childGraphs, this, probeManager, numParallel);
}

void CQuirnServerActivity::ensureCreated()
{
    if (!createPending)
        return;
    // Cleared before the call, so onCreate is tried once, even if it throws.
    createPending = false;
    interceptedCtx.set(ctx ? ctx->queryCodeContext() : nullptr);
    // The helper gets interceptedCtx instead of the run's own context, so that timers registered
    // under this activity's id end up in this activity.
    basehelper->create(&interceptedCtx, colocalParent, nullptr);
}

// ---- A run -------------------------------------------------------------------------------------------------------

namespace {

/// Lets crash reports name an activity while it starts. Its rows have an ActivityTimer for that.
class Starting
{
public:
    // Starts nest, so the outer entry is put back afterwards: while A starts its input B, the
    // entry is B's, and then it is A's again.
    explicit Starting(const ActivityTimeAccumulator &times) : outer(std::exchange(observe::innermostTimes, &times)) {}
    ~Starting() { observe::innermostTimes = outer; }
    Starting(const Starting &) = delete;
    Starting &operator=(const Starting &) = delete;

private:
    const ActivityTimeAccumulator *const outer;
};

} // namespace

void CQuirnServerActivity::start(unsigned parentExtractSize, const byte *parentExtract, bool paused)
{
    Starting starting(activityStats);
    if (!timeActivities) {
        doStart(parentExtractSize, parentExtract, paused);
        return;
    }
    // Rows that this activity returns during its own start are already in totalCycles. If the
    // start takes 100 cycles and totalCycles goes from 500 to 530 meanwhile, startCycles grows by
    // 100, but startCyclesWithoutRows only by 100 - 30 = 70. queryTotalCycles adds 530 and 70, so
    // the 30 cycles count once.
    const uint64_t begun = cycleCount(), ofRows = activityStats.totalCycles;
    if (!firstStart)
        firstStart = begun;
    doStart(parentExtractSize, parentExtract, paused);
    const uint64_t taken = cycleCount() - begun;
    startCycles += taken;
    startCyclesWithoutRows += taken - (activityStats.totalCycles - ofRows);
}

void CQuirnServerActivity::doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused)
{
    if (isStackShort())
        throwTooDeep();
    StateChange change(*this);
    if (timeActivities && !firstStart)
        firstStart = cycleCount();
    if (state != STATEreset && state != STATEstarting)
        CTXLOG("STATE: Expected state to be reset, but was %s, in activity %u", queryStateText(state), activityId);
    numStarts++;
    // Set before the steps that can throw. reset passes over an activity whose state is already
    // reset, so this makes sure that a failed start is cleaned up, too.
    state = STATEstarted;
    if (traceStartStop)
        traceState("start", this, activityId);

    // Only dependencies with control id 0 run at the start; the others wait for a call of
    // executeDependencies with their id. Running them first means that their results are there
    // when the helper's code begins.
    if (!dependencies.empty())
        executeDependencies(parentExtractSize, parentExtract, 0);
    startHelper(parentExtract);
    if (factory)
        factory->checkFixedFlags(*basehelper);
    startInputs(parentExtractSize, parentExtract, paused);
    begin();
}

inline void CQuirnServerActivity::startHelper(const byte *parentExtract)
{
    // start() has already set this for doStart, but restart() comes here without it.
    const Starting starting(activityStats);
    try {
        ensureCreated();
        basehelper->begin(parentExtract, nullptr);
    } catch (const std::exception &) {
        throw makeWrappedException(takeCaught());
    }
}

// Leaves out the dependencies, the input and the check of the old state, so it is meant only for
// activities whose canRestart() is true. begin() runs here although no input was started.
void CQuirnServerActivity::restart(const byte *parentExtract)
{
    numStarts++;
    state = STATEstarted;
    startHelper(parentExtract);
    begin();
}

void CQuirnServerActivity::readInput(RowCollector &rows) { rows.readAll(*inputStream, hasGroups(*input)); }

/// A deep chain would overflow the stack: inputs start each other on one stack, and rows are read in the same way.
void CQuirnServerActivity::throwTooDeep() const
{
    throwErrorf(errorIterations,
                "Too many activities read from each other at %s %u. Run fewer iterations of a loop at a time, and do "
                "not let a graph run itself",
                getActivityText(getKind()), activityId);
}

void CQuirnServerActivity::startInputs(unsigned parentExtractSize, const byte *parentExtract, bool paused)
{
    if (input)
        input->start(parentExtractSize, parentExtract, paused);
    startJunction(junction.get());
}

void CQuirnServerActivity::stop()
{
    // Only a stopped activity returns early. One that was never started is also marked as stopped
    // and passes the stop on, so that a splitter further down does not keep rows for it.
    if (state == STATEstopped)
        return;
    StateChange change(*this);
    if (state == STATEstopped)
        return;
    if (traceStartStop) {
        DBGLOG("stop %p %u (state currently %s)", this, activityId, queryStateText(state));
        if (watchActivityId && watchActivityId == activityId)
            DBGLOG("WATCH: stop %p %u", this, activityId);
    }
    // Set before the rest, so a second call, for example from abort after a failure, returns at
    // once and does not stop the sinks again.
    state = STATEstopped;

    for (unsigned i = 0; i < dependencies.size(); ++i) {
        if (dependencies[i].controlId != 0)
            continue;
        // Caught for each sink separately, so that one failure does not keep the next sink or the
        // input stream from being stopped. Sinks with a control id other than 0 are left to
        // stopDependencies.
        try {
            dependencies[i].activity->stopSink(dependencies[i].sourceIdx);
        } catch (...) {
            const Owned<IException> dropped(takeCaught());
            if (mayLogStartStopError(ctx))
                CTXLOG("Unexpected exception %s caught from stopSink(%u) in activity %u", messageOf(*dropped).c_str(),
                       i, activityId);
        }
    }
    constexpr unsigned deeperThanStarts = 2;
    // Stops are allowed further down than starts, so that they still reach what was started near
    // the limit. Beyond that the recursion has to end, or it would overflow the stack itself.
    if (inputStream && !isStackShort(deeperThanStarts)) // those further down were never started: see throwTooDeep
        safeStop(inputStream);
}

void CQuirnServerActivity::safeStop(IEngineRowStream *stream)
{
    if (!stream)
        return;
    try {
        stream->stop();
    } catch (...) {
        Owned<IException> dropped(takeCaught());
        if (mayLogStartStopError(ctx)) {
            CTXLOG("Unexpected exception %s caught from stop in activity %u", messageOf(*dropped).c_str(), activityId);
        }
    }
}

void CQuirnServerActivity::abort()
{
    // Comes first, so that an override of stop() can already see it.
    aborted = true;
    try {
        stop();
    } catch (...) {
        logCaught("Stopping an activity after a failure");
    }
}

void CQuirnServerActivity::reset()
{
    if (state != STATEreset) {
        StateChange change(*this);
        if (state != STATEreset) {
            // Has to come before the state is set, because stop() leaves STATEstopped behind. With
            // failOnLeaks it throws, and then the state and the inputs stay as they were.
            if (state != STATEstopped)
                stopLate();
            // From here on, another reset, say from a second reader, finds nothing to do and does
            // not go down the chain again.
            state = STATEreset;
            if (traceStartStop)
                traceState("reset", this, activityId);
            resetJunction(junction.get());
            // Resets the dependencies whatever their control id, while stop handles only those
            // with id 0.
            for (const Dependency &dependency : dependencies)
                dependency.activity->reset();
            if (input)
                input->reset();
        }
    }
    aborted = false;
}

/// Reports that the activity was started but not stopped, and stops it. Until now, a splitter before it had to keep all
/// rows for it. This is a mistake in the engine: debug builds abort here, other builds report it and continue.
void CQuirnServerActivity::stopLate()
{
#ifdef QUIRN_DEBUG
    if (endAtLateStops) {
        fprintf(stderr, "Activity %u (%s) was reset without being stopped first\n", activityId,
                getActivityText(getKind()));
        ::abort();
    }
#endif
    if (mayLogStartStopError(ctx)) {
        if (ICodeContext *codeContext = ctx->queryCodeContext()) {
            StringBuffer text;
            text.appendFormat("STATE: activity %u reset without stop", activityId);
            codeContext->addWuException(text.text(), errorInternal, SeverityError, "quirn");
        }
    }
    if (ctx && ctx->queryOptions().failOnLeaks)
        throwErrorf(errorInternal, "STATE: activity %u reset without stop", activityId);
    try {
        // The base's stop() already catches failures of its sinks and its stream, so this is
        // chiefly for overrides. The failure is dropped to let reset go on with the inputs.
        stop();
    } catch (...) {
        const Owned<IException> dropped(takeCaught());
        logException(dropped.get(), "Unexpected exception in stop() called from reset() %u", activityId);
        StringBuffer stack;
        DBGLOG("%s", appendStackReport(stack).text());
    }
}

// ---- Inputs ------------------------------------------------------------------------------------------------------

void CQuirnServerActivity::setInput(unsigned idx, unsigned newSourceIdx, IFinalQuirnInput *borrowed)
{
    REQUIRE(!idx);
    input = borrowed;
    sourceIdx = newSourceIdx;
    // Makes connectInputStreams bind a stream of the new input. `connected` stays as it is, so the
    // dependencies are not connected a second time.
    inputStream = nullptr;
}

void CQuirnServerActivity::connectInputStreams(bool consumerOrdered)
{
    if (isStackShort())
        throwTooDeep();
    if (input && !inputStream)
        inputStream = connectSingleStream(ctx, input, sourceIdx, junction, isInputOrdered(consumerOrdered, 0));
    if (!connected) {
        // Can only switch timing off. A quick activity without dependencies loses it (!true ||
        // false is false); with dependencies it keeps the setting, because executing them takes
        // time worth measuring. Decided here and not in the constructor, since dependencies are
        // added after that.
        timeActivities &= !isQuick || !dependencies.empty();
        for (const Dependency &dependency : dependencies)
            dependency.activity->connectInputStreams(true);
        connected = true;
    }
}

IStrandJunction *CQuirnServerActivity::getOutputStreams(IQuirnAgentContext *, unsigned idx,
                                                        UnownedArrayOf<IEngineRowStream> &streams,
                                                        const StrandOptions *, bool consumerOrdered,
                                                        IOrderedCallbackCollection *)
{
    REQUIRE(!idx);
    // Connects everything below first, so that a reader does not get this stream while inputStream
    // is still null. A single stream needs no junction, hence the null result.
    connectInputStreams(isInputOrdered(consumerOrdered, 0));
    streams.append(this);
    return nullptr;
}

bool CQuirnServerActivity::isInputOrdered(bool consumerOrdered, unsigned idx) const
{
    if (!factory || factory->isInputOrdered(consumerOrdered, idx))
        return true;
    const IFinalQuirnInput *source = queryInput(idx);
    // Even if the factory does not care about order, grouped rows must keep it: the rows of a
    // group are neighbours, and mixing them would mix the groups.
    return source && hasGroups(*source);
}

IStrandJunction *CQuirnServerActivity::queryConcreteOutputJunction(unsigned idx) const
{
    REQUIRE(idx == 0);
    return junction.get();
}

IIndexReadActivityInfo *CQuirnServerActivity::queryIndexReadActivity()
{
    CTXLOG("Activity does not implement queryIndexReadActivity");
    return nullptr;
}

// ---- Dependencies ------------------------------------------------------------------------------------------------

void CQuirnServerActivity::addDependency(IQuirnServerActivity &source, unsigned dependencyIdx, int controlId)
{
    dependencies.push_back({&source, dependencyIdx, controlId});
    // A sink that counts its users gets one more for each call, so adding the same source twice
    // counts as two users.
    if (auto *users = dynamic_cast<SinkUsers *>(&source))
        users->noteUser();
}

void CQuirnServerActivity::executeDependencies(unsigned parentExtractSize, const byte *parentExtract, int controlId)
{
    uint64_t begun = timeActivities ? cycleCount() : 0;

    // A dependency that is not worth starting early goes to `sequential`. Of the others, those
    // with row latency or slow dependencies of their own go to `parallel`, and the rest to
    // `urgent`, which run first because they should not hold up the others for long. With
    // executeDependenciesSequentially, all that match the control id stay in the order in which
    // they were added.
    UnownedArrayOf<IQuirnServerActivity> urgent, parallel, sequential;
    for (const Dependency &dependency : dependencies) {
        if (dependency.controlId != controlId)
            continue;
        constexpr auto slow = QuirnSourceCharacteristics::hasRowLatency | QuirnSourceCharacteristics::slowDependencies;
        QuirnSourceCharacteristics kind = dependency.activity->getSourceCharacteristics();
        if (executeDependenciesSequentially || !hasAny(kind, worthStartingEarly))
            sequential.append(dependency.activity);
        else if (hasAny(kind, slow))
            parallel.append(dependency.activity);
        else
            urgent.append(dependency.activity);
    }

    for (IQuirnServerActivity *activity : urgent)
        activity->execute(parentExtractSize, parentExtract);
    if (unsigned num = parallel.length())
        inParallel(num, num, [&](unsigned i) { parallel.item(i)->execute(parentExtractSize, parentExtract); });
    for (IQuirnServerActivity *activity : sequential)
        activity->execute(parentExtractSize, parentExtract);

    // Time as this thread saw it, not a sum: if three parallel dependencies take 10, 20 and 30
    // cycles side by side, this adds about 30.
    if (timeActivities)
        stats.add(StCycleDependenciesCycles, cycleCount() - begun);
}

// Unlike stop(), this lets a failure through to the caller, and the sinks after the failing one
// are then not stopped.
void CQuirnServerActivity::stopDependencies(unsigned, const byte *, int controlId)
{
    for (const Dependency &dependency : dependencies)
        if (dependency.controlId == controlId)
            dependency.activity->stopSink(dependency.sourceIdx);
}

// ---- What is known before the start ------------------------------------------------------------------------------

QuirnSourceCharacteristics CQuirnServerActivity::getAllInputsCharacteristics() const
{
    return input ? input->getSourceCharacteristics() : QuirnSourceCharacteristics::none;
}

QuirnSourceCharacteristics CQuirnServerActivity::getActivityCharacteristics() const
{
    return factory ? factory->getActivityCharacteristics() : QuirnSourceCharacteristics::none;
}

/// Two threads may compute this at the same time, with the same result.
QuirnSourceCharacteristics CQuirnServerActivity::getSourceCharacteristics() const
{
    // The flag is stored with release after the value, so a thread that reads true here also sees
    // the finished value, and a relaxed load of it is enough. The cache also saves walking a
    // shared input again for each of its readers.
    if (sourceCharacteristicsCalculated.load(std::memory_order_acquire))
        return cachedSourceCharacteristics.load(std::memory_order_relaxed);
    if (isStackShort())
        throwTooDeep();

    QuirnSourceCharacteristics found = getAllInputsCharacteristics() | getActivityCharacteristics();
    for (const Dependency &dependency : dependencies) {
        found |= QuirnSourceCharacteristics::hasDependencies;
        // The flags of a dependency are not taken over as they are. They only show as
        // hasDependencies and, if it is worth starting early, slowDependencies, which
        // executeDependencies looks at one level up.
        if (hasAny(dependency.activity->getSourceCharacteristics(), worthStartingEarly))
            found |= QuirnSourceCharacteristics::slowDependencies;
    }
    cachedSourceCharacteristics.store(found, std::memory_order_relaxed);
    sourceCharacteristicsCalculated.store(true, std::memory_order_release);

    // The factory needs no test: in a placeholder, which has none, this option stays false.
    if (traceActivityCharacteristics && found != QuirnSourceCharacteristics::none) {
        StringBuffer name, text;
        CTXLOG("Activity %s characteristics: %s", factory->describe(name).text(), getText(found, text).text());
    }
    return found;
}

// ---- Rows and files ----------------------------------------------------------------------------------------------

IEngineRowAllocator *CQuirnServerActivity::createRowAllocator(IOutputMetaData *metadata)
{
    return createRowAllocatorEx(metadata, 0);
}

IEngineRowAllocator *CQuirnServerActivity::createRowAllocatorEx(IOutputMetaData *metadata,
                                                                unsigned extraHeapFlags) const
{
    return ctx->getRowAllocatorEx(metadata, activityId, factory->getHeapFlags() | extraHeapFlags);
}

void CQuirnServerActivity::ensureRowAllocator()
{
    // Stays for the life of the activity, through resets and further calls of onCreate.
    if (!rowAllocator)
        rowAllocator.take(createRowAllocator(meta));
}

const IResolvedFile *CQuirnServerActivity::resolveLFNIndex(const char *filename, bool isOpt, bool isPrivilegedUser)
{
    // Null is passed on, so the caller has to test for it. Owned releases the file if the check
    // throws; otherwise detach hands the reference to the caller.
    Owned<const IResolvedFile> file(resolveLFN(filename, isOpt, isPrivilegedUser));
    if (file && !file->isKey())
        throwErrorf(0, "Attempting to read flat file as an index: %s", filename);
    return file.detach();
}

const IResolvedFile *CQuirnServerActivity::resolveLFNFlat(const char *filename, bool isOpt, bool isPrivilegedUser)
{
    Owned<const IResolvedFile> file(resolveLFN(filename, isOpt, isPrivilegedUser));
    if (file && file->isKey())
        throwErrorf(0, "Attempting to read index as a flat file: %s", filename);
    return file.detach();
}

// ---- Failures ----------------------------------------------------------------------------------------------------

Owned<IException> takeFailure(IQuirnAgentContext &ctx)
{
    // Takes the exception that is being handled, so this function has to be called from a catch
    // block.
    Owned<IException> failure(takeCaught(errorInternal, "Unknown exception caught"));
    if (dynamic_cast<InterruptedSemaphoreException *>(failure.get()))
        throw failure.detach();
    // The reason to end replaces the failure, which is released on the way out.
    if (IException *reason = ctx.getReasonToEnd())
        throw reason;
    if (mayPass(*failure))
        throw failure.detach();
    return failure;
}

IException *CQuirnServerActivity::makeWrappedException(IException *taken) const
{
    if (dynamic_cast<InterruptedSemaphoreException *>(taken)) // nobody wants the result any more
        return taken;
    VundActivityKind kind = getKind();
    CTXLOG("makeWrappedException - %s (in %s %u)", messageOf(*taken).c_str(), getActivityText(kind), activityId);
    using Wrapped = CWrappedException<IException>;
    using WrappedPassing = CWrappedException<IPassingFailure>;
    // Only the innermost activity is named: a failure wrapped by activity 7 passes through the
    // calls of activity 5 with its text unchanged. A user's exception keeps its own message, too.
    // The line above is logged in both cases, so one failure can leave several.
    if (Wrapped::isOne(taken) || WrappedPassing::isOne(taken) || dynamic_cast<IUserException *>(taken))
        return taken;
    if (mayPass(*taken))
        return new WrappedPassing(taken, kind, activityId);
    return new Wrapped(taken, kind, activityId);
}

// Reached only if a kind that is no sink is executed. Throwing keeps the run from going on without
// the result.
void CQuirnServerActivity::execute(unsigned, const byte *)
{
    throwError(errorWrongActivity, "Internal error: execute() requires a sink");
}

int64_t CQuirnServerActivity::evaluate()
{
    throwError(errorWrongActivity, "Internal error: evaluate() requires a function");
}

void CQuirnServerActivity::executeChild(size32_t &, void *&, unsigned, const byte *)
{
    throwError(errorWrongActivity, "Internal error: executeChild() requires a suitable sink");
}

// stop() catches this and at most logs it, while stopDependencies passes it on.
void CQuirnServerActivity::stopSink(unsigned)
{
    throwError(errorWrongActivity, "Internal error: stopSink() requires a suitable sink");
}

const IResolvedFile *CQuirnServerActivity::queryVarFileInfo() const { throwInternalError(); }

void CQuirnServerActivity::serializeSkipInfo(MemoryBuffer &, unsigned, const void *, unsigned, const void *,
                                             const SmartStepExtra &) const
{
    throwInternalError();
}

void CQuirnServerActivity::noteLibrary(IQueryFactory *) { throwInternalError(); }

bool CQuirnServerActivity::runsChildQueries() const
{
    // The id is required by the call but not used. Query 0 exists if there are any, so asking for
    // it is enough.
    unsigned childId;
    return factory && factory->queryChildQuery(0, childId);
}

void CQuirnServerActivity::serializeCreateStartContext(MemoryBuffer &out)
{
    // The helper must have been created and started, because both contexts are written. Whoever
    // reads them has to do so in the same order, create before start.
    REQUIRE(!createPending);
    REQUIRE_AS(state == STATEstarted, "state==STATEstarted");
    basehelper->serializeCreateContext(out);
    basehelper->serializeStartContext(out);
}
