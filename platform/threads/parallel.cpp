#include "platform/threads/parallel.h"
#include "platform/core/hash.h"
#include "platform/threads/carry.h"
#include "platform/threads/semaphore.h"
#include "platform/threads/thread.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <mutex>
#include <vector>

namespace {

/// One call of For. Lives on its caller's stack until every worker has reported.
class Loop
{
public:
    Loop(CAsyncFor &body, unsigned num, bool stopAfterFailure, bool shuffle)
        : body(body), num(num), stopAfterFailure(stopAfterFailure)
    {
        if (!shuffle)
            return;
        order.resize(num);
        for (unsigned i = 0; i < num; i++)
            order[i] = i;
        for (unsigned i = num; i > 1; i--)
            std::swap(order[i - 1], order[randomBelow(i)]);
    }

    /// Takes indexes until none is left.
    void work()
    {
        while (!(stopAfterFailure && failed.load(std::memory_order_relaxed))) {
            uint64_t taken = next.fetch_add(1, std::memory_order_relaxed);
            if (taken >= num)
                return;
            try {
                body.Do(order.empty() ? unsigned(taken) : order[taken]);
            } catch (...) {
                Failure failure = Failure::current();
                std::lock_guard<std::mutex> block(lock);
                if (!first)
                    first = std::move(failure);
                failed.store(true, std::memory_order_relaxed);
            }
        }
    }

    Failure first;
    Semaphore workersDone;

private:
    CAsyncFor &body;
    const uint64_t num;
    const bool stopAfterFailure;
    std::vector<unsigned> order; // empty: as they come
    std::atomic<uint64_t> next{0};
    std::atomic<bool> failed{false};
    std::mutex lock; // of `first`
};

/// A thread that works for one loop after another. It belongs to itself.
class Worker
{
public:
    Worker()
    {
        pthread_detach(startSystemThread("parallel", 0, [this] { live(); }));
    }

    void workFor(Loop *assigned, CarriedContext &&carried)
    {
        std::lock_guard<std::mutex> block(lock);
        loop = assigned;
        context = std::move(carried);
        given.notify_one();
    }

private:
    void live();

    std::mutex lock;
    std::condition_variable given;
    Loop *loop = nullptr;
    CarriedContext context;
};

/// The idle workers of the process. There is no upper limit: bodies wait for each other, so each needs its thread.
class Reserve
{
public:
    /// Newest first: the longest idle ones can end. May give fewer than wanted.
    std::vector<Worker *> take(unsigned wanted)
    {
        std::lock_guard<std::mutex> block(lock);
        auto from = idle.end() - std::min<size_t>(wanted, idle.size());
        std::vector<Worker *> taken(from, idle.end());
        idle.erase(from, idle.end());
        return taken;
    }
    void putBack(Worker *worker)
    {
        std::lock_guard<std::mutex> block(lock);
        idle.push_back(worker);
    }
    /// False when somebody has taken the worker.
    bool forget(Worker *worker)
    {
        std::lock_guard<std::mutex> block(lock);
        auto found = std::find(idle.begin(), idle.end(), worker);
        if (found == idle.end())
            return false;
        idle.erase(found);
        return true;
    }

private:
    std::mutex lock;
    std::vector<Worker *> idle;
};

} // namespace

// Never destroyed: idle workers use it until the process ends.
static Reserve &reserve()
{
    static Reserve &instance = *new Reserve;
    return instance;
}

void Worker::live()
{
    constexpr auto idleTime = std::chrono::seconds(10);
    std::unique_lock<std::mutex> block(lock);
    for (;;) {
        if (!given.wait_until(block, std::chrono::steady_clock::now() + idleTime, [this] { return loop != nullptr; })) {
            block.unlock();
            if (reserve().forget(this))
                break;
            block.lock();
            continue;
        }
        Loop *mine = std::exchange(loop, nullptr);
        CarriedContext carried = std::move(context);
        block.unlock();
        carried.run([mine] {
            mine->work();
            callThreadTerminationHooks(true);
        });
        reserve().putBack(this);
        mine->workersDone.signal();
        block.lock();
    }
    callThreadTerminationHooks(false);
    delete this;
}

void CAsyncFor::For(unsigned num, unsigned maxAtOnce, bool stopAfterFailure, bool shuffle)
{
    if (!num)
        return;
    Loop loop(*this, num, stopAfterFailure, shuffle);
    unsigned helpers = std::min(num, std::max(maxAtOnce, 1u)) - 1;
    std::vector<Worker *> workers;
    std::vector<CarriedContext> contexts(helpers);
    if (helpers) {
        for (CarriedContext &context : contexts)
            context = CarriedContext::capture();
        workers = reserve().take(helpers);
    }
    try {
        workers.reserve(helpers);
        while (workers.size() < helpers)
            workers.push_back(new Worker);
    } catch (...) {
        Failure failure = Failure::current();
        if (maxAtOnce >= num) { // the bodies may rely on all of them running together
            for (Worker *worker : workers)
                reserve().putBack(worker);
            failure.throwOn();
        }
    }
    for (size_t i = 0; i < workers.size(); i++)
        workers[i]->workFor(&loop, std::move(contexts[i]));
    loop.work();
    for (size_t i = 0; i < workers.size(); i++)
        loop.workersDone.wait();
    loop.first.throwOn();
}
