#include "platform/core/buffer.h"
#include "platform/core/containers.h"
#include "platform/formats/rawtransform.h"
#include "platform/observe/timing.h"
#include "platform/runtime/codecontext.h"
#include "platform/runtime/meta.h"
#include "platform/runtime/transform.h"
#include "platform/tree/xml.h"
#include "platform/workunit/workunit.h"
#include "tests/kit/errors.h"

#include <functional>
#include <gtest/gtest.h>
#include <thread>

namespace {
std::string contentOf(const IWorkUnitResult &result, CXmlToRawTransformer *ifXml = nullptr)
{
    unsigned length;
    void *data;
    Variable2IDataVal out(&length, &data);
    result.getRaw(out, ifXml);
    std::string content(static_cast<char *>(data), length);
    free(data);
    return content;
}
std::string contentOf(const IWorkUnit &wu, int seq)
{
    Owned<IWorkUnitResult> result(wu.getResult("r", seq));
    return result ? contentOf(*result) : "none";
}
} // namespace

TEST(WorkUnit, DescribesAQuery)
{
    Owned<IWorkUnit> wu(createLocalWorkUnit(R"(
        <WorkUnit id="sales" codeVersion="655" buildVersion="1.0" library="libsales.so" state="2" cluster="c1">
         <Options><Option name="timeLimit" value="5000"/><Option name="Debug" value="yes"/><Option name="empty" value=""/></Options>
         <Application name="LibraryModule" interfaceHash="77"/>
         <Graphs><Graph name="g1" type="activities"><graph wfid="3"><node id="1"/></graph></Graph>
                 <Graph name="g2" type="activities"><graph/></Graph></Graphs>
         <Results><Result seq="0" name="People" type="{string name}" xmlns="urn:p"/></Results>
         <Libraries><Library name="a"/><Library name="b"/><Library name="a"/></Libraries>
         <Severities><Severity code="12" severity="3"/></Severities>
        </WorkUnit>)"));
    EXPECT_STREQ(wu->queryId(), "sales");
    EXPECT_STREQ(wu->queryUser(), "");
    EXPECT_STREQ(wu->queryLibraryName(), "libsales.so");
    EXPECT_EQ(wu->getCodeVersion(), 655u);
    EXPECT_EQ(wu->getState(), WUStateRunning);
    EXPECT_EQ(wu->queryWorkflowTree(), nullptr);

    EXPECT_EQ(wu->getOptionInt("TIMELIMIT", 1), 5000);
    EXPECT_EQ(wu->getOptionInt("empty", 7), 7);
    EXPECT_EQ(wu->getOptionInt64("missing", 9), 9);
    EXPECT_TRUE(wu->getOptionBool("debug", false));
    EXPECT_TRUE(wu->hasOption("Empty"));
    EXPECT_FALSE(wu->hasOption("missing"));
    EXPECT_EQ(wu->getApplicationInt("LibraryModule", "interfaceHash", 0), 77);
    EXPECT_EQ(wu->getApplicationInt("LibraryModule", "other", 5), 5);

    ASSERT_EQ(wu->numGraphs(GraphTypeActivities), 2u);
    Owned<IWorkUnitGraph> graph(wu->getGraph(0, GraphTypeActivities));
    EXPECT_STREQ(graph->queryName(), "g1");
    EXPECT_EQ(graph->getWfid(), 3u);
    Owned<IPropertyTree> tree(graph->getTree(false));
    EXPECT_TRUE(tree->exists("node[@id='1']"));

    Owned<IWorkUnitResult> result(wu->getResult("another name", 0)); // the number decides
    ASSERT_TRUE(result);
    EXPECT_STREQ(result->queryName(), "People");
    EXPECT_STREQ(result->queryXmlns(), "urn:p");
    EXPECT_EQ(result->getStatus(), ResultStatusUndefined);
    StringArray libraries;
    wu->getLibraryNames(libraries);
    EXPECT_EQ(libraries.length(), 2u);
    EXPECT_EQ(wu->getExceptionSeverity(12, 1), 3u);
    EXPECT_EQ(wu->getExceptionSeverity(13, 1), 1u);
}

TEST(WorkUnit, KeepsResultsOfEachType)
{
    Owned<IWorkUnit> wu(createLocalWorkUnit("<WorkUnit/>"));
    const unsigned char decimal[] = {0x12, 0x34, 0x5C}; // packed, the sign last
    wu->setResultBool("r", 0, true);
    wu->setResultInt("r", 1, -5);
    wu->setResultUInt("r", 2, 18446744073709551615ULL);
    wu->setResultReal("r", 3, 0.1);
    wu->setResultString("r", 4, 5, "a<b\xE9z");
    wu->setResultUnicode("r", 5, 2, u"\u00e9x");
    wu->setResultData("r", 6, 3, "a\0b");
    wu->setResultSet("r", 7, false, 2, "\1\2", nullptr);
    wu->setResultDecimal("r", 8, 3, 2, true, decimal);
    const std::string expected[] = {"true",         "-5",        "18446744073709551615", "0.1",
                                    "a<b\xC3\xA9z", "\xC3\xA9x", std::string("a\0b", 3), "\1\2"};
    for (int seq = 0; seq < int(std::size(expected)); seq++)
        EXPECT_EQ(contentOf(*wu, seq), expected[seq]) << seq;
    EXPECT_NE(contentOf(*wu, 8).find("."), std::string::npos);

    // Below 0 the name counts, too.
    wu->setResultInt("a", ResultSequenceStored, 1);
    wu->setResultInt("b", ResultSequenceStored, 2);
    Owned<IWorkUnitResult> b(getWorkUnitResult(wu.get(), "b", ResultSequenceStored));
    EXPECT_EQ(b->getInt(), 2);
    EXPECT_EQ(b->getStatus(), ResultStatusCalculated);
    EXPECT_EQ(wu->getResult("c", ResultSequenceStored), nullptr);

    for (int seq : {-5, 100000, 999999999})
        EXPECT_EQ(codeOf([&] { wu->setResultInt("r", seq, 1); }), 4145) << seq;
    wu->setResultInt("r", 1000000000, 1);

    // What is written survives the way through XML.
    Owned<IPropertyTree> tree(wu->getTree());
    StringBuffer xml;
    Owned<IWorkUnit> copy(createLocalWorkUnit(toXML(tree.get(), xml).text()));
    for (int seq = 0; seq < int(std::size(expected)); seq++)
        EXPECT_EQ(contentOf(*copy, seq), expected[seq]) << seq;
}

TEST(WorkUnit, DatasetsGrowAndAreReplaced)
{
    Owned<IWorkUnit> wu(createLocalWorkUnit("<WorkUnit/>"));
    wu->setResultInt("r", 0, 12345);
    wu->setResultDataset("r", 0, 2, "ab", 1, true); // nothing of the scalar stays
    wu->setResultDataset("r", 0, 3, "c\0d", 2, true);
    Owned<IWorkUnitResult> result(wu->getResult("r", 0));
    EXPECT_EQ(contentOf(*result), std::string("abc\0d", 5));
    EXPECT_EQ(result->getTotalRows(), 3u);
    unsigned hash = result->getHash();
    wu->setResultDataset("r", 0, 1, "x", 1, false);
    EXPECT_EQ(contentOf(*result), "x");
    EXPECT_EQ(result->getTotalRows(), 1u);
    EXPECT_NE(result->getHash(), hash);

    wu->setResultFile(0, 9, "a::b", true);
    EXPECT_EQ(result->getTotalRows(), 9u);
    EXPECT_EQ(contentOf(*result), "");
}

TEST(WorkUnit, ResultsGivenAsMarkupBecomeRows)
{
    Owned<IWorkUnit> wu(createLocalWorkUnit(
        "<WorkUnit><Results><Result seq='-1' name='in' status='1' format='xml' type='{unsigned2 id}'>"
        "<Row><id>258</id></Row><Row><id>3</id></Row></Result></Results></WorkUnit>"));
    Owned<IOutputMetaData> format(createRecordMeta("unsigned2 id"));
    Owned<CXmlToRawTransformer> transformer(
        new CXmlToRawTransformer(*queryXmlTransformer(format.get()), ptr_ignoreWhiteSpace));
    Owned<IWorkUnitResult> result(wu->getResult("in", -1));
    EXPECT_EQ(contentOf(*result, transformer.get()), std::string("\2\1\3\0", 4));
    EXPECT_NE(codeOf([&] { contentOf(*result); }), 0);
}

TEST(WorkUnit, SuppliedValuesBecomeParameters)
{
    Owned<IWorkUnit> wu(createLocalWorkUnit("<WorkUnit><Parameters><x>old</x></Parameters></WorkUnit>"));
    wu->setResultInt("x", ResultSequenceStored, 1);
    wu->setResultString("y", ResultSequenceStored, 3, "<&>");
    wu->setResultInt("not a name", ResultSequenceStored, 1);
    wu->setResultInt("z", 0, 1);
    wu->updateSuppliedXmlParams();
    StringBuffer xml;
    Owned<IPropertyTree> parameters(createPTreeFromXMLString(wu->getParameters(xml).text()));
    EXPECT_EQ(parameters->countMatches("*"), 2u);
    EXPECT_STREQ(parameters->queryText("x"), "old");
    EXPECT_STREQ(parameters->queryText("y"), "<&>");
    Owned<IWorkUnit> none(createLocalWorkUnit("<WorkUnit/>"));
    StringBuffer empty;
    EXPECT_TRUE(none->getParameters(empty).isEmpty());
}

TEST(WorkUnit, LockKeepsOthersOutAndComesBackToItsThread)
{
    Owned<IWorkUnit> wu(createLocalWorkUnit("<WorkUnit/>"));
    constexpr int rounds = 500;
    auto count = [&] {
        for (int i = 0; i < rounds; i++) {
            Owned<IWorkUnit> locked(wu->lock());
            Owned<IWorkUnit> inner(wu->lock());
            EXPECT_EQ(locked.get(), inner.get());
            int old = locked->getOptionInt("n", 0);
            StringBuffer next;
            inner->setOption("n", next.append(old + 1).text());
        }
    };
    std::thread other(count), third(count);
    count();
    other.join();
    third.join();
    EXPECT_EQ(wu->getOptionInt("n", 0), 3 * rounds);
}

TEST(WorkUnit, TextsLiveAsLongAsTheWorkunit)
{
    Owned<IWorkUnit> wu(createLocalWorkUnit("<WorkUnit job='first'/>"));
    const char *job = wu->queryJobName();
    wu->setJobName("second");
    EXPECT_STREQ(job, "first");
    EXPECT_STREQ(wu->queryJobName(), "second");
}

TEST(WorkUnit, StatisticsAndExceptions)
{
    Owned<IWorkUnit> wu(createLocalWorkUnit("<WorkUnit/>"));
    for (bool merge : {false, false, true}) {
        Owned<IWUGraphStats> stats(wu->createGraphStats("graph1", SCTquirn, "q", 1, 0, merge));
        stats->queryGatherer()->beginSubGraphScope(1);
        stats->queryGatherer()->beginActivityScope(2);
        stats->queryGatherer()->addStatistic(StNumRowsProcessed, 5);
        stats->queryGatherer()->endScope();
        stats->queryGatherer()->endScope();
    }
    addTimeStamp(wu.get(), ScopeGraph, "graph1", StWhenFinished, 1);
    Owned<ITimeReporter> timer(createTimeReporter());
    timer->addSection("compile", 30);
    timer->addSection("compile", 70);
    updateWorkunitTimings(wu.get(), timer.get());
    updateWorkunitTimings(wu.get(), timer.get()); // replaces
    Owned<IStatisticGatherer> global(createGlobalStatisticGatherer(wu.get()));
    global->updateStatistic(StTimeElapsed, 5, StatsMergeSum);
    global->updateStatistic(StTimeElapsed, 6, StatsMergeSum);
    addExceptionToWorkunit(wu.get(), 2, "user", 12, "a <b> & c", "f.cpp", 3, 4, 5);

    Owned<IPropertyTree> tree(wu->getTree());
    EXPECT_EQ(tree->readInt("Statistics/Graph[@name='graph1']/Scope[@name='w1:graph1:sg1:a2']/@NumRowsProcessed"), 10);
    EXPECT_TRUE(tree->exists("Statistics/Stat[@scope='w1:graph1'][@kind='WhenFinished']"));
    const IPropertyTree *section = tree->queryChild("Statistics/Stat[@scope='compile']");
    ASSERT_TRUE(section);
    EXPECT_EQ(section->readInt("@value"), 100);
    EXPECT_EQ(section->readInt("@count"), 2);
    EXPECT_EQ(section->readInt("@max"), 70);
    EXPECT_EQ(tree->readInt("Statistics/Stat[@scope=''][@kind='TimeElapsed']/@value"), 11);
    const IPropertyTree *exception = tree->queryChild("Exceptions/Exception[@code='12']");
    ASSERT_TRUE(exception);
    EXPECT_STREQ(exception->queryText(nullptr), "a <b> & c");
}

TEST(WorkUnit, ExpandsLogicalNames)
{
    Owned<IWorkUnit> wu(
        createLocalWorkUnit("<WorkUnit><Options><Option name='scope' value='Team'/></Options></WorkUnit>"));
    struct
    {
        const char *name;
        bool hasWorkunit, isLocal, dropsForeign;
        const char *expected;
    } cases[] = {
        {"Sales::X", true, false, false, "team::sales::x"},
        {"~Sales::X", true, false, false, "sales::x"},
        {"Sales", false, false, false, "sales"},
        {"/data/X.d", true, true, false, "/data/X.d"},
        {"/data/X.d", true, false, false, ""},
        {"~foreign::other::x", true, false, true, "x"},
        {"~foreign::other::x", true, false, false, "foreign::other::x"},
        {"~a::..::b", true, false, false, ""},
        {"~a::", true, false, false, ""},
        {"~", false, false, false, ""},
        {"", true, false, false, ""},
        {nullptr, true, false, false, ""},
    };
    for (const auto &c : cases) {
        StringBuffer out;
        expandLogicalFilename(out, c.name, c.hasWorkunit ? wu.get() : nullptr, c.isLocal, c.dropsForeign);
        EXPECT_STREQ(out.text(), c.expected) << (c.name ? c.name : "null");
    }
}

TEST(WorkUnit, IdsAndTraceOptions)
{
    for (const char *good : {"wu-20261225T101500-k3f9", "a"})
        EXPECT_TRUE(isWorkUnitId(good)) << good;
    for (const char *bad : {"", "-x", "a/b", "a@b", "a:b", "a']", "a b"})
        EXPECT_FALSE(isWorkUnitId(bad)) << bad;
    EXPECT_EQ(codeOf([] { checkWorkUnitId("a/../b"); }), 4141);

    Owned<IWorkUnit> wu(createLocalWorkUnit("<WorkUnit><Options><Option name='traceHttp' value='1'/>"
                                            "<Option name='tracefilters' value='no'/></Options></WorkUnit>"));
    TraceOptions options{{"traceHttp", traceHttp}, {"traceFilters", traceFilters}, {"traceAborts", traceAborts}};
    EXPECT_EQ(loadTraceFlags(wu.get(), options, traceFilters | traceAborts), traceHttp | traceAborts);
    EXPECT_EQ(codeOf([&] { executeVundGraph("g", *wu, nullptr); }), 4143);
}
