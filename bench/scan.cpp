#include "bench/report.h"
#include "kzn/kzn/process.h"
#include "kzn/kznserver/activity.h"
#include "platform/core/clock.h"
#include "platform/core/runscope.h"
#include "platform/runtime/activities/disk.h"
#include "platform/tree/config.h"
#include "platform/udp/topology.h"
#include "platform/udp/transport.h"
#include "tests/kit/agents.h"
#include "tests/kit/datafile.h"
#include "tests/kit/graph.h"
#include "tests/kit/package.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <thread>
#include <vector>

// A scan of a flat file of 10 million rows in eight parts, with a condition that one row in a hundred meets. The parts
// belong to one channel, or to eight.

static constexpr unsigned numRows = 10000000;
static constexpr char layout[] = "unsigned8 id; unsigned4 value; string12 name";
static constexpr char condition[] = "value=7";

struct Row
{
    uint64_t id;
    uint32_t value;
    char name[12];
};
static_assert(sizeof(Row) == 24);

struct Reader final : CVundArgOf<IHVundDiskReadArg>
{
    Reader() : CVundArgOf(Owned<IOutputMetaData>(createRecordMeta(layout))) {}
    char *getFileName() override { return strdup("a::file"); }
    void createSegmentMonitors(IIndexReadContext *target) override
    {
        target->append(FFnone, createFieldFilter(queryOutputMeta()->queryRecordAccessor(true), condition));
    }
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        memcpy(out.row(), row, sizeof(Row));
        return sizeof(Row);
    }
};

static std::string makeRows(unsigned begin, unsigned end)
{
    std::string rows;
    rows.reserve((end - begin) * sizeof(Row));
    for (unsigned i = begin; i < end; ++i) {
        const Row row{i, i * 7919u % 100, {}};
        rows.append(reinterpret_cast<const char *>(&row), sizeof(row));
    }
    return rows;
}

class CountingSink : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;
    void execute(unsigned parentExtractSize, const byte *parentExtract) override
    {
        start(parentExtractSize, parentExtract, false);
        size_t found = 0;
        for (; const void *row = inputStream->nextRow(); ++found)
            quirnmem::releaseRow(row);
        stop();
        if (found != numRows / 100)
            std::abort();
    }
    const void *nextRow() override { return nullptr; }
};

/// Looks after requests that wait for this thread, as a query's run does while an agent works on the query's thread.
struct QueryRun final : IRunCheck
{
    void checkAbort() override
    {
        if (const unsigned now = msTick(); std::exchange(lastLook, now) != now)
            QOQ->handOverHeld();
    }
    unsigned lastLook = 0;
};

// ---- Measuring ---------------------------------------------------------------------------------------------------

/// Adds up, over the threads of this process, the seconds that they have run, and those in which they could have run,
/// but other programs had the processors. The second sum tells how many threads work at the same time, however busy the
/// machine is.
struct ThreadTimes
{
    double run = 0, ready = 0;

    static ThreadTimes sinceStart()
    {
        ThreadTimes all;
        for (const auto &thread : std::filesystem::directory_iterator("/proc/self/task")) {
            double ran = 0, waited = 0; // ns
            std::ifstream(thread.path() / "schedstat") >> ran >> waited;
            all.run += ran / 1e9;
            all.ready += (ran + waited) / 1e9;
        }
        return all;
    }
    ThreadTimes operator-(const ThreadTimes &earlier) const { return {run - earlier.run, ready - earlier.ready}; }
};

/// Sorts numbers of the thread's own. Returns the processor time that it took.
static double secondsToSort()
{
    const auto cpuSeconds = [] {
        timespec time;
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return double(time.tv_sec) + double(time.tv_nsec) / 1e9;
    };
    std::vector<uint32_t> numbers(4096);
    uint32_t last = 1;
    const double start = cpuSeconds();
    for (unsigned round = 0; round < 200; ++round) {
        for (uint32_t &number : numbers)
            number = last = last * 1664525 + 1013904223;
        std::sort(numbers.begin(), numbers.end());
    }
    return cpuSeconds() - start;
}

