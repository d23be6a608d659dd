#include "kzn/kznquery/oncecontext.h"
#include "kzn/kzn/passing.h"
#include "kzn/kzncontext/resultstore.h"
#include "kzn/kzncontext/servercontext.h"
#include "platform/core/caught.h"
#include "platform/core/error.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/allocator.h"
#include "platform/threads/lock.h"
#include "platform/tree/tree.h"

namespace {

/// The first caller computes the values while the others wait. The code that computes them also calls this object: it
/// may use the values that it has already written.
class CSharedOnceContext final : public CInterfaceOf<ISharedOnceContext>
{
public:
    IPropertyTree &queryOnceContext(const IQueryFactory &query, const IQuirnContextLogger &logctx) override
    {
        checkOnceDone(query, logctx);
        REQUIRE_AS(onceContext, "onceContext != NULL");
        return *onceContext;
    }
    IDeserializedResultStore &queryOnceResultStore() override
    {
        REQUIRE_AS(onceResultStore, "onceResultStore!= NULL");
        return *onceResultStore;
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
        onceResultStore.clear(); // from an earlier attempt; released before the owner of its rows
        onceContext.take(createPTree("Query", ipt_lowmem));
        Owned<IQuirnServerContext> context;
        try {
            onceResultStore.take(createDeserializedResultStore());
            context.take(createOnceServerContext(&query, logctx));
            onceManager.link(&context->queryRowManager());
            onceAllocatorCache.link(&context->queryAllocatorCache());
            context->process();
            context->done(false);
        } catch (IException *e) {
            fail(context.get(), e);
        } catch (...) {
            fail(context.get(), takeCaught(errorInternal, "Unknown exception in ONCE code"));
        }
    }
    void fail(IQuirnServerContext *context, IException *taken)
    {
        onceException.take(taken);
        if (context)
            context->done(true);
    }

    CriticalSection onceCrit;        // guards all that follows, until `isDone`
    std::atomic<bool> isDone{false}; // nothing changes after this
    std::atomic<unsigned> attempts{0};
    bool calculatingOnce = false; // only the computing thread reads it

    // The rows of the results belong to the manager, and need the formats of the allocators.
    Owned<IRowAllocatorMetaActIdCache> onceAllocatorCache;
    Owned<quirnmem::IRowManager> onceManager;
    Owned<IPropertyTree> onceContext;
    Owned<IDeserializedResultStore> onceResultStore;
    Owned<IException> onceException;
};

} // namespace

ISharedOnceContext *createSharedOnceContext() { return new CSharedOnceContext; }
