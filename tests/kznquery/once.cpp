/*
 * Checks that the values of a workflow step with the mode once are computed a single time and
 * shared by the server's side of a query, its agents and later loads that read the same files. The
 * process counts its runs in timesRun, while failure and isSlow let a test make a run fail or hold
 * it open. read() turns a value or an error into text, so both can be compared alike. To bring in
 * a new version, a test changes package.files and then loads the query again.
 */
#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznplan/logger.h"
#include "platform/core/runscope.h"
#include "platform/runtime/codecontext.h"
#include "platform/threads/semaphore.h"
#include "tests/kit/library.h"

#include <atomic>
#include <thread>

namespace {

// Atomic because the step can run on another thread than the test that looks at these three.
std::atomic<unsigned> timesRun;
std::atomic<int> failure; // 0: none
std::atomic<bool> isSlow; // until it is false, the values are not complete

class OnceProcess : public CInterfaceOf<IOxtProcess>
{
    // The run is counted before it can fail, so failed runs count too, and a test can wait for
    // timesRun to see that a run has begun.
    void perform(IGlobalCodeContext *ctx, unsigned) override
    {
        ++timesRun;
        if (failure)
            throwError(failure, "no value today");
        // This graph reads towns, so the values depend on that file. The graph answer, which reads
        // people, is not run here.
        ctx->queryCodeContext()->executeGraph("build", false, 0, nullptr);
        ctx->queryCodeContext()->setResultInt("answer", unsigned(ResultSequenceOnce), 42, 8);
        // The answer is already set at this point, but the run has not ended, so readers still
        // have to wait.
        while (isSlow)
            sleepMs(1);
    }
};

class Once : public testing::Test
{
protected:
    // The globals outlive a test, so they are reset before the query is loaded.
    Once()
    {
        library.process([]() -> IOxtProcess * { return new OnceProcess; });
        library.helper(2, makePlainHelper).helper(4, makePlainHelper);
        package.files = {{"towns", 1}, {"people", 1}};
        timesRun = 0;
        isSlow = false;
        failure = 0;
        load();
    }
    // This body runs before the members are destroyed, so a run that is still going does not lose
    // the library and the package under it.
    ~Once() { awaitOnceRuns(); }

    // Replaces the query that the fixture holds. A test that still needs the old one moves it out
    // first.
    void load(const char *entry = "<Query id='sales'/>")
    {
        query.take(
            createServerQueryFactory("sales", library.load(), package.query(), parseTree(entry).get(), false, false));
    }
    IQueryFactory *loadAgent(unsigned channel) const
    {
        return createAgentQueryFactory("sales", library.load(), package.query(), channel,
                                       parseTree("<Query id='sales'/>").get(), false, false);
    }
    std::string read() const { return read(*query); }
    // On an error the value stays empty, so the sum is either the message or the value. A missing
    // answer reads as none, to tell it from an empty one.
    static std::string read(const IQueryFactory &asked)
    {
        std::string value;
        std::string error = errorOf([&] {
            StringContextLogger logctx;
            const char *text = asked.queryOnceContext(logctx).queryText("answer");
            value = text ? text : "none";
        });
        return error + value;
    }

    TestLibrary library{"liboncevalues.so", R"(<Workflow><Item wfid='1' mode='once'/></Workflow>
        <Graph name='build'><Subgraph id='1'><Activity id='2' kind='null' _fileName='towns'/></Subgraph></Graph>
        <Graph name='answer'><Subgraph id='3'><Activity id='4' kind='null' _fileName='people'/></Subgraph></Graph>
        )"};
    NumberedFiles package;
    Owned<IQueryFactory> query;
};

} // namespace

TEST_F(Once, ValuesAreComputedOnceForAllThreads)
{
    std::string values[4];
    std::vector<std::thread> threads;
    for (std::string &value : values)
        threads.emplace_back([&] { value = read(); });
    for (std::thread &thread : threads)
        thread.join();
    EXPECT_THAT(values, testing::Each(std::string("42")));
    EXPECT_EQ(timesRun, 1u);
}

/// A node whose agents are asked before its own server needs the values, and one that has the version only for others.
TEST_F(Once, AgentsGetTheValuesOfTheServersSideWhoeverAsksFirst)
{
    const Owned<IQueryFactory> first(loadAgent(1)), second(loadAgent(2));
    EXPECT_EQ(read(*first), "42");
    EXPECT_EQ(read(), "42");
    EXPECT_EQ(timesRun, 1u);
    // From here on only the agent of channel 1 is left from before, yet the second agent gets 42
    // without another run.
    query.clear();
    EXPECT_EQ(read(*second), "42");
    EXPECT_EQ(timesRun, 1u);
}

