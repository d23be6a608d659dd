#include "kzn/kznquery/oncecontext.h"
#include "kzn/kzn/passing.h"
#include "kzn/kzncontext/resultstore.h"
#include "kzn/kzncontext/servercontext.h"
#include "kzn/kznplan/queryfactory.h"
#include "platform/core/caught.h"
#include "platform/core/error.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/allocator.h"
#include "platform/runtime/conversions.h"
#include "platform/threads/lock.h"
#include "platform/tree/tree.h"

namespace {

/// What one run has computed. Versions of the query whose sources are the same share it.
class OnceValues final : public CFindable
{
public:
    explicit OnceValues(const IQueryFactory &query) : key(keyOf(query)) {}
    void beforeDispose() override
    {
        LockScope block(latest.crit);
        latest.values.removeIfValue(key, this);
    }

    void compute(const IQueryFactory &query, const IQuirnContextLogger &logctx)
    {
        Owned<IQuirnServerContext> context(createOnceServerContext(&query, logctx));
        manager.link(&context->queryRowManager());
        allocatorCache.link(&context->queryAllocatorCache());
        try {
            context->process();
            graphs = context->getExecutedGraphs();
            context->done(false);
        } catch (...) {
            context->done(true);
            throw;
        }
    }
    /// Lets later versions of the query find the values.
    void offer(const IQueryFactory &query)
    {
        sources = query.hashSources(graphs);
        if (!sources)
            return;
        LockScope block(latest.crit);
        latest.values.setValue(key, this);
    }
    /// Returns the values that an earlier version has computed, if they are also those of this version, or null.
    static Owned<OnceValues> find(const IQueryFactory &query)
    {
        Owned<OnceValues> found;
        {
            LockScope block(latest.crit);
            found.take(latest.values.getAlive(keyOf(query)));
        }
        if (found && found->sources != query.hashSources(found->graphs))
            found.clear();
        return found;
    }

    // The rows of the results belong to the manager, and need the formats of the allocators.
    Owned<IRowAllocatorMetaActIdCache> allocatorCache;
    Owned<quirnmem::IRowManager> manager;
    const Owned<IPropertyTree> stored{createPTree("Query", ipt_lowmem)};
    const Owned<IDeserializedResultStore> results{createDeserializedResultStore()};

private:
    /// Two versions have the same key only if they also have the same library, which the formats of the rows are in.
    static uint64_t keyOf(const IQueryFactory &query)
    {
        const ILoadedDllEntry *library = query.queryDll();
        return rtlHash64VStr(query.queryQueryName(), rtlHash64Data(sizeof(library), &library, 0));
    }

    /// The values that were computed last, for each query and library. It is never destroyed, because queries may be
    /// released when the process ends.
    struct Latest
    {
        Mutex crit;
        CopyMapToMyClass<uint64_t, OnceValues> values GUARDED_BY(crit);
    };
    static inline Latest &latest = *new Latest;

    const uint64_t key;
    std::set<std::string> graphs; // those that the run has executed
    hash64_t sources = 0;         // the hash of what these graphs have read
};

/// The first caller computes the values while the others wait. The code that computes them also calls this object: it
/// may use the values that it has already written.
class CSharedOnceContext final : public CInterfaceOf<ISharedOnceContext>
{
public:
    IPropertyTree &queryOnceContext(const IQueryFactory &query, const IQuirnContextLogger &logctx) override
    {
        checkOnceDone(query, logctx);
        REQUIRE_AS(values, "onceContext != NULL");
        return *values->stored;
    }
    IDeserializedResultStore &queryOnceResultStore() override
    {
        REQUIRE_AS(values, "onceResultStore!= NULL");
        return *values->results;
    }
    void checkOnceDone(const IQueryFactory &query, const IQuirnContextLogger &logctx) override
    {
        if (!isDone.load(std::memory_order_acquire)) {
            const unsigned before = attempts;
            LockScope block(onceCrit);
            if (calculatingOnce)
                return;
            if (!isDone && attempts == before) { // otherwise another attempt has ended while this thread waited
                calculatingOnce = true;
                calculate(query, logctx);
                calculatingOnce = false;
                ++attempts;
                isDone.store(!onceException || !mayPass(*onceException), std::memory_order_release);
            }
            if (onceException) // the next attempt may remove the failure
                throw onceException.getLink();
            return;
        }
        if (onceException)
            throw onceException.getLink();
    }
    bool isSettled() const override { return isDone.load(std::memory_order_acquire); }

private:
    void calculate(const IQueryFactory &query, const IQuirnContextLogger &logctx)
    {
        onceException.clear();
        try {
            values = OnceValues::find(query);
            if (values)
                return;
            values.take(new OnceValues(query));
            values->compute(query, logctx);
            values->offer(query);
        } catch (...) {
            onceException.take(takeCaught(errorInternal, "Unknown exception in ONCE code"));
        }
    }

    CriticalSection onceCrit;        // guards all that follows, until `isDone`
    std::atomic<bool> isDone{false}; // nothing changes after this
    std::atomic<unsigned> attempts{0};
    bool calculatingOnce = false; // only the computing thread reads it

    Owned<OnceValues> values;
    Owned<IException> onceException;
};

} // namespace

ISharedOnceContext *createSharedOnceContext() { return new CSharedOnceContext; }
