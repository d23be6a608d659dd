/*
 * Tests threads that are started and joined repeatedly, a persistent thread that keeps its system
 * thread between runs, and a parallel loop. Small adapters turn a std::function into each of the
 * three kinds of body. Results are mostly plain variables written by the body and read after
 * join(), which makes that order necessary. Failures inside a body are followed to where they
 * surface: the message sink, join() or For().
 */
#include "platform/core/error.h"
#include "platform/core/process.h"
#include "platform/core/runscope.h"
#include "platform/threads/parallel.h"
#include "platform/threads/thread.h"
#include "tests/kit/errors.h"

#include <atomic>
#include <functional>
#include <gtest/gtest.h>
#include <mutex>
#include <sched.h>
#include <set>
#include <string>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {
class TestThread : public Thread
{
public:
    // Linux keeps only 15 characters of a thread's name, so this long one has the tests cover that
    // limit too.
    explicit TestThread(std::function<void()> body) : Thread("a name that is longer than others"), body(std::move(body))
    {
    }
    int run() override
    {
        body();
        return 0;
    }
    std::function<void()> body;
};

struct Body : IThreaded
{
    explicit Body(std::function<void()> body) : body(std::move(body)) {}
    void threadmain() override { body(); }
    std::function<void()> body;
};

struct Loop : CAsyncFor
{
    explicit Loop(std::function<void(unsigned)> body) : body(std::move(body)) {}
    void Do(unsigned index) override { body(index); }
    std::function<void(unsigned)> body;
};

} // namespace

TEST(Thread, RunsAgainAfterAJoin)
{
    std::atomic<int> runs{0};
    Semaphore go;
    TestThread thread([&] {
        go.wait();
        runs++;
    });
    // A thread that was never started has nothing to wait for, so this returns true at once.
    EXPECT_TRUE(thread.join());
    for (int i = 1; i <= 3; i++) {
        thread.start();
        EXPECT_TRUE(thread.isRunning());
        // A second start during a run is refused and leaves the run alone: the counter still grows
        // by one each round.
        EXPECT_EQ(codeOf([&] { thread.start(); }), errorInternal);
        // The body waits for go, so this join times out. It must not use up the run, which the
        // join after the signal still has to see.
        EXPECT_FALSE(thread.join(5));
        go.signal();
        EXPECT_TRUE(thread.join());
        EXPECT_EQ(runs, i);
    }
}

TEST(Thread, KeepsItselfUntilItHasEnded)
{
    for (int i = 0; i < 200; i++) {
        static std::atomic<int> alive{0};
        struct Counted : TestThread
        {
            using TestThread::TestThread;
            ~Counted() override { alive--; }
        };
        Semaphore begun;
        alive++;
        auto *thread = new Counted([&] { begun.signal(); });
        thread->start();
        // Drops the test's reference while the thread may not even have begun. The object has to
        // keep itself until its thread has ended, and only then does the destructor bring the
        // counter to 0.
        thread->Release();
        begun.wait();
        // Also keeps the semaphore alive until the thread has finished with it.
        while (alive)
            std::this_thread::yield();
    }
}

TEST(Thread, ReportsAFailureAndTheProcessGoesOn)
{
    static std::string reported;
    setBaseMessageSink([](BaseMessageKind, const char *text) { reported = text; });
    TestThread thread([] { throwError(77, "went wrong"); });
    thread.start();
    thread.join();
    // Taken away before the check, so that later messages do not go into this test's string.
    setBaseMessageSink(nullptr);
    EXPECT_NE(reported.find("77: went wrong"), std::string::npos) << reported;
}

