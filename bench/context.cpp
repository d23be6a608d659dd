#include "tests/kit/context.h"
#include "bench/report.h"
#include "bench/yardstick.h"
#include "kzn/kzncontext/servercontext.h"
#include "kzn/kznplan/logger.h"
#include "kzn/kznprotocol/response.h"
#include "platform/runtime/helperbase.h"
#include "platform/tree/tree.h"
#include "platform/workunit/workunit.h"

#include <algorithm>

// What a request costs before its query does anything: its context is created, runs an empty process, ends and is
// released. Against malloc and free of 64 bytes, and how that grows with threads.

static constexpr unsigned runs = 20000;

/// A query whose process does nothing.
class EmptyQuery : public TestQueryFactory
{
public:
    IOxtProcess *createProcess() const override { return new Process; }
    CQuirnWorkflowMachine *createWorkflowMachine(IConstWorkUnit *, bool, const IQuirnContextLogger &,
                                                 const QueryOptions &) const override
    {
        return nullptr;
    }

private:
    struct Process : CInterfaceOf<IOxtProcess>
    {
        void perform(IGlobalCodeContext *, unsigned) override {}
    };
};

static void useContexts(const EmptyQuery &query)
{
    StringContextLogger logger("bench");
    Owned<IPropertyTree> request(createPTree("Query"));
    for (unsigned i = 0; i < runs; i++) {
        Owned<IQuirnServerContext> context(createQuirnServerContext(request.get(), nullptr, &query, ProtocolFlag_Native,
                                                                    logger, ptr_ignoreWhiteSpace, nullptr));
        context->process();
        context->done(false);
    }
}

/// Of several attempts, taken in turn, the best of each.
int main()
{
    Owned<EmptyQuery> query(new EmptyQuery);
    auto measured = [&] { return cpuSecondsFor([&] { useContexts(*query); }); };
    double contexts = 1e9, blocks = 1e9, contextsOfEight = 1e9;
    for (int attempt = 0; attempt < 7; attempt++) {
        contexts = std::min(contexts, measured());
        blocks = std::min(blocks, secondsForMalloc());
        contextsOfEight = std::min(contextsOfEight, meanOfThreads(8, measured));
    }
    report("context_time_by_malloc", (contexts / runs) / blocks, atMost, 3400);
    report("scaling_of_contexts_by_loop", 8 * contexts / contextsOfEight / scalingOfLoop(8, cpuSeconds), atLeast, 0.85);
    return exitStatus();
}
