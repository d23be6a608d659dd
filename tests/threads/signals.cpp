/*
 * Tests what a process does on requests to end, on other signals and on faults, and how it is
 * bound to processors. Scenarios that end the process run as death tests, whose exit code, signal
 * and error output are the result. Handlers are lambdas without captures, so what they share with
 * a test is static.
 */
#include "platform/threads/signals.h"
#include "platform/core/text.h"
#include "platform/threads/cpu.h"
#include "platform/threads/semaphore.h"

#include <atomic>
#include <csignal>
#include <cstdio>
#include <gtest/gtest.h>
#include <thread>
#include <unistd.h>

// Each of these ends a process of its own.
class Signals : public testing::Test
{
protected:
    // This style runs the test program anew for the child instead of going on from a bare fork,
    // which matters when other threads may exist.
    void SetUp() override { GTEST_FLAG_SET(death_test_style, "threadsafe"); }
};

TEST_F(Signals, EveryAbortHandlerHearsOfARequest)
{
    static Semaphore heard;
    static std::string order;
    auto scenario = [] {
        addAbortHandler([] {
            order += "a";
            heard.signal();
            return true;
        });
        // Kept as a pointer, because the removal has to name the same function that was added.
        bool (*unused)() = [] { return order += "x", true; };
        addAbortHandler(unused);
        removeAbortHandler(unused);
        // The newest handler is called first. It returns false, yet the older one is still called,
        // which gives "ba"; the late one adds "c". After the request is cleared, "d" is not called
        // at once.
        addAbortHandler([] { return order += "b", false; });
        kill(getpid(), SIGTERM);
        heard.wait();
        // The request is remembered: who comes later is called at once.
        addAbortHandler([] { return order += "c", true; });
        clearAbortRequest();
        addAbortHandler([] { return order += "d", true; });
        // Leaves without running exit handlers or destructors of static objects. Code 7 stands for
        // the right order.
        _exit(order == "bac" ? 7 : 1);
    };
    EXPECT_EXIT(scenario(), testing::ExitedWithCode(7), "");
}

TEST_F(Signals, ARequestThatNobodyHandlesEndsTheProcess)
{
    auto scenario = [] {
        // A handler that returns false has not taken the request on, so the signal's usual effect
        // follows. The sleep only gives it time; a process that survived would fail the test.
        bool (*refuses)() = [] { return false; };
        addAbortHandler(refuses);
        kill(getpid(), SIGTERM);
        sleep(20);
    };
    EXPECT_EXIT(scenario(), testing::KilledBySignal(SIGTERM), "");
}

TEST_F(Signals, HandlersRunOutsideOfTheSignal)
{
    static std::atomic<int> got{0};
    static Semaphore heard;
    static std::atomic<pid_t> server{0};
    handleSignal(SIGHUP, [](int number) {
        got = number;
        server = gettid();
        heard.signal();
    });
    raise(SIGHUP);
    EXPECT_TRUE(heard.wait(20000));
    EXPECT_EQ(got, SIGHUP);
    // The handler ran on another thread than the one that raised the signal, so it may wait and
    // lock like ordinary code.
    EXPECT_NE(server, gettid());
    // Sends the signal to the very thread that runs the handlers, which must not lose it or block
    // itself.
    tgkill(getpid(), server, SIGHUP); // the system may choose any thread
    EXPECT_TRUE(heard.wait(20000));
    handleSignal(SIGHUP, nullptr);
}

TEST_F(Signals, AFaultIsShownAndThenEndsTheProcess)
{
    static struct Handler : IExceptionHandler
    {
        bool fireException(IException *e) override
        {
            StringBuffer text;
            fprintf(stderr, "listeners stopped: %s\n", describeError(e, text).text());
            // False for a fatal signal and true for any other error.
            return dynamic_cast<IFatalSignalException *>(e) == nullptr;
        }
    } handler;
    auto scenario = [] {
        enableSEHtoExceptionMapping();
        // Done twice on purpose: a repeated call must not spoil the first.
        enableSEHtoExceptionMapping();
        setSEHtoExceptionHandler(&handler);
        std::thread([] { raise(SIGSEGV); }).join();
    };
    // Each [^$]* skips any text without a dollar sign, so the pattern fixes the order: the fault,
    // the handler's line, then the stack with the function that raised the signal.
    EXPECT_EXIT(scenario(), testing::KilledBySignal(SIGSEGV),
                "FATAL SIGNAL 11 at address 0x[^$]*listeners stopped: 1413: Fatal signal 11[^$]*Stack:[^$]*gsignal");
}

TEST_F(Signals, ASecondRequestEndsAProcessThatDoesNotEnd)
{
    auto scenario = [] {
        bool (*handles)() = [] { return true; };
        addAbortHandler(handles);
        kill(getpid(), SIGTERM);
        kill(getpid(), SIGTERM); // the same request
        // The two signals above come together and count as one request. After 1.2 seconds another
        // counts as the second and ends the process, though the handler accepts each. The printed
        // line proves that it lived until then.
        usleep(1200000);
        fprintf(stderr, "still here\n");
        kill(getpid(), SIGTERM);
        sleep(20);
    };
    EXPECT_EXIT(scenario(), testing::KilledBySignal(SIGTERM), "still here");
}

TEST(Cpus, AreBoundAndRead)
{
    CpuSet all, now;
    ASSERT_TRUE(readProcessCpus(all));
    EXPECT_EQ(getAffinityCpus(), all.count());
    CpuSet one;
    // Picks the lowest processor the process may use. The loop ends because a running process has
    // at least one.
    for (size_t i = 0; one.none(); i++)
        one[i] = all[i];
    ASSERT_EQ(setProcessCpus(one), 0);
    EXPECT_EQ(getAffinityCpus(), 1u);
    // Put back, as the binding holds for the whole process and would slow the tests after this
    // one.
    ASSERT_EQ(setProcessCpus(all), 0);
    ASSERT_TRUE(readProcessCpus(now));
    EXPECT_EQ(now, all);
    EXPECT_NE(setProcessCpus(CpuSet()), 0);
}
