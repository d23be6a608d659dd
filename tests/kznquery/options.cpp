#include "kzn/kzn/settings.h"
#include "kzn/kznplan/queryoptions.h"
#include "platform/threads/cpu.h"
#include "platform/workunit/workunit.h"
#include "tests/kit/library.h"

namespace {

class Options : public testing::Test
{
protected:
    void SetUp() override
    {
        for (unsigned priority = LowPriority; priority < NumPriorities; ++priority) {
            limits[priority] = defaultTimeLimit[priority];
            defaultTimeLimit[priority] = 1000 + priority;
        }
    }
    void TearDown() override
    {
        for (unsigned priority = LowPriority; priority < NumPriorities; ++priority)
            defaultTimeLimit[priority] = limits[priority];
    }
    static QueryOptions ofQuery(const std::string &workunitOptions, const char *entry = nullptr)
    {
        std::string xml = "<WorkUnit id='test'><Options>" + workunitOptions + "</Options></WorkUnit>";
        Owned<IWorkUnit> workunit(createLocalWorkUnit(xml.c_str()));
        Owned<IPropertyTree> stateInfo;
        if (entry)
            stateInfo = parseTree(entry);
        QueryOptions options;
        options.setFromWorkUnit(*workunit, stateInfo.get());
        return options;
    }
    static QueryOptions ofRun(const QueryOptions &query, const char *request)
    {
        QueryOptions options(query);
        AskedThreads askedThreads;
        options.setFromContext(parseTree(request).get(), askedThreads);
        return options;
    }

    uint64_t limits[NumPriorities];
};

} // namespace

TEST_F(Options, PriorityChoosesTheLimitsOfTheQuery)
{
    struct
    {
        int workunit;
        const char *entry;
        int priority;
        unsigned timeLimit;
    } cases[] = {
        {1, nullptr, 1, 1001},   {1, "<Query priority='2'/>", 2, 1002},   {9, nullptr, 2, 1002},
        {-7, nullptr, -1, 1000}, {0, "<Query priority='-2'/>", -1, 1000}, {2, "<Query timeLimit='7'/>", 2, 7},
    };
    for (auto &test : cases) {
        QueryOptions options =
            ofQuery("<Option name='priority' value='" + std::to_string(test.workunit) + "'/>", test.entry);
        EXPECT_EQ(options.priority, test.priority);
        EXPECT_EQ(options.dynPriority, test.priority);
        EXPECT_EQ(options.timeLimit, test.timeLimit);
    }
}

TEST_F(Options, ClientsHoldNoWorkerForLong)
{
    const char *const request = "<q><_MinTimeLimit>4000000000</_MinTimeLimit></q>";
    EXPECT_EQ(ofRun(ofQuery(""), request).minTimeLimit, 10000u);
    EXPECT_EQ(ofRun(ofQuery("<Option name='minTimeLimit' value='15000'/>"), request).minTimeLimit, 15000u);
    EXPECT_EQ(ofRun(ofQuery(""), "<q minTimeLimit='70'/>").minTimeLimit, 70u);
}

TEST_F(Options, RequestsOnlyLowerThePriority)
{
    struct
    {
        int query;
        const char *request;
        int dynPriority;
        unsigned timeLimit = 77; // of the query, which stays unless the request sets it
    } cases[] = {
        {0, "<q priority='5'/>", 0},
        {1, "<q priority='0'/>", 0},
        {1, "<q priority='0' timeLimit='5'/>", 0, 5},
        {0, "<q><_Priority>-7</_Priority></q>", -1},
        {2, "<q priority='2'/>", 2},
    };
    for (auto &test : cases) {
        QueryOptions query = ofQuery("<Option name='priority' value='" + std::to_string(test.query) +
                                     "'/><Option name='timeLimit' value='77'/>");
        QueryOptions run = ofRun(query, test.request);
        EXPECT_EQ(run.dynPriority, test.dynPriority) << test.request;
        EXPECT_EQ(run.timeLimit, test.timeLimit) << test.request;
        EXPECT_EQ(run.priority, test.query);
    }
}

