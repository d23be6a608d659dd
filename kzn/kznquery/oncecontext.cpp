#include "kzn/kznquery/oncecontext.h"
#include "kzn/kzn/passing.h"
#include "kzn/kzn/process.h"
#include "kzn/kzncontext/resultstore.h"
#include "kzn/kzncontext/servercontext.h"
#include "kzn/kznplan/logger.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznstate/reloadqueue.h"
#include "platform/core/atend.h"
#include "platform/core/caught.h"
#include "platform/core/clock.h"
#include "platform/loader/dllserver.h"
#include "platform/observe/log.h"
#include "platform/observe/repeated.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/allocator.h"
#include "platform/runtime/conversions.h"
#include "platform/threads/readingrun.h"
#include "platform/threads/thread.h"
#include "platform/tree/tree.h"

#include <algorithm>
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace {

/// What one run has computed. Several versions of the query may use it.
struct OnceValues
{
    explicit OnceValues(ILoadedDllEntry *library) : library(library) {}

    const Linked<ILoadedDllEntry> library;  // has the formats of the rows
    std::map<std::string, hash64_t> inputs; // of the graphs that the run has begun; they only grow until it ends
    // The rows of the results belong to the manager, and need the formats of the allocators.
    Owned<IRowAllocatorMetaActIdCache> allocatorCache;
    Owned<quirnmem::IRowManager> manager;
    const Owned<IPropertyTree> stored{createPTree("Query", ipt_lowmem)};
    const Owned<IDeserializedResultStore> results{createDeserializedResultStore()};
};

class CSharedOnceContext final : public CInterfaceOf<ISharedOnceContext, FindableRefCount>
{
public:
    void beforeDispose() override;
    IPropertyTree &queryOnceContext(const IQueryFactory &server, const IQuirnContextLogger &logctx) override
    {
        checkOnceDone(server, logctx);
        REQUIRE_AS(values, "onceContext != NULL");
        return *values->stored;
    }
    IDeserializedResultStore &queryOnceResultStore() override
    {
        REQUIRE_AS(values, "onceResultStore!= NULL");
        return *values->results;
    }
    void checkOnceDone(const IQueryFactory &server, const IQuirnContextLogger &logctx) override
    {
        if (hasValues())
            return;
        LockScope block(lock);
        if (isOwnRun())
            return;
        const unsigned attempt = begin(server, logctx);
        waitInRun(changed, lock, [&]() NEEDS_LOCK(lock) { return ended >= attempt; });
        if (failure) // the next attempt may remove it
            throw failure.getLink();
    }
    void preload(const IQueryFactory &server, const IQuirnContextLogger &logctx, unsigned patienceMs) override
    {
        LockScope block(lock);
        const unsigned attempt = begin(server, logctx);
        changed.wait(lock, patienceMs, [&]() NEEDS_LOCK(lock) { return ended >= attempt; });
    }
    bool hasValues() const override { return isComplete.load(std::memory_order_acquire); }
    MissingValues describeLack() const override
    {
        if (hasValues())
            return {};
        LockScope block(lock);
        if (!failure)
            return {"the values that its runs share are being computed"};
        return {messageOf(*failure), true, begun == ended};
    }

private:
    class Run;

    /// The code that computes the values may use those that it has already written.
    bool isOwnRun() const NEEDS_LOCK(lock) { return pthread_equal(runner, pthread_self()); }
    /// Returns the number of the attempt that decides. If that has ended already, its result stays.
    unsigned begin(const IQueryFactory &server, const IQuirnContextLogger &logctx) NEEDS_LOCK(lock);
    void runAttempt(const IQueryFactory &server, const char *logPrefix);
    void compute(const IQueryFactory &server, const char *logPrefix);
    bool takeOver(const IQueryFactory &server);
    std::shared_ptr<OnceValues> share(const IQueryFactory &other);
    bool fits(const IQueryFactory &other) const NEEDS_LOCK(lock);
    void end(Owned<IException> cause) NEEDS_LOCK(lock); // null: there are values now

    mutable Mutex lock;
    Condition changed;
    unsigned begun GUARDED_BY(lock) = 0, ended GUARDED_BY(lock) = 0; // attempts
    pthread_t runner GUARDED_BY(lock) = 0;                           // the thread of the present one, or 0
    Owned<IException> failure GUARDED_BY(lock);                      // of the last one
    std::atomic<bool> isComplete{false};
    // Until they are complete, only the present attempt and its run use them, apart from the inputs.
    std::shared_ptr<OnceValues> values;
    std::atomic<unsigned> numSharers{0}; // other versions that wait for the values
    hash64_t code = 0;                   // 0: it is not among the known contexts
};

/// Those that have begun to compute values, earliest first.
struct KnownContexts
{
    Mutex lock;
    std::vector<CSharedOnceContext *> all GUARDED_BY(lock); // without references
};
KnownContexts &knownContexts = *new KnownContexts; // never destroyed, as queries may be released when the process ends

// ---- One attempt ---------------------------------------------------------------------------------------------------

/// The runs that exist. The node waits for them before it stops what they use.
struct Runs
{
    Mutex lock;
    Condition changed;
    unsigned count GUARDED_BY(lock) = 0;
};
Runs &runs = *new Runs; // never destroyed, because threads may still end when the process does

class CSharedOnceContext::Run final : public Thread, private IRunCheck
{
public:
    Run(CSharedOnceContext &owner, const IQueryFactory &server, const char *logPrefix)
        : Thread("OnceValues"), server(&server), owner(owner), logPrefix(logPrefix)
    {
    }
    int run() override
    {
        const RunScope scope(this);
        owner.runAttempt(*server, logPrefix.get());
        return 0;
    }

private:
    struct Counted
    {
        Counted()
        {
            LockScope block(runs.lock);
            if (isEndDue)
                throwError(errorServerAborted, "The node is shutting down");
            ++runs.count;
        }
        ~Counted()
        {
            LockScope block(runs.lock);
            --runs.count;
            runs.changed.notify_all();
        }
        Counted(const Counted &) = delete;
        Counted &operator=(const Counted &) = delete;
    };

    /// Whoever waits for the values has a reference to the query, as each configuration that serves it does.
    void checkAbort() override
    {
        constexpr unsigned patienceMs = 10000; // a later request may come
        const unsigned now = msTick();
        if (server->isShared() || owner.numSharers)
            lastUse = now;
        else if (now - lastUse > patienceMs)
            throwError(errorServerAborted, "Nobody uses this version of the query any more");
    }

    const Counted counted; // until the query has been released
    const Linked<const IQueryFactory> server;
    CSharedOnceContext &owner; // belongs to the query
    const StringAttr logPrefix;
    std::atomic<unsigned> lastUse{msTick()};
};

/// Suspends the query if the next attempt would fail, too. In any case, the query is loaded again after a while.
/// Returns the failure.
static Owned<IException> noteFailure(const IQueryFactory &server)
{
    Owned<IException> failure(takeCaught(errorInternal, "Unknown exception in ONCE code"));
    if (isEndDue || !server.isShared())
        return failure;
    queryReloadQueue().noteFailure();
    try {
        const bool isKept = !mayPass(*failure);
        StringBuffer message, text;
        failure->errorMessage(message);
        text.appendFormat(isKept ? "Query %s suspended: "
                                 : "The values that all runs of query %s share cannot be computed: ",
                          server.queryQueryName());
        if (isDueAgain(text.append(message.text()).text()))
            logOperatorError("%s", text.text());
        if (isKept)
            server.setLoadFailed(message.text());
        return failure;
    } catch (...) { // there is no memory, and the query is not suspended. The next attempt may find out more
        return Owned<IException>(takeCaught());
    }
}

unsigned CSharedOnceContext::begin(const IQueryFactory &server, const IQuirnContextLogger &logctx)
{
    REQUIRE(!server.queryChannel());
    const bool isDecided = hasValues() || (failure && !mayPass(*failure));
    if (begun > ended || isDecided)
        return begun;
    ++begun;
    try {
        StringBuffer prefix;
        Owned<Run>(new Run(*this, server, logctx.getLogPrefix(prefix).text()))->start();
    } catch (...) {
        end(noteFailure(server));
    }
    return begun;
}

void CSharedOnceContext::end(Owned<IException> cause)
{
    isComplete.store(!cause, std::memory_order_release);
    failure = std::move(cause);
    runner = 0;
    ended = begun;
    changed.notify_all();
}

void CSharedOnceContext::compute(const IQueryFactory &server, const char *logPrefix)
{
    {
        LockScope block(lock);
        values = std::make_shared<OnceValues>(server.queryDll());
    }
    const StringContextLogger logctx(logPrefix);
    Owned<IQuirnServerContext> context(createOnceServerContext(&server, logctx));
    values->manager.link(&context->queryRowManager());
    values->allocatorCache.link(&context->queryAllocatorCache());
    context->watchGraphs([&](const char *graph) {
        LockScope block(lock);
        values->inputs[graph] = server.hashInputs(graph);
        changed.notify_all();
    });
    try {
        context->process();
        context->done(false);
    } catch (...) {
        context->done(true);
        throw;
    }
}

/// Returns whether the graphs that this version has run for its values would do the same in the other one.
bool CSharedOnceContext::fits(const IQueryFactory &other) const
{
    return !values || std::all_of(values->inputs.begin(), values->inputs.end(), [&](const auto &graph) {
        return graph.second && graph.second == other.hashInputs(graph.first.c_str());
    });
}

/// Returns the values if the other version would compute the same. While they are being computed, it waits for them.
std::shared_ptr<OnceValues> CSharedOnceContext::share(const IQueryFactory &other)
{
    ++numSharers;
    const AtEnd end([this] { --numSharers; });
    LockScope block(lock);
    const unsigned attempt = begun;
    waitInRun(changed, lock, [&]() NEEDS_LOCK(lock) { return ended >= attempt || !fits(other); });
    // A step without graphs may have read anything.
    return hasValues() && !values->inputs.empty() && fits(other) ? values : nullptr;
}

bool CSharedOnceContext::takeOver(const IQueryFactory &server)
{
    std::vector<Owned<CSharedOnceContext>> earlier;
    {
        LockScope block(knownContexts.lock);
        std::vector<CSharedOnceContext *> &all = knownContexts.all;
        if (!code && server.hashCode()) {
            code = server.hashCode();
            all.push_back(this);
        }
        for (auto one = all.begin(); code && *one != this; ++one)
            if ((*one)->code == code && (*one)->isAliveAndLink())
                earlier.emplace_back(*one);
    }
    for (auto one = earlier.rbegin(); one != earlier.rend(); ++one)
        if (std::shared_ptr<OnceValues> found = (*one)->share(server)) {
            LockScope block(lock);
            values = std::move(found);
            return true;
        }
    return false;
}

void CSharedOnceContext::beforeDispose()
{
    LockScope block(knownContexts.lock);
    std::erase(knownContexts.all, this);
}

/// Always ends the attempt, because others wait for that.
void CSharedOnceContext::runAttempt(const IQueryFactory &server, const char *logPrefix)
{
    {
        LockScope block(lock);
        runner = pthread_self();
    }
    Owned<IException> cause;
    try {
        if (!takeOver(server))
            compute(server, logPrefix);
    } catch (...) {
        cause = noteFailure(server);
    }
    LockScope block(lock);
    end(std::move(cause));
}

} // namespace

ISharedOnceContext *createSharedOnceContext() { return new CSharedOnceContext; }

void awaitOnceRuns()
{
    LockScope block(runs.lock);
    while (runs.count)
        runs.changed.wait(runs.lock);
}
