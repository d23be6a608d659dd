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
#include <atomic>
#include <cstdlib>
#include <ctime>
#include <thread>
#include <vector>

// What a request costs before its query does anything: its context is created, runs an empty process, ends and is
// released. Against malloc and free of 64 bytes, and how that grows with threads.

static constexpr unsigned runs = 20000;
static constexpr unsigned pairs = 4000000;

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

/// Of the calling thread: what other programs do on the machine then matters little. Nothing here sleeps.
template <class F> static double cpuSecondsFor(F work)
{
    auto now = [] {
        timespec time;
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return double(time.tv_sec) + double(time.tv_nsec) / 1e9;
    };
    double start = now();
    work();
    return now() - start;
}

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

static void useMalloc()
{
    for (unsigned i = 0; i < pairs; i++) {
        void *block = malloc(64);
        *static_cast<volatile unsigned *>(block) = i;
        free(block);
    }
}

/// The mean time of each of 8 threads.
static double secondsOfEight(const EmptyQuery &query)
{
    std::atomic<double> sum{0};
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; i++)
        threads.emplace_back([&] { sum += cpuSecondsFor([&] { useContexts(query); }); });
    for (auto &thread : threads)
        thread.join();
    return sum / 8;
}

/// Of several attempts, taken in turn, the best of each.
int main()
{
    Owned<EmptyQuery> query(new EmptyQuery);
    double contexts = 1e9, blocks = 1e9, contextsOfEight = 1e9;
    for (int attempt = 0; attempt < 7; attempt++) {
        contexts = std::min(contexts, cpuSecondsFor([&] { useContexts(*query); }));
        blocks = std::min(blocks, cpuSecondsFor(useMalloc));
        contextsOfEight = std::min(contextsOfEight, secondsOfEight(*query));
    }
    report("context_time_by_malloc", (contexts / runs) / (blocks / pairs), atMost, 3400);
    report("scaling_of_contexts_by_loop", 8 * contexts / contextsOfEight / scalingOfLoop(8, cpuSeconds), atLeast, 0.85);
    return exitStatus();
}
