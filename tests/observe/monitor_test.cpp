/*
 * Tests what the process measures about itself: resource figures, the periodic performance line,
 * the sampling profiler, section timers and the binary event recorder. Each test causes a known
 * amount of work or a known sequence of calls and checks the report that comes of it. The monitor,
 * the profiler, the active timer and the recorder are shared by the whole process, so a test first
 * stops or resets what it counts on, or checks that a second start is refused. Reports that go to
 * the log are read from captured standard error.
 */
#include "platform/core/clock.h"
#include "platform/observe/log.h"
#include "platform/observe/monitor.h"
#include "platform/observe/timing.h"
#include "platform/threads/semaphore.h"
#include "tests/kit/directory.h"
#include "tests/kit/errors.h"

#include <gmock/gmock.h>

#include <atomic>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <thread>
#include <unistd.h>
#include <vector>

using testing::ContainsRegex;
using testing::HasSubstr;

/// Of the processor, whoever else uses it.
static uint64_t burnProcessorTime(unsigned ms)
{
    // Volatile keeps the compiler from dropping the loop, whose sum has no other use.
    volatile uint64_t sum = 0;
    // clock() counts processor time used by the process, so on a busy machine the loop runs longer
    // but burns the same amount. The inner loop keeps the calls of clock() rare.
    for (clock_t end = clock() + clock_t(ms) * CLOCKS_PER_SEC / 1000; clock() < end;)
        for (unsigned i = 0; i < 10000; i++)
            sum = sum + i;
    return sum;
}

namespace {
TEST(ProcessInfo, CountsWhatWasUsed)
{
    // Made without a selection, the object reads nothing and its figures are zero.
    ProcessInfo none;
    EXPECT_EQ(none.residentBytes, 0u);
    ProcessInfo before(0xffff);
    burnProcessorTime(60);
    ProcessInfo now(0xffff), spent = now - before;
    // 60 ms are 60000000 ns. The bounds leave room for coarse accounting, yet a figure in a unit
    // wrong by a factor of 1000 falls outside them.
    EXPECT_GT(spent.userNs + spent.systemNs, 10000000u);
    EXPECT_LT(spent.userNs + spent.systemNs, 10000000000u);
    EXPECT_GT(now.residentBytes, 1u << 20);
    EXPECT_GE(now.peakResidentBytes, now.residentBytes);
}

// Counts how often the monitor asks for figures. The calls come while the test's own thread waits,
// hence the atomic counter and the semaphore.
class TestHook final : public CInterfaceOf<IPerfMonHook>
{
public:
    StringBuffer &appendFigures(StringBuffer &out) override
    {
        asked++;
        called.signal();
        return out.append(" figure=12");
    }
    std::atomic<int> asked{0};
    Semaphore called;
};

TEST(PerformanceMonitor, LogsFiguresUntilStopped)
{
    stopPerformanceMonitor();
    Owned<TestHook> hook(new TestHook);
    testing::internal::CaptureStderr();
    // The first interval is ten minutes, so a line within the 30 seconds waited for can only come
    // from the settings of the second start.
    startPerformanceMonitor(600000, PerfMonProcess, nullptr);
    startPerformanceMonitor(1, PerfMonStandard, hook.get()); // the new settings take over
    EXPECT_TRUE(hook->called.wait(30000));
    // Has to come before the text is fetched: after it no further line is written, so the number
    // of lines can equal the number of calls to the hook.
    stopPerformanceMonitor();
    std::string text = testing::internal::GetCapturedStderr();
    EXPECT_THAT(text, ContainsRegex("cpu=[0-9.]+% resident=[0-9]+MiB peak=[0-9]+MiB threads=[1-9][0-9]* "
                                    "contextSwitches=[0-9]+ pageFaults=[0-9]+ systemLoad=[0-9.]+ figure=12\n"));
    EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), hook->asked);
    // The monitor has given up its reference to the hook; the test's own is the last.
    EXPECT_FALSE(hook->IsShared());
}

TEST(PerfTracer, FindsTheBusyFunction)
{
    PerfTracer tracer, second;
    tracer.setInterval(0.001);
    tracer.start();
    testing::internal::CaptureStderr();
    // Only one profiler can run at a time. The second start logs a message instead of throwing,
    // and stopping it later is allowed and gives an empty result.
    second.start();
    EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("Profiler is busy"));
    EXPECT_FALSE(second.isRunning());
    burnProcessorTime(300);
    tracer.stop();
    second.stop();
    EXPECT_TRUE(second.queryResult().isEmpty());
    // Each line of the result is a stack with its functions joined by semicolons, then a space and
    // a count.
    EXPECT_THAT(tracer.queryResult().text(), ContainsRegex(";[^ ]* [0-9]+\n"));

    TestDirectory directory;
    std::string svg = directory / "flames.svg";
    tracer.writeFlameGraph(svg.c_str());
    EXPECT_THAT(readFile(svg), HasSubstr("<title>all ("));
    EXPECT_EQ(codeOf([&] { tracer.writeFlameGraph((directory / "none/x.svg").c_str()); }), ENOENT);
}