TEST(Thread, TakesItsStartersContextAlongOnlyWhenAsked)
{
    struct Carrier : IThreadContextCarrier
    {
        // Each capture allocates, and leave() frees what it is given, so a capture without its
        // leave would leak and a second leave would free twice.
        void *capture() override { return new int(1); }
        void enter(void *) override { entered++; }
        void leave(void *captured) override { delete static_cast<int *>(captured); }
        std::atomic<int> entered{0};
    };
    static Carrier carrier;
    setThreadContextCarrier(&carrier);
    setDefaultJobName("default");
    std::string job;
    TestThread thread([&] { job = queryJobName(); });
    {
        JobNameScope name("own");
        thread.start(true);
        thread.join();
        EXPECT_EQ(job, "own");
        EXPECT_EQ(carrier.entered, 1);
        // Started within the scope of "own" as well, but without the context: the thread sees the
        // default name, and the carrier is not entered again.
        thread.start(false);
        thread.join();
    }
    EXPECT_EQ(job, "default");
    EXPECT_EQ(carrier.entered, 1);
    EXPECT_STREQ(queryJobName(), "default");
    setThreadContextCarrier(nullptr);
    setDefaultJobName(nullptr);
}

TEST(Thread, HasThePolicyOfTheProcessAndNotOfItsMaker)
{
    int policy = -1;
    TestThread inner([&] { policy = sched_getscheduler(0); });
    TestThread outer([&] {
        const sched_param unused{};
        // The 0 means the calling thread, so only the outer thread changes its policy. A thread it
        // makes would inherit that by default.
        EXPECT_EQ(sched_setscheduler(0, SCHED_BATCH | SCHED_RESET_ON_FORK, &unused), 0);
        inner.start();
    });
    outer.start();
    outer.join();
    // Must come after the outer join: the outer thread starts the inner one, and joining it before
    // that would return at once.
    inner.join();
    EXPECT_EQ(policy, sched_getscheduler(getpid()));
}

TEST(Thread, LongLoopsEndWithTheirRunAlsoInThreadsThatHelp)
{
    struct Run : IRunCheck
    {
        void checkAbort() override
        {
            if (isOver)
                throwError(7, "The time is up");
        }
        std::atomic<bool> isOver{false};
    } run, part;
    // Has no end of its own; only an error thrown by checkStep() gets it out.
    Body endless([] {
        for (;;)
            checkStep();
    });
    CThreadedPersistent helper("helper", &endless);
    {
        RunScope scope(&run);
        // Started with the context, so the helper checks the run that is current here, not the
        // part set afterwards.
        helper.start(true);
        RunScope inner(&part);
        EXPECT_EQ(inner.outer, &run);
        run.isOver = true;
        // Does not throw although the outer run is over, as only the innermost scope of this
        // thread is asked.
        checkRun(); // of the part alone
    }
    // The helper met the end of the run in its loop, and join() throws that error here.
    EXPECT_EQ(codeOf([&] { helper.join(); }), 7);
    checkRun(); // for nobody
}

TEST(Thread, CallsTerminationHooksOnceNewestFirst)
{
    static std::string called;
    called.clear();
    static TerminationHook a{[](bool pooled) { called += pooled ? "a+" : "a-"; }},
        b{[](bool pooled) { called += pooled ? "b+" : "b-"; }};
    TestThread thread([] {
        addThreadTerminationHook(a);
        addThreadTerminationHook(b);
        // Calls b and then a with true and forgets both, giving "b+a+". The hook added again is
        // called with false when the thread ends, giving "a-".
        callThreadTerminationHooks(true);
        addThreadTerminationHook(a);
    });
    thread.start();
    thread.join();
    EXPECT_EQ(called, "b+a+a-");
}

TEST(PersistentThread, RunsOnOneThreadAndPassesEachFailureOnOnce)
{
    std::set<std::thread::id> ids;
    int run = 0;
    Body body([&] {
        ids.insert(std::this_thread::get_id());
        // Every third run fails with its own number as the code, so an error left over from an
        // earlier run would be noticed.
        if (++run % 3 == 0)
            throwError(run, "third run");
    });
    CThreadedPersistent thread("SinkThread", &body);
    EXPECT_TRUE(thread.join());
    for (int i = 1; i <= 300; i++) {
        thread.start();
        EXPECT_EQ(codeOf([&] { thread.join(); }), i % 3 ? 0 : i);
        // The join before has already passed the failure on, so this one returns true without
        // throwing.
        EXPECT_TRUE(thread.join());
    }
    EXPECT_EQ(ids.size(), 1u);
    thread.start();
    // The run above may be over by now, but as long as it has not been joined a new start is
    // refused.
    EXPECT_EQ(codeOf([&] { thread.start(); }), errorInternal);
    // The destructor waits for this run.
}

