/*
 * Checks which of the places that set options wins: the node's defaults, the workunit, the query's
 * entry or a single request. ofQuery() builds the options of a published query from the first
 * three, and ofRun() applies a request to a copy of them, so one query can serve several requests.
 * The later tests cover mistakes: findWrongOption() names one in a workunit, while a request that
 * has one is refused with an error. The fixture changes the node's time limits for the length of
 * each test.
 */
#include "kzn/kzn/settings.h"
#include "kzn/kznplan/queryoptions.h"
#include "platform/workunit/workunit.h"
#include "tests/kit/errors.h"
#include "tests/kit/library.h"

#include <tuple>

namespace {

class Options : public testing::Test
{
protected:
    void SetUp() override
    {
        // Gives each priority a limit of its own, 1000 plus its index, so that a test can tell
        // from the time limit which entry was used.
        for (unsigned priority = LowPriority; priority < NumPriorities; ++priority) {
            limits[priority] = defaultTimeLimit[priority];
            defaultTimeLimit[priority] = 1000 + priority;
        }
    }
    // The limits are global, so without this the tests that follow would run with the made-up
    // ones.
    void TearDown() override
    {
        for (unsigned priority = LowPriority; priority < NumPriorities; ++priority)
            defaultTimeLimit[priority] = limits[priority];
    }
    // Without an entry the state is passed as null, as for a query that has nothing but its
    // workunit.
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
    // Works on a copy, because the options of the query must stay as they are for the next
    // request.
    static QueryOptions ofRun(const QueryOptions &query, const char *request)
    {
        QueryOptions options(query);
        options.setFromContext(*parseTree(request));
        return options;
    }

    uint64_t limits[NumPriorities];
};

} // namespace

// The entry goes before the workunit, and values out of range are moved to the nearest end: 9
// becomes 2 and -7 becomes -1. The time limit follows the priority that results, with 1000 for -1,
// unless the entry sets one itself, like the 7 in the last case.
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

// A request for 4000000000 is cut to 10000, or to the query's own value if that is higher, here
// 15000. A small value such as 70 is taken as it is.
TEST_F(Options, ClientsHoldNoWorkerForLong)
{
    const char *const request = "<q><_MinTimeLimit>4000000000</_MinTimeLimit></q>";
    EXPECT_EQ(ofRun(ofQuery(""), request).minTimeLimit, 10000u);
    EXPECT_EQ(ofRun(ofQuery("<Option name='minTimeLimit' value='15000'/>"), request).minTimeLimit, 15000u);
    EXPECT_EQ(ofRun(ofQuery(""), "<q minTimeLimit='70'/>").minTimeLimit, 70u);
}

// The lower of the two priorities counts: 5 on a query with 0 stays 0, and 0 on a query with 1
// gives 0. A request for -7 ends at -1.
TEST_F(Options, RequestsOnlyLowerThePriority)
{
    struct
    {
        int query;
        const char *request;
        int dynPriority;
        // The limit does not change with the lowered priority: 77 stays 77, and only a timeLimit
        // in the request replaces it.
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
        // Only dynPriority moves; priority still tells what the query was published with.
        EXPECT_EQ(run.priority, test.query);
    }
}

TEST_F(Options, RequestsGetNoMoreThreadsThanTheAuthorAllows)
{
    // The two options that ask for sequential work are negated, so in every place of the tuple a
    // higher value means more threads.
    auto threadsOf = [](const QueryOptions &options) {
        return std::tuple(options.forceNumStrands, options.parallelWorkflow, options.numWorkflowThreads,
                          !options.executeDependenciesSequentially, !options.startInputsSequentially);
    };
    // The first request asks for more than either query allows, the second for the least possible.
    const char *const most = "<q forceNumStrands='9' parallelWorkflow='1' numWorkflowThreads='9' "
                             "executeDependenciesSequentially='0' startInputsSequentially='0'/>",
                      *const least = "<q forceNumStrands='1' parallelWorkflow='0' numWorkflowThreads='1' "
                                     "executeDependenciesSequentially='1' startInputsSequentially='1'/>";
    const QueryOptions few = ofQuery("<Option name='executeDependenciesSequentially' value='1'/>"
                                     "<Option name='startInputsSequentially' value='1'/>"),
                       many = ofQuery("<Option name='forceNumStrands' value='4'/><Option name='parallelWorkflow' "
                                      "value='1'/><Option name='numWorkflowThreads' value='4'/>");
    // Asking for more changes nothing, whether the query allows few threads or many. Asking for
    // less is followed in all five places.
    EXPECT_EQ(threadsOf(ofRun(few, most)), threadsOf(few));
    EXPECT_EQ(threadsOf(ofRun(many, most)), threadsOf(many));
    EXPECT_EQ(threadsOf(ofRun(many, least)), std::tuple(1u, false, 1u, false, false));
}

