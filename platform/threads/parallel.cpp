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
///
/// Each thread wakes the next one before it takes an index. So the calls soon run on all threads, but a short loop ends
/// before it has woken many.
class Loop
{
public:
    Loop(CAsyncFor &body, unsigned num, bool stopAfterFailure)
        : body(body), num(num), stopAfterFailure(stopAfterFailure)
    {
    }

    /// Gets threads to help the caller. If `needsAll` is false, fewer are sufficient.
    void takeWorkers(unsigned wanted, bool needsAll)
    {
        contexts.resize(wanted);
        for (CarriedContext &context : contexts)
            context = CarriedContext::capture();
        workers = KeptThread::takeIdle(wanted);
        try {
            workers.reserve(wanted);
            while (workers.size() < wanted)
                workers.push_back(KeptThread::make());
        } catch (...) {
            if (needsAll) {
                putBackFrom(0);
                throw;
            }
            dropCaught();
        }
    }

    /// Takes indexes until there are none left.
    void work()
    {
        if (next.load(std::memory_order_relaxed) < num)
            wakeNext();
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

    /// Ends the loop after the caller's own work. Throws the first failure.
    void finish()
    {
        const size_t began = std::min(woken.exchange(workers.size()), workers.size());
        putBackFrom(began);
        for (size_t i = 0; i < began; i++)
            workersDone.wait();
        first.throwIfAny();
    }

private:
    void putBackFrom(size_t i)
    {
        for (; i < workers.size(); i++)
            workers[i]->putBack();
    }
    void wakeNext()
    {
        const size_t i = woken.fetch_add(1);
        if (i >= workers.size())
            return;
        workers[i]->run( // these functions are so small that std::function needs no memory for them
            "parallel",
            [this, context = &contexts[i]] {
                CarriedContext carried = std::move(*context);
                carried.run([this] {
                    work();
                    callThreadTerminationHooks(true);
                });
            },
            [this] { workersDone.signal(); });
    }

    CAsyncFor &body;
    const uint64_t num;
    const bool stopAfterFailure;
    std::atomic<uint64_t> next{0};
    std::atomic<bool> failed{false};
    Mutex lock; // guards `first`
    KeptFailure first;

    std::vector<KeptThread *> workers;
    std::vector<CarriedContext> contexts; // one for each worker
    std::atomic<size_t> woken{0};         // how many workers were woken; it may be higher than their number
    Semaphore workersDone;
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
    if (maxAtOnce > 1)
        loop.takeWorkers(std::min(num, maxAtOnce) - 1, maxAtOnce >= num); // the calls may rely on running together
    loop.work();
    loop.finish();
}