TEST_F(Once, AgentsHaveTheServersSideLoadedAgainIfItIsGone)
{
    const Owned<IQueryFactory> agent(loadAgent(1));
    query.clear();
    failure = 99;
    EXPECT_THAT(read(*agent), testing::HasSubstr("no value today"));
    awaitOnceRuns(); // nobody keeps the failure
    failure = 0;
    EXPECT_EQ(read(*agent), "42");
    EXPECT_EQ(timesRun, 2u);
    awaitOnceRuns();
    // This agent is loaded while towns still has version 1 but first asks after the change, so it
    // must not get values of version 2. The agent that already has its values keeps them.
    const Owned<IQueryFactory> late(loadAgent(2));
    package.files["towns"] = 2; // what would be loaded now is another version
    EXPECT_THAT(read(*late), testing::HasSubstr("have been replaced"));
    EXPECT_EQ(read(*agent), "42");
}

/// Its client has no more time, for example.
TEST_F(Once, AReaderThatGivesUpDoesNotEndTheComputation)
{
    struct Impatient : IRunCheck
    {
        void checkAbort() override { throwError(errorTimeLimit, "too late"); }
    } check;
    isSlow = true;
    {
        // The check applies inside this block, so the thread below can wait for the same run
        // without being cut short.
        const RunScope scope(&check);
        EXPECT_EQ(read(), "1407: too late");
    }
    std::thread other([this] { EXPECT_EQ(read(), "42"); });
    sleepMs(1);
    isSlow = false;
    other.join();
    EXPECT_EQ(timesRun, 1u);
}

TEST_F(Once, ValuesAreComputedAgainIfTheStepReadsOtherFiles)
{
    EXPECT_EQ(read(), "42");
    load();
    EXPECT_EQ(read(), "42");
    // Keeps the earlier version, and with it its values, while the next one is loaded.
    const Owned<IQueryFactory> inUse = std::move(query);
    package.files["people"] = 2; // another graph reads it
    load();
    EXPECT_EQ(read(), "42");
    EXPECT_EQ(timesRun, 1u);

    package.files["towns"] = 2;
    isSlow = true;
    load();
    const Owned<IQueryFactory> before = std::move(query);
    std::thread first([&] { EXPECT_EQ(read(*before), "42"); });
    // Makes sure that the run for version 2 of towns has begun before people changes and the query
    // is loaded once more.
    while (timesRun < 2)
        sleepMs(1);
    package.files["people"] = 3;
    load();
    std::thread second([this] { EXPECT_EQ(read(), "42"); }); // waits for the first one
    // Gives the second reader time to start waiting while the run is still open.
    sleepMs(20);
    isSlow = false;
    first.join();
    second.join();
    EXPECT_EQ(timesRun, 2u);
}

TEST_F(Once, ValuesFollowTheirFilesWhereAllOthersAreFoundByEachRun)
{
    allFilesDynamic = true;
    load();
    EXPECT_EQ(read(), "42");
    package.files["towns"] = 2;
    load();
    EXPECT_EQ(read(), "42");
    EXPECT_EQ(timesRun, 2u);
    // Even with allFilesDynamic set, a query with such a step stays bound to the files it was
    // loaded with.
    EXPECT_FALSE(query->areFilesDynamic()) << "the rows have to match the values";
    allFilesDynamic = false;
}

TEST_F(Once, AFailureIsKeptAndSuspendsAPreloadedQuery)
{
    failure = 99;
    std::string error = read();
    EXPECT_THAT(error, testing::HasSubstr("no value today"));
    EXPECT_EQ(read(), error);
    EXPECT_EQ(timesRun, 1u);
    EXPECT_THAT(errorOf([&] { query->checkSuspended(); }),
                testing::StartsWith("1402: Query sales is suspended because no value today"));
}

// Unlike the failure 99 above, a time limit says nothing about the query, so the next read
// computes again.
TEST_F(Once, AFailureOfABusyMachineIsNotKept)
{
    failure = errorTimeLimit;
    EXPECT_THAT(read(), testing::StartsWith("1407: "));
    failure = 0;
    EXPECT_EQ(read(), "42");
}