TEST_F(Options, EachPlaceSetsWhatItMay)
{
    // NUMWORKFLOWTHREADS shows that letter case does not matter. 4294967295 fills 32 bits, and
    // 5000000000 needs more than 32, so memoryLimit must not be narrowed on the way.
    QueryOptions query =
        ofQuery("<Option name='sinkMode' value=''/><Option name='allSortsMaySpill' value='1'/>"
                "<Option name='statsToWorkunit' value='1'/><Option name='NUMWORKFLOWTHREADS' value='3'/>"
                "<Option name='heapFlags' value='4294967295'/><Option name='keyedJoinPreload' value='-1'/>"
                "<Option name='memoryLimit' value='5000000000'/>");
    // An empty value counts as not set and leaves the node's default.
    EXPECT_EQ(query.sinkMode, defaultSinkMode.get());
    EXPECT_TRUE(query.allSortsMaySpill);
    // The workunit cannot turn this on, but the request below can.
    EXPECT_FALSE(query.statsToWorkunit);
    EXPECT_EQ(query.numWorkflowThreads, 3u);
    EXPECT_EQ(query.heapFlags, 0xFFFFFFFF);
    EXPECT_EQ(query.keyedJoinPreload, -1);
    EXPECT_EQ(query.memoryLimit, 5000000000u);

    QueryOptions run = ofRun(query, "<q allSortsMaySpill='0' disableLocalOptimizations='1' sinkMode='sequential' "
                                    "statsToWorkunit='1' traceLimit='4' numWorkflowThreads='4000000000' "
                                    "stripWhitespaceFromStoredDataset='1'><_TraceLimit>5</_TraceLimit>"
                                    "<_StripWhitespaceFromStoredDataset>0</_StripWhitespaceFromStoredDataset></q>");
    // A request cannot take back what the query allows here, nor set disableLocalOptimizations or
    // sinkMode.
    EXPECT_TRUE(run.allSortsMaySpill);
    EXPECT_FALSE(run.disableLocalOptimizations);
    EXPECT_EQ(run.sinkMode, query.sinkMode);
    EXPECT_TRUE(run.statsToWorkunit);
    EXPECT_EQ(run.traceLimit, 4u);
    // 4000000000 is more than the 3 of the query, so 3 stays.
    EXPECT_EQ(run.numWorkflowThreads, 3u);
    EXPECT_FALSE(run.stripWhitespaceFromStoredDataset);

    // The default is global, so it is put back at the end of these checks. With 512 the expected
    // numbers do not depend on the node's settings.
    unsigned usualBlock = defaultStrandBlockSize;
    defaultStrandBlockSize = 512;
    // The query itself may go below the default, and a request that does not mention the option
    // leaves its 64 alone.
    EXPECT_EQ(ofRun(ofQuery("<Option name='strandBlockSize' value='64'/>"), "<q traceLimit='1'/>").strandBlockSize,
              64u);
    // A request for 1 is raised to 512, while 4000 is above that and is taken.
    EXPECT_EQ(ofRun(query, "<q strandBlockSize='1'/>").strandBlockSize, 512u); // short blocks take too much time
    EXPECT_EQ(ofRun(query, "<q strandBlockSize='4000'/>").strandBlockSize, 4000u);
    EXPECT_EQ(ofQuery("<Option name='strandBlockSize' value='0'/>").strandBlockSize, 512u); // nothing has 0 rows
    defaultStrandBlockSize = usualBlock;

    run.setFromAgentLoggingFlags(0x22);
    EXPECT_TRUE(run.timeActivities && run.checkingHeap);
    // Flags that are absent switch the options off again, so the call sets both states and does
    // not merely add to what was on.
    run.setFromAgentLoggingFlags(0);
    EXPECT_FALSE(run.timeActivities || run.checkingHeap);
}

