#include "platform/core/clock.h"
#include "platform/debugger/debuggerbases.h"
#include "platform/runtime/textwriters.h"
#include "platform/tree/tree.h"
#include "platform/tree/xml.h"
#include "tests/streams/support.h"

#include <thread>

using quirnmem::OwnedRow;

namespace {

// Activity 2 is the sink that writes the result; any other id is a sort.
struct Activity : CInterfaceOf<IActivityBase>
{
    explicit Activity(unsigned id) : id(id) {}
    unsigned queryId() const override { return id; }
    bool isSink() const override { return id == 2; }
    VundActivityKind getKind() const override { return id == 2 ? VAKworkunitwrite : VAKsort; }
    unsigned id;
};

/// An edge without a history.
struct Edge : CInterfaceOf<IActivityDebugContext>
{
    explicit Edge(IOutputMetaData *meta) : meta(meta) {}
    IBreakpointInfo *debuggerCallback(unsigned, const void *row) override
    {
        // Counts the row before asking the breakpoints, so the first row is number 1. The first
        // breakpoint that matches wins and is returned with a reference for the caller.
        ++rows;
        for (IBreakpointInfo *breakpoint : breakpoints)
            if (breakpoint->matches(row, false, rows, meta))
                return linked(breakpoint);
        return nullptr;
    }
    void setBreakpoint(IBreakpointInfo &breakpoint) override
    {
        // A breakpoint whose field this row layout lacks is passed over silently.
        if (breakpoint.canApply(meta))
            breakpoints.append(&breakpoint);
    }
    void removeBreakpoint(IBreakpointInfo &breakpoint) override { breakpoints.removeItem(&breakpoint); }
    void getXGMML(IXmlWriter *out) override
    {
        out->outputBeginNested("edge", false);
        out->outputString(3, "1_0", "@id");
        out->outputEndNested("edge");
    }
    const char *queryEdgeId() const override { return "1_0"; }
    IOutputMetaData *meta;
    unsigned rows = 0;
    // Holds no references, so a breakpoint must be removed here before it dies.
    UnownedArrayOf<IBreakpointInfo> breakpoints;
};

struct Graph : CBaseDebugGraphManager
{
    Graph(IDebuggableContext *context, Edge *edge) : CBaseDebugGraphManager(context, 0, "graph1")
    {
        // The edge has to be known by its id first. Then the session hands it the breakpoints that
        // were set before there was a graph, and last the graph makes itself known to the session.
        allProbes.setValue(edge->queryEdgeId(), edge);
        context->checkDelayedBreakpoints(edge);
        context->noteManager(this);
    }
    using CBaseDebugGraphManager::noteActivity;
    IQuirnProbe *createProbe(IInputBase *, IActivityBase *, IActivityBase *, unsigned, unsigned, unsigned) override
    {
        return nullptr;
    }
    IProbeManager *startChildGraph(unsigned, IActivityBase *) override { return nullptr; }
    void deleteGraph(const UnownedArrayOf<IActivityBase> *, const IArrayOf<IQuirnProbe> *) override {}
    void deserializeProxyGraphs(DebugState, MemoryBuffer &, const IActivityBase *, const QuirnPacketHeader &) override
    {
    }
};

struct Session : CBaseServerDebugContext
{
    // The using declarations below let the tests call these members of the base directly.
    explicit Session(const IContextLogger &logger) : CBaseServerDebugContext(logger, createPTree("Graphs")) {}
    using CBaseServerDebugContext::debugInitialize;
    using CBaseServerDebugContext::deserialize;
    bool onDebuggerTimeout() override { return false; }
    void debugTerminate() override {}
    void debugPrintVariable(IXmlWriter *, const char *, const char *) override {}
    IQuirnQueryPacket *onDebugCallback(const QuirnPacketHeader &, size32_t, char *) override { return nullptr; }
    unsigned countBreakpoints() const { return breakpoints.length(); }
};

class DebuggerTest : public HelperTest
{
protected:
    // Gives either the output of the command or the text of the error it threw, so that a test can
    // compare both in the same way.
    std::string command(const char *text)
    {
        Owned<IPropertyTree> request(createPTreeFromXMLString(text));
        CommonXmlWriter out(XWFnoindent);
        std::string error = errorOf([&] { handler.doDebugCommand(request.get(), session.get(), out); });
        return error.empty() ? out.str() : error;
    }
    // Asks for the status until the run no longer counts as running. There is no limit on the
    // time, so a run that never stops hangs the test.
    void waitForStop()
    {
        while (command("<debug:status/>").find("running=\"true\"") != std::string::npos)
            sleepMs(1);
    }
    Owned<Session> session{new Session(logger)};
    CDebugCommandHandler handler;
};

TEST_F(DebuggerTest, ARunStopsWhereItIsTold)
{
    Owned<Edge> edge(new Edge(numbers.get()));
    session->debugInitialize("d1", "foo", true);
    // Has no lock of its own: the test reads it only while the run is held or after the join.
    std::string seen;
    std::thread run([&] {
        try {
            // Holds the run before there is a graph, so the first breakpoints are set without an
            // edge to apply them to.
            session->checkBreakpoint(DebugStateReady, nullptr, nullptr);
            Owned<Graph> graph(new Graph(session.get(), edge.get()));
            Owned<Activity> source(new Activity(1)), sink(new Activity(2));
            graph->noteActivity(source.get(), 0, 0, 1);
            graph->noteSink(sink.get());
            // Ends only through the exception that the quit command causes in checkBreakpoint.
            for (int i = 1;; ++i) {
                OwnedRow row(numberRow(i));
                Owned<IGlobalEdgeRecord> counts(session->getEdgeRecord("1_0"));
                // Counted before the breakpoint is checked, so a row that is held is already in
                // the count but not yet in `seen`.
                counts->incrementCount(1, session->querySequence());
                if (session->checkBreakpoint(DebugStateEdge, edge.get(), row.get()) != BreakpointActionSkip)
                    seen += std::to_string(i) + " ";
            }
        } catch (IException *e) {
            Owned<IException> caught(e);
            StringBuffer text;
            seen += describeError(e, text).text();
        }
        session->releaseManager(nullptr);
    });
    waitForStop();
    EXPECT_EQ(command("<debug:addBreakpoint edgeId='1_0' field='value' value='3' action='skip'/>"),
              "<Breakpoint idx=\"0\"/>");
    EXPECT_EQ(command("<debug:addBreakpoint value='5' condition='greater'/>"), "<Breakpoint idx=\"1\"/>");
    EXPECT_EQ(command("<debug:addBreakpoint field='other' value='1'/>"), "<Breakpoint idx=\"2\"/>"); // fits no edge
    EXPECT_EQ(command("<debug:addBreakpoint field='name'/>"),
              "1458: name needs a value; value='' stands for an empty text");
    EXPECT_EQ(command("<debug:breakpoints idx='0'/>"),
              "<Breakpoints><Breakpoint idx=\"0\" edgeId=\"1_0\" field=\"value\" condition=\"equals\" value=\"3\" "
              "action=\"skip\"/></Breakpoints>");
    // The run is still held in front of the graph.
    EXPECT_EQ(command("<debug:edge edgeId='1_0'/>"), "1458: No graph is active");
    command("<debug:run/>");
    waitForStop();
    // Row 3 was skipped by the first breakpoint, and row 6 is the first above 5. It is held inside
    // checkBreakpoint, which is why the count below is 6 while 6 is missing here.
    EXPECT_EQ(seen, "1 2 4 5 ");
    // The breakpoint on the field "other" did not reach the edge.
    EXPECT_EQ(edge->breakpoints.length(), 2u);
    EXPECT_EQ(command("<debug:counts/>"), "<Counts><edge edgeId=\"1_0\" count=\"6\"/></Counts>");
    std::string graph = command("<debug:Graph/>");
    EXPECT_NE(graph.find("<node id=\"1\" label=\"sort\"/>"), std::string::npos) << graph;
    EXPECT_NE(graph.find("<edge id=\"1_0\"/>"), std::string::npos) << graph;
    command("<debug:removeBreakpoint idx='1'/>");
    // Lets row 6 go on and stops at the next row of this edge, which adds the 6 to `seen`.
    command("<debug:run until='edge' edgeId='1_0'/>");
    waitForStop();
    EXPECT_EQ(seen, "1 2 4 5 6 ");
    EXPECT_EQ(command(("<debug:run until='edge' edgeId='" + std::string(65535, '1') + "'/>").c_str()),
              "1458: The id of the edge is too long");
    EXPECT_EQ(command("<debug:nonsense/>"), "1458: Unknown debug command nonsense");
    // With the second breakpoint gone nothing stops the run, so the next command meets it running.
    command("<debug:run/>");
    EXPECT_EQ(command("<debug:breakpoints/>"), "1458: Command not available while query is running");
    command("<debug:quit/>");
    command("<debug:pause/>"); // too late
    run.join();
    EXPECT_NE(seen.find("1458: Query was ended by its debugger"), std::string::npos);
}

TEST_F(DebuggerTest, TextIsComparedAsTextAndNumbersAsNumbers)
{
    // The value is compared with both texts in one half and with both numbers in the other, and
    // one match is enough. As numbers "0E58" and "0E51" would both be zero, but as texts they
    // differ. 2^63 and 2^63 + 1 are the same as doubles, so whole numbers must be compared
    // exactly.
    const struct
    {
        RowMatchKind kind;
        const char *value;
        bool ofText, ofNumber; // "0E51" and "", 51 and 2^63 + 1
    } cases[] = {
        {rowMatchEquals, "0E58", false, false},
        {rowMatchEquals, "0E51", true, false},
        {rowMatchEquals, "", true, false},
        {rowMatchEquals, "51.0", false, true},
        {rowMatchEquals, "nan", false, false},
        {rowMatchGreater, "1000", false, true},
        {rowMatchEquals, "9223372036854775808", false, false},
        {rowMatchEquals, "9223372036854775809", false, true},
    };
    for (const auto &one : cases) {
        Owned<IRowMatcher> matcher(createRowMatcher("f", one.kind, one.value, false));
        matcher->outputString(4, "0E51", "f");
        matcher->outputString(0, "", "f");
        EXPECT_EQ(matcher->matched(), one.ofText) << one.value;
        // A match stays until reset, so without this the texts would still count for the numbers.
        matcher->reset();
        matcher->outputInt(51, 8, "f");
        matcher->outputUInt((uint64_t(1) << 63) + 1, 8, "f");
        EXPECT_EQ(matcher->matched(), one.ofNumber) << one.value;
    }
}

TEST_F(DebuggerTest, AnEdgeStandsForItselfInLoopsAndOnAgents)
{
    // The second id may carry a suffix for a loop or an agent, begun by "." or "#". The first is
    // taken whole, so the order matters: "22_0" covers "22_0.3" but not the other way round.
    EXPECT_TRUE(isSameEdge("22_0", "22_0.3") && isSameEdge("22_0", "22_0#1") && isSameEdge("22_0", "22_0"));
    EXPECT_FALSE(isSameEdge("22_0", "22_01") || isSameEdge("22_0.3", "22_0"));
}

TEST_F(DebuggerTest, StateTravelsAndRefusesWhatItCannotRead)
{
    Owned<IRowMatcher> matcher(createRowMatcher("value", rowMatchContains, "X", true));
    session->addBreakpoint(new CBreakpointInfo("1_0", BreakpointActionLimit, matcher.get(), 5, false));
    session->addBreakpoint(new CBreakpointInfo(nullptr, BreakpointActionBreak, nullptr, 0, true));
    MemoryBuffer state;
    session->serialize(state);
    Owned<Session> agent(new Session(logger));
    // Reading a state replaces the breakpoints already there: this one is gone afterwards and two
    // remain, not three.
    agent->addBreakpoint(new CBreakpointInfo("9_9", BreakpointActionBreak, nullptr, 0, false));
    agent->deserialize(state);
    EXPECT_EQ(agent->countBreakpoints(), 2u);
    MemoryBuffer again;
    agent->serialize(again);
    // Writing the state that was read must give the same bytes, which shows that no part of a
    // breakpoint was lost.
    EXPECT_EQ(std::string(reinterpret_cast<const char *>(again.toByteArray()), again.length()),
              std::string(reinterpret_cast<const char *>(state.toByteArray()), state.length()));
    // Every shorter piece of the state, down to nothing, has to be refused with an error and not
    // be read as a smaller state.
    for (unsigned length = 0; length < again.length(); ++length) {
        MemoryBuffer cut(length, again.toByteArray());
        EXPECT_NE(errorOf([&] { agent->deserialize(cut); }), "") << length;
    }
    // One breakpoint with a text of this size is still accepted, but a second one is refused when
    // it is added, and not later when the state is written.
    std::string longText(60000, 'x');
    Owned<IRowMatcher> large(createRowMatcher("value", rowMatchContains, longText.c_str(), false));
    session->addBreakpoint(new CBreakpointInfo(nullptr, BreakpointActionBreak, large.get(), 0, false));
    EXPECT_EQ(errorOf([&] {
                  session->addBreakpoint(new CBreakpointInfo("1_1", BreakpointActionBreak, large.get(), 0, false));
              }),
              "1458: Too many breakpoints");
}

} // namespace