TEST_F(Options, RequestsShareTheThreadsThatTheyAskFor)
{
    const unsigned cores = getAffinityCpus();
    if (cores < 2)
        GTEST_SKIP() << "needs two cores";
    const Owned<IPropertyTree> request = parseTree("<q forceNumStrands='256'/>");
    AskedThreads first, third;
    auto getStrands = [&](AskedThreads &askedThreads) {
        QueryOptions options;
        options.setFromContext(request.get(), askedThreads);
        return options.forceNumStrands;
    };
    {
        AskedThreads second;
        EXPECT_EQ(getStrands(first), cores);
        EXPECT_EQ(getStrands(second), cores);
        EXPECT_EQ(getStrands(third), defaultForceNumStrands);
    }
    EXPECT_EQ(getStrands(third), cores);
}

TEST_F(Options, EachPlaceSetsWhatItMay)
{
    QueryOptions query =
        ofQuery("<Option name='sinkMode' value=''/><Option name='allSortsMaySpill' value='1'/>"
                "<Option name='statsToWorkunit' value='1'/><Option name='NUMWORKFLOWTHREADS' value='3'/>"
                "<Option name='heapFlags' value='4294967295'/><Option name='keyedJoinPreload' value='-1'/>"
                "<Option name='memoryLimit' value='5000000000'/>");
    EXPECT_EQ(query.sinkMode, defaultSinkMode.get());
    EXPECT_TRUE(query.allSortsMaySpill);
    EXPECT_FALSE(query.statsToWorkunit);
    EXPECT_EQ(query.numWorkflowThreads, 3u);
    EXPECT_EQ(query.heapFlags, 0xFFFFFFFF);
    EXPECT_EQ(query.keyedJoinPreload, -1);
    EXPECT_EQ(query.memoryLimit, 5000000000u);

    QueryOptions run = ofRun(query, "<q allSortsMaySpill='0' disableLocalOptimizations='1' sinkMode='sequential' "
                                    "statsToWorkunit='1' traceLimit='4' numWorkflowThreads='4000000000' "
                                    "stripWhitespaceFromStoredDataset='1'><_TraceLimit>5</_TraceLimit>"
                                    "<_StripWhitespaceFromStoredDataset>0</_StripWhitespaceFromStoredDataset></q>");
    EXPECT_TRUE(run.allSortsMaySpill);
    EXPECT_FALSE(run.disableLocalOptimizations);
    EXPECT_EQ(run.sinkMode, query.sinkMode);
    EXPECT_TRUE(run.statsToWorkunit);
    EXPECT_EQ(run.traceLimit, 4u);
    EXPECT_EQ(run.numWorkflowThreads, std::max(getAffinityCpus(), 3u));
    EXPECT_FALSE(run.stripWhitespaceFromStoredDataset);

    unsigned usualBlock = defaultStrandBlockSize;
    defaultStrandBlockSize = 512;
    EXPECT_EQ(ofRun(ofQuery("<Option name='strandBlockSize' value='64'/>"), "<q traceLimit='1'/>").strandBlockSize,
              64u);
    EXPECT_EQ(ofRun(query, "<q strandBlockSize='1'/>").strandBlockSize, 512u); // short blocks take too much time
    EXPECT_EQ(ofRun(query, "<q strandBlockSize='4000'/>").strandBlockSize, 4000u);
    EXPECT_EQ(ofQuery("<Option name='strandBlockSize' value='0'/>").strandBlockSize, 512u); // nothing has 0 rows
    defaultStrandBlockSize = usualBlock;

    run.setFromAgentLoggingFlags(0x22);
    EXPECT_TRUE(run.timeActivities && run.checkingHeap);
    run.setFromAgentLoggingFlags(0);
    EXPECT_FALSE(run.timeActivities || run.checkingHeap);
}

TEST_F(Options, MisspeltOptionsAreFound)
{
    struct
    {
        const char *written, *unknown;
    } cases[] = {
        {"timelimit", ""}, // letter case does not matter
        {"traceHttp", ""}, // a trace flag
        {"sinkMode", ""},
        {"timeLimt", "timeLimt; did you mean timeLimit?"},
        {"defaultMemoryLimit", "defaultMemoryLimit"}, // an option of the node
        {"statsToWorkunit", "statsToWorkunit"},       // only requests can set it
    };
    for (auto &[written, unknown] : cases) {
        const std::string xml =
            std::string("<WorkUnit id='test'><Options><Option name='") + written + "' value='1'/></Options></WorkUnit>";
        Owned<IWorkUnit> workunit(createLocalWorkUnit(xml.c_str()));
        EXPECT_EQ(findUnknownOption(*workunit), unknown);
    }
}