TEST(TimeReporter, CountsSections)
{
    Owned<ITimeReporter> reporter(createTimeReporter());
    {
        // A section without a reporter is allowed. The block makes it end here, as it does its
        // work on leaving scope.
        TimeSection unused(nullptr, "x");
    }
    reporter->addSection("a<b", 2000000);
    reporter->addSection("a<b", 5000000);
    StringBuffer text;
    // The two calls add up to 7.0ms and the longer one had 5.0ms. The section's name is escaped,
    // as "<" has a meaning in markup.
    EXPECT_STREQ(reporter->getReport(text).text(), "a&lt;b: 7.0ms (2 calls, longest 5.0ms)\n");
    reporter->reset();
    text.clear();
    EXPECT_STREQ(reporter->getReport(text).text(), "");

    // The active timer is shared, so sections timed earlier in the process are cleared first.
    queryActiveTimer()->reset();
    for (int i = 0; i < 3; i++) {
        TIME_SECTION("looping");
    }
    EXPECT_THAT(queryActiveTimer()->getReport(text).text(), ContainsRegex("looping: [0-9.]+ms \\(3 calls"));
}

TEST(TimeDivisionTracker, ReportsStatesThatWereEntered)
{
    TimeDivisionTracker tracker("Reader", {"other", "waiting", "reading", "never"}, 300);
    testing::internal::CaptureStderr();
    tracker.enter(1);
    tracker.enter(2);
    tracker.enter(1);
    // Sleeping past the 300 ms interval makes the next change of state write the report. By then
    // "waiting" was entered twice and "reading" once; states not entered are left out.
    sleepMs(310);
    tracker.enter(0);
    // Entering the same state again so soon writes no second line: the pattern has to match the
    // whole captured text.
    tracker.enter(0);
    EXPECT_THAT(testing::internal::GetCapturedStderr(),
                testing::MatchesRegex("[^\n]*Reader spent [0-9.]+ms waiting \\(2 times\\), [0-9.]+[mun]?s reading "
                                      "\\(1 times\\)\n"));
}

TEST(EventRecorder, WritesTheEventsOfAllThreads)
{
    TestDirectory directory;
    StringBuffer used;
    openComponentLog("quirn", (directory / "").c_str(), used);
    EventRecorder &recorder = queryEventRecorder();
    EXPECT_FALSE(recorder.stopRecording(nullptr));
    // A name must be a plain file name: one that leads to another directory, starts with a dot or
    // is empty is refused.
    for (const char *bad : {"../x.evt", "/tmp/x.evt", ".hidden", ""})
        EXPECT_FALSE(recorder.startRecording(nullptr, bad, "quirn", false)) << bad;

    // The last argument starts the recording paused. Until it is resumed, events are dropped, but
    // names of files are still kept.
    ASSERT_TRUE(recorder.startRecording(nullptr, "x.evt", "quirn", true));
    EXPECT_FALSE(recorder.startRecording(nullptr, "y.evt", "quirn", true));
    recorder.record(EventNodeHit, 1, 2, 3, 4); // paused: not kept
    recorder.recordFile(9, "some.idx", 1000);
    EXPECT_TRUE(recorder.pauseRecording(false, false));
    constexpr unsigned numThreads = 3, events = 5000;
    std::vector<std::thread> threads;
    for (unsigned t = 0; t < numThreads; t++)
        threads.emplace_back([&] {
            for (unsigned i = 0; i < events; i++)
                recorder.record(EventNodeMiss, 9, i, 8192, 0);
        });
    // Recorded while the other threads may still be running, so the main thread competes with them
    // as well.
    recorder.record(EventNodeHit, 9, 0, 8192, 0);
    for (std::thread &thread : threads)
        thread.join();
    EventRecordingSummary summary;
    ASSERT_TRUE(recorder.stopRecording(&summary));
    // The two extra events are the file's name, kept despite the pause, and the hit recorded by
    // the main thread.
    EXPECT_EQ(summary.numEvents, 2 + numThreads * events);

    std::string file = readFile(summary.filename.get());
    constexpr unsigned recordSize = 13 + 4 * 8;
    EXPECT_EQ(file.size(), summary.totalSize);
    // In numbers: 16 bytes at the start, 38 for the file's name with its closing zero, and 15001
    // records of 45 bytes, 675099 in all.
    EXPECT_EQ(file.size(), 16 + (13 + 16 + strlen("some.idx") + 1) + (1 + numThreads * events) * recordSize);
    EXPECT_EQ(file.substr(0, 4), "QEVT");
    EXPECT_FALSE(recorder.startRecording(nullptr, "x.evt", "quirn", false)); // never over an existing file

    ASSERT_TRUE(recorder.startRecording("maxmb=1", nullptr, "quirn", false));
    ElapsedTimer timer; // it pauses by itself soon after a megabyte
    // The time limit ends the loop if the recorder does not pause by itself; the check below then
    // fails instead of the test hanging.
    while (recorder.isRecording() && timer.elapsedMs() < 20000)
        recorder.record(EventNodeHit, 1, 0, 0, 0);
    EXPECT_FALSE(recorder.isRecording());
    // A recording that has paused itself still has to be stopped, and this succeeds and fills the
    // summary.
    EXPECT_TRUE(recorder.stopRecording(&summary));
    EXPECT_GE(summary.totalSize, 1u << 20);
    EXPECT_THAT(summary.filename.get(), ContainsRegex("/quirn-events-[^/]*\\.evt$"));
}
} // namespace