// An empty mistake means that the option is accepted. A hint is expected for timeLimt, which is
// one letter away from a real name, but not for names that are known elsewhere and have no place
// in a workunit.
TEST_F(Options, SlipsOfQueriesAreFound)
{
    struct
    {
        const char *option, *mistake;
    } cases[] = {
        {"name='timelimit' value='1'", ""}, // letter case does not matter
        {"name='traceHttp' value='1'", ""}, // a trace flag
        {"name='sinkMode' value=''", ""},
        {"name='timeLimt' value='1'", "There is no option timeLimt; did you mean timeLimit?"},
        {"name='defaultMemoryLimit' value='1'", "There is no option defaultMemoryLimit"}, // an option of the node
        {"name='statsToWorkunit' value='1'", "There is no option statsToWorkunit"},       // only requests can set it
        {"name='timeLimit' value='hundred'", "The option timeLimit should be a whole number, not 'hundred'"},
        {"name='timeLimit' value='0.1 s'", "The option timeLimit should be a whole number, not '0.1 s'"},
        {"name='timeLimit' value='1,00'", "The option timeLimit should be a whole number, not '1,00'"},
        {"name='timeLimit' value='-5'", "The option timeLimit should be 0 or more, not '-5'"},
        {"name='allSortsMaySpill' value='ture'", "The option allSortsMaySpill should be true or false, not 'ture'"},
        {"name='maxCsvRowSizeMb' value='a'", "The option maxCsvRowSizeMb should be a whole number, not 'a'"},
    };
    for (auto &[option, mistake] : cases) {
        const std::string options = std::string("<Option ") + option + "/>",
                          xml = "<WorkUnit id='test'><Options>" + options + "</Options></WorkUnit>";
        Owned<IWorkUnit> workunit(createLocalWorkUnit(xml.c_str()));
        std::string name;
        EXPECT_EQ(findWrongOption(*workunit, name), mistake);
        // strstr() respects letter case, so this picks the rows with a wrong value for timeLimit
        // and passes over timelimit, whose value 1 is valid. For the picked rows the limit has to
        // be 1000, the fixture's value for priority 0, and not a number read from part of the
        // text, such as the 1 of 1,00.
        if (strstr(option, "timeLimit")) {
            EXPECT_EQ(ofQuery(options).timeLimit, 1000u) << "a query that was published earlier keeps the node's limit";
        }
    }
}

// In a request the same slips throw instead of falling back to a default. The message names the
// option as the client wrote it, with @ for an attribute and with the leading underscore for an
// element.
TEST_F(Options, SlipsOfRequestsAreRefused)
{
    const std::pair<const char *, const char *> cases[] = {
        {"<q timeLimt='5'/>", "There is no option timeLimt; did you mean timeLimit?"},
        {"<q name='Ada'/>", "There is no option name. A parameter of the query has no @, and is an element in XML"},
        {"<q timeLimit='abc'/>", "The option @timeLimit should be a whole number, not 'abc'"},
        {"<q timeLimit='0.1'/>", "The option @timeLimit should be a whole number, not '0.1'"},
        {"<q timeLimit='5s'/>", "The option @timeLimit should be a whole number, not '5s'"},
        {"<q timeLimit='-5'/>", "The option @timeLimit should be 0 or more, not '-5'"},
        {"<q priority='high'/>", "The option @priority should be a whole number, not 'high'"},
        {"<q><_TimeLimit>5s</_TimeLimit></q>", "The option _TimeLimit should be a whole number, not '5s'"},
    };
    // The messages are compared as parts of the error, because the text around them is not of
    // interest here.
    for (const auto &[request, message] : cases)
        EXPECT_NE(errorOf([&] { ofRun({}, request); }).find(message), std::string::npos) << request;
    // What must not be taken for a slip: namespace declarations and prefixed attributes, uid,
    // blanks around a number, an empty value and a trace flag. Unknown elements pass too, even
    // timeLimt, because an element can be a parameter of the query.
    const char *const sound = "<q xmlns='urn:a' xmlns:b='urn:b' b:type='c' uid='7' timeLimit=' 50 ' memoryLimit='' "
                              "traceHttp='1'><_other>d</_other><timeLimt>e</timeLimt></q>";
    EXPECT_EQ(ofRun({}, sound).timeLimit, 50u);
}