TEST(PersistentThread, DropsAFailureThatIsNotPassedOn)
{
    Semaphore go;
    Body body([&] {
        go.wait();
        throwError(1, "nobody hears this"); // a leak checker does when it is not released
    });
    CThreadedPersistent thread("SinkThread", &body);
    thread.start();
    EXPECT_FALSE(thread.join(5));
    go.signal();
    // With false the failure is not thrown here but dropped, and the result still says that the
    // run has ended.
    EXPECT_TRUE(thread.join(WAIT_FOREVER, false));
}

TEST(ParallelFor, DoesEachIndexOnceWithinItsWidth)
{
    // Pairs of count and width, with the edges: no index at all, a width of 0, which acts as 1,
    // and more width than indexes.
    for (auto [num, width] : {std::pair{0u, 4u}, {1u, 4u}, {100u, 0u}, {100u, 1u}, {100u, 7u}, {20u, 100u}}) {
        std::vector<std::atomic<int>> done(num);
        std::atomic<int> now{0}, most{0};
        Loop loop([&](unsigned i) {
            int together = ++now;
            // Raises the maximum to the number of bodies now running. A failed exchange loads the
            // current maximum into seen, so the loop ends as soon as another thread has stored one
            // at least as high.
            for (int seen = most; together > seen && !most.compare_exchange_weak(seen, together);) {
            }
            done[i]++;
            now--;
        });
        loop.For(num, width);
        for (auto &count : done)
            EXPECT_EQ(count, 1);
        EXPECT_LE(most, int(std::max(width, 1u)));
    }
}

TEST(ParallelFor, BodiesMayWaitForEachOtherAndNest)
{
    constexpr unsigned width = 12;
    for (int round = 0; round < 20; round++) {
        std::atomic<unsigned> arrived{0};
        auto meet = [&](unsigned all) {
            arrived++;
            while (arrived < all)
                std::this_thread::yield();
        };
        // All 36 inner bodies have to be running at the same time, 12 outer ones with 3 each. If
        // For() ran fewer than its width at once, they would wait for ever.
        Loop inner([&](unsigned) { meet(width * 3); });
        // One Loop object is used by all the outer bodies together, so its For() must not depend
        // on being called by one thread at a time.
        Loop outer([&](unsigned) { inner.For(3, 3); });
        outer.For(width, width);
        EXPECT_EQ(arrived, width * 3);
    }
}

TEST(ParallelFor, ThrowsTheFirstFailureAfterAllBodies)
{
    std::atomic<int> done{0};
    Loop loop([&](unsigned i) {
        done++;
        if (i == 3)
            throwError(3, "three");
        if (i > 3)
            throwError(4, "later");
    });
    // With a width of 1 the indexes run in order, so index 3 fails first. The later failures with
    // code 4 do not replace it, and the remaining bodies still run.
    EXPECT_EQ(codeOf([&] { loop.For(20, 1); }), 3);
    EXPECT_EQ(done, 20);
    done = 0;
    // The last argument ends the loop at the first failure: only the indexes 0 to 3 have run.
    EXPECT_EQ(codeOf([&] { loop.For(20, 1, true); }), 3);
    EXPECT_EQ(done, 4);
    done = 0;
    // With 20 at once any failing body may be first, so the code is 3 or 4.
    EXPECT_GE(codeOf([&] { loop.For(20, 20); }), 3);
    EXPECT_EQ(done, 20);
    Loop other([&](unsigned) { throw std::runtime_error("no IException"); });
    EXPECT_THROW(other.For(4, 4), std::runtime_error);
}