/// How many times the work of one thread so many do when they share nothing but the machine, as it is at this moment.
/// What the channels share shows in how far they stay behind that.
static double scalingOfLoop(unsigned numThreads)
{
    double alone = 1e9, together = 1e9;
    for (unsigned attempt = 0; attempt < 5; ++attempt) {
        alone = std::min(alone, secondsToSort());
        std::atomic<double> sum{0};
        std::vector<std::jthread> threads;
        for (unsigned i = 0; i < numThreads; ++i)
            threads.emplace_back([&] { sum += secondsToSort(); });
        threads.clear();
        together = std::min(together, sum / numThreads);
    }
    return numThreads * alone / together;
}

/// A scan by several channels, which share out the parts of the file when it is opened.
struct SharedScan
{
    double cpuSeconds = 1e9;  // of all threads
    double threadsAtOnce = 0; // how many had something to do, on average
};

static SharedScan scanWithChannels(unsigned channels, const std::vector<std::string> &parts)
{
    std::string directory = std::filesystem::temp_directory_path() / "scan-XXXXXX";
    directory = mkdtemp(directory.data());
    TestPackage package;
    package.files["a::file"].take(writeDataFile(directory, parts).detach());
    LocalAgents agents({{7, VAKdiskread, [] { return static_cast<IHVundArg *>(new Reader); }}}, package, false,
                       channels, channels);
    TestGraph graph("<Activity id='7' kind='diskread'/><Activity id='8' kind='sideeffect' in='7'/>");
    graph.helper(7, [] { return new Reader; }).files(package);
    graph.activity(
        8, [](auto... with) { return new CountingSink(with...); }, true);
    QueryRun run;
    RunScope scope(&run);
    SharedScan best;
    for (int attempt = 0; attempt < 12; ++attempt) {
        const ElapsedTimer timer;
        const ThreadTimes before = ThreadTimes::sinceStart();
        graph.repeat(1);
        const ThreadTimes taken = ThreadTimes::sinceStart() - before;
        best.cpuSeconds = std::min(best.cpuSeconds, taken.run);
        best.threadsAtOnce = std::max(best.threadsAtOnce, taken.ready * 1e9 / double(timer.elapsedNs()));
    }
    std::filesystem::remove_all(directory);
    return best;
}

static void compareChannels()
{
    constexpr unsigned numParts = 8;
    std::vector<std::string> parts;
    for (unsigned i = 0; i < numParts; ++i)
        parts.push_back(makeRows(numRows / numParts * i, numRows / numParts * (i + 1)));
    double best = 0; // of several rounds, the one that others on the machine disturbed least
    for (int round = 0; round < 3; ++round) {
        const SharedScan one = scanWithChannels(1, parts), eight = scanWithChannels(numParts, parts);
        std::printf("# milliseconds of a processor: one channel %.1f, eight %.1f; threads at once: %.1f, %.1f\n",
                    one.cpuSeconds * 1e3, eight.cpuSeconds * 1e3, one.threadsAtOnce, eight.threadsAtOnce);
        const double scaling = eight.threadsAtOnce * one.cpuSeconds / eight.cpuSeconds;
        best = std::max(best, scaling / scalingOfLoop(numParts));
    }
    report("scaling_of_scan_by_loop", best, atLeast, 0.85);
}

/// Makes this process the one node of a cluster, as far as graphs need it.
static void becomeSoleNode()
{
    const char *arguments[] = {"bench", nullptr};
    topology.take(loadConfiguration("version: \"1.0\"\nquirn:\n  name: bench\n", arguments, "quirn", "QUIRN_BENCH",
                                    "/nonexistent.xml"));
    SocketEndpoint self;
    self.set("127.0.0.1:9876");
    myNode.setIp(self.address);
    createStaticTopology({{QuirnEndpointInfo::QuirnServer, 0, self, 0}, {QuirnEndpointInfo::QuirnAgent, 1, self, 0}},
                         0);
}

int main()
{
    becomeSoleNode();
    compareChannels();
    return exitStatus();
}
