/*
 * Tests the thread pool with a factory whose workers run whatever job is passed to start(), and
 * measures the token bucket against the clock. Jobs that wait on the factory's semaphore keep a
 * pool full until a worker's stop() signals it. Workers hold only a pointer to the job and a
 * reference to the factory, so both have to outlive the work.
 */
#include "platform/core/clock.h"
#include "platform/core/error.h"
#include "platform/threads/pool.h"
#include "tests/kit/errors.h"

#include <algorithm>
#include <atomic>
#include <functional>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {
/// The parameter of a start is the job to run.
struct Job
{
    std::function<void()> body;
    bool failInit = false;
};

struct Factory : CInterfaceOf<IThreadFactory>
{
    class Worker : public CInterfaceOf<IPooledThread>
    {
    public:
        explicit Worker(Factory &factory) : factory(factory) {}
        void init(void *param) override
        {
            // The job stays the caller's. One job can thus be started thousands of times and run
            // on several workers at once, as long as its body allows that.
            job = static_cast<Job *>(param);
            if (job->failInit)
                throwError(8, "no");
        }
        void threadmain() override { job->body(); }
        bool stop() override
        {
            // Wakes whichever jobs wait on the shared semaphore, not just this worker's. The count
            // of 100 is far above what the tests need, and what is left over lets later waits pass
            // at once.
            factory.stopped.signal(100);
            return true;
        }
        bool canReuse() const override { return factory.reuse; }
        Factory &factory;
        Job *job = nullptr;
    };
    IPooledThread *createNew() override
    {
        created++;
        return new Worker(*this);
    }
    std::atomic<int> created{0};
    std::atomic<bool> reuse{true};
    Semaphore stopped;
};

// Gives the code of the error that start() throws, or 0 when the job was accepted.
int startCode(ThreadPool &pool, Job &job)
{
    return codeOf([&] { pool.start(&job); });
}
} // namespace

TEST(ThreadPool, RunsEveryJobAndReusesWorkers)
{
    Factory factory;
    ThreadPool pool("test", &factory, {.maxThreads = 4});
    std::atomic<int> done{0};
    Job job{[&] { done++; }};
    // With four threads at most, a start has to wait for a free worker whenever all are busy,
    // instead of failing.
    for (int i = 0; i < 2000; i++)
        pool.start(&job);
    EXPECT_TRUE(pool.joinAll());
    EXPECT_EQ(done, 2000);
    EXPECT_LE(factory.created, 4);
    EXPECT_EQ(pool.running(), 0u);
    factory.reuse = false;
    int before = factory.created;
    for (int i = 0; i < 10; i++) {
        pool.start(&job);
        pool.joinAll();
    }
    // Without reuse each of the ten rounds needs a new worker, except that the first may still get
    // one left idle from before. That makes at least nine.
    EXPECT_GE(factory.created, before + 9);
}

TEST(ThreadPool, RefusesWhenNoThreadBecomesFree)
{
    Factory factory;
    // With a limit of 20 ms on the wait for a free thread, the second start of the waiting job
    // ends in error 3004 rather than blocking the test.
    ThreadPool pool("test", &factory, {.maxThreads = 1, .freeThreadWait = 20});
    // The failing job has an empty body, which is never called because init() throws first.
    Job waiting{[&] { factory.stopped.wait(); }}, failing{{}, true};
    EXPECT_EQ(startCode(pool, failing), 8);
    EXPECT_EQ(startCode(pool, waiting), 0); // the failed start has given its thread back
    EXPECT_EQ(pool.running(), 1u);
    EXPECT_EQ(startCode(pool, waiting), 3004);
    int seen = 0;
    pool.forEachRunning([&](IPooledThread &) { return ++seen, true; });
    EXPECT_EQ(seen, 1);
    // The job is still waiting, so the join runs into its time limit. stopAll() then ends the job,
    // and a later start is refused although the thread is free.
    EXPECT_FALSE(pool.joinAll(10));
    EXPECT_TRUE(pool.stopAll());
    EXPECT_TRUE(pool.joinAll());
    EXPECT_EQ(startCode(pool, waiting), 3004);
}

