#include "platform/threads/parallel.h"
#include "platform/core/caught.h"
#include "platform/core/keptfailure.h"
#include "platform/threads/carry.h"
#include "platform/threads/keptthread.h"
#include "platform/threads/semaphore.h"
#include "platform/threads/thread.h"

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <vector>

namespace {

/// One call of For. It is on the stack of its caller until every worker has finished.
class Loop
{
public:
    Loop(CAsyncFor &body, unsigned num, bool stopAfterFailure)
        : body(body), num(num), stopAfterFailure(stopAfterFailure)
    {
    }

    /// Takes indexes until there are none left.
    void work()
    {
        while (!(stopAfterFailure && failed.load(std::memory_order_relaxed))) {
            uint64_t taken = next.fetch_add(1, std::memory_order_relaxed);
            if (taken >= num)
                return;
            try {
                body.Do(unsigned(taken));
            } catch (...) {
                LockScope block(lock);
                first.keepCurrent();
                failed.store(true, std::memory_order_relaxed);
            }
        }
    }

    KeptFailure first;
    Semaphore workersDone;

private:
    CAsyncFor &body;
    const uint64_t num;
    const bool stopAfterFailure;
    std::atomic<uint64_t> next{0};
    std::atomic<bool> failed{false};
    Mutex lock; // guards `first`
};

} // namespace

void CAsyncFor::For(unsigned num, unsigned maxAtOnce, bool stopAfterFailure)
{
    if (!num)
        return;
    if (num == 1) { // this is the most frequent case
        Do(0);
        return;
    }
    Loop loop(*this, num, stopAfterFailure);
    unsigned helpers = std::min(num, std::max(maxAtOnce, 1u)) - 1;
    std::vector<KeptThread *> workers;
    std::vector<CarriedContext> contexts(helpers);
    if (helpers) {
        for (CarriedContext &context : contexts)
            context = CarriedContext::capture();
        workers = KeptThread::takeIdle(helpers);
    }
    try {
        workers.reserve(helpers);
        while (workers.size() < helpers)
            workers.push_back(KeptThread::make());
    } catch (...) {
        if (maxAtOnce >= num) { // the calls may rely on all running at the same time
            for (KeptThread *worker : workers)
                worker->putBack();
            throw;
        }
        dropCaught(); // fewer threads are sufficient
    }
    for (size_t i = 0; i < workers.size(); i++)
        workers[i]->run( // these functions are so small that std::function needs no memory for them
            "parallel",
            [&loop, context = &contexts[i]] {
                CarriedContext carried = std::move(*context);
                carried.run([&loop] {
                    loop.work();
                    callThreadTerminationHooks(true);
                });
            },
            [&loop] { loop.workersDone.signal(); });
    loop.work();
    for (size_t i = 0; i < workers.size(); i++)
        loop.workersDone.wait();
    loop.first.throwIfAny();
}