TEST(ThreadPool, StopWakesWaitingStarters)
{
    Factory factory;
    ThreadPool pool("test", &factory, {.maxThreads = 1});
    Job waiting{[&] { factory.stopped.wait(); }};
    pool.start(&waiting);
    std::thread starter([&] { EXPECT_EQ(startCode(pool, waiting), 3004); });
    // Gives the starter time to block on the full pool. Should it be slower than that, it finds a
    // stopped pool and gets the same code.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    pool.stopAll();
    starter.join();
}

TEST(ThreadPool, OutlivedByAWorkerThatDoesNotStop)
{
    // The worker ends some time after the job.
    static Semaphore begun, go, ended;
    // Never deleted, like the static semaphores and job beside it: the worker still uses them
    // after the pool, and perhaps the test, has gone.
    static Factory &factory = *new Factory;
    static Job stubborn{[&] {
        begun.signal();
        go.wait();
        ended.signal();
    }};
    {
        // The job waits on go, which stop() does not signal, so the destructor has to give up
        // after 10 ms and leave the worker behind.
        ThreadPool pool("test", &factory, {.releaseTimeout = 10});
        pool.start(&stubborn);
        begun.wait();
    }
    go.signal();
    ended.wait();
}

TEST(ThreadPool, FailuresGoToTheHandler)
{
    struct Handler : IExceptionHandler
    {
        bool fireException(IException *e) override { return code = e->errorCode(), true; }
        std::atomic<int> code{0};
    } handler;
    Factory factory;
    ThreadPool pool("test", &factory, {.exceptionHandler = &handler});
    Job failing{[] { throwError(12, "failed"); }};
    pool.start(&failing);
    pool.joinAll();
    EXPECT_EQ(handler.code, 12);
}

TEST(ThreadPool, SetsNiceForPresentAndLaterThreads)
{
    Factory factory;
    ThreadPool pool("test", &factory, {});
    std::atomic<int> seen{0};
    Semaphore begun, go;
    Job job{[&] {
        begun.signal();
        go.wait();
        seen += getpriority(PRIO_PROCESS, id_t(gettid()));
    }};
    pool.start(&job);
    begun.wait();
    // Nice values end at 19: from 0 the level is 5, from 17 it is 19 and not 22.
    const int level = std::min(getpriority(PRIO_PROCESS, id_t(gettid())) + 5, 19); // tests may run at a low priority
    pool.setNice(level);
    // The first job was already running when the level was set and the second starts after it.
    // Each adds the nice value of its own thread, hence twice the level.
    pool.start(&job);
    go.signal(2);
    pool.joinAll();
    EXPECT_EQ(seen, 2 * level);
}

TEST(TokenBucket, LimitsTheRateAndTheBurst)
{
    constexpr unsigned longPeriod = 20000;
    unsigned before = msTick();
    // A new bucket is full, so taking all 4 must not cost a period of 20 seconds.
    TokenBucket(2, longPeriod, 4).take(4);
    EXPECT_LT(msTick() - before, longPeriod);
    TokenBucket bucket(2, 200, 4);
    before = msTick();
    bucket.take(4);
    // The bucket is empty and gains 2 every 200 ms, so 6 take 600 ms. The check allows 1 ms less
    // because the ticks are whole milliseconds.
    bucket.take(6); // three periods
    EXPECT_GE(msTick() - before, 599u);
    // Five periods would bring 10, enough for both calls below without a wait. As only 4 are kept,
    // the second call has to wait.
    sleepMs(1000);
    before = msTick();
    bucket.take(4);
    bucket.take(2); // the bucket held no more than 4
    EXPECT_GE(msTick() - before, 1u);
}
