// What a probe does to the rows of its edge, and what it tells of them.

#include "platform/debugger/debuggerbases.h"
#include "platform/runtime/activities/framework.h"
#include "platform/runtime/textwriters.h"
#include "platform/tree/xml.h"
#include "tests/kit/graph.h"
#include "tests/kit/plainlogger.h"
#include "tests/kznserver/ids.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace {

/// Looks at the graph at each stop, and lets it go on.
class Session final : public CBaseDebugContext
{
public:
    using Look = std::function<std::string(IActivityDebugContext &edge)>;
    Session(const IContextLogger &logger, unsigned capacity) : CBaseDebugContext(logger) { historyCapacity = capacity; }
    bool onDebuggerTimeout() override { return false; }
    IQuirnQueryPacket *onDebugCallback(const QuirnPacketHeader &, size32_t, char *) override { return nullptr; }
    void stop(const char *edge, unsigned row, bool atEnd, Look newLook)
    {
        look = std::move(newLook);
        addBreakpoint(new CBreakpointInfo(edge, BreakpointActionBreak, nullptr, row, atEnd));
    }
    std::string seen;

private:
    void waitForDebugger(DebugState, IActivityDebugContext *probe) override
    {
        const Owned<IDebugGraphManager> graph = getCurrentGraph();
        const Owned<IActivityDebugContext> edge(graph->lookupActivityByEdgeId(probe->queryEdgeId()));
        seen = look(*edge);
    }
    Look look;
};

class Probes : public testing::Test
{
protected:
    std::string run(Session &session, const char *rows)
    {
        TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='workunitwrite' in='1'/>");
        graph.rows(1, "unsigned4 id", rows).debugger(session);
        return graph.run();
    }
    SilentLogger logger;
};

std::string printed(IActivityDebugContext &edge, unsigned startRow = 0, unsigned numRows = 100)
{
    CommonXmlWriter out(XWFnoindent);
    edge.printEdge(&out, startRow, numRows);
    return out.str();
}

TEST_F(Probes, HideRowsAndEndStreamsWithoutEmptyGroups)
{
    struct
    {
        RowMatchKind condition;
        const char *value;
        BreakpointActionMode action;
        const char *rows, *passed;
    } cases[] = {
        {rowMatchEquals, "9", BreakpointActionSkip, "1; 2 | 3 | 4", "1; 2 | 3 | 4"},
        {rowMatchEquals, "3", BreakpointActionSkip, "1; 2 | 3 | 4", "1; 2 | 4"},
        {rowMatchLess, "3", BreakpointActionSkip, "1; 2 | 3 | 4", "3 | 4"}, // the first group too
        {rowMatchGreater, "0", BreakpointActionSkip, "1; 2 | 3 | 4", ""},
        {rowMatchEquals, "2", BreakpointActionLimit, "1; 2 | 3 | 4", "1"},
        {rowMatchEquals, "3", BreakpointActionLimit, "1; 2 | 3 | 4", "1; 2"},
    };
    for (const auto &one : cases) {
        for (unsigned capacity : {0, 10}) {
            Owned<Session> session(new Session(logger, capacity));
            Owned<IRowMatcher> matcher(createRowMatcher("id", one.condition, one.value, false));
            session->addBreakpoint(new CBreakpointInfo("1_0", one.action, matcher.get(), 0, false));
            EXPECT_EQ(run(*session, one.rows), one.passed) << one.value;
            CommonXmlWriter counts(XWFnoindent);
            session->debugCounts(&counts, 0, false);
            const long passed = std::count_if(one.passed, one.passed + strlen(one.passed), isdigit);
            EXPECT_THAT(counts.str(), HasSubstr("count=\"" + std::to_string(2 * passed) + "\"")); // the kit runs twice
        }
    }
}

TEST_F(Probes, KeepTheLastRows)
{
    auto row = [](unsigned id) { return "<id>" + std::to_string(id) + "</id>"; };
    Owned<Session> session(new Session(logger, 3));
    session->stop("1_0", 5, false, [&](IActivityDebugContext &edge) {
        std::string all = printed(edge);
        EXPECT_LT(all.find(row(3)), all.find(row(5))); // the oldest first
        EXPECT_EQ(all.find(row(2)), all.npos);
        EXPECT_THAT(printed(edge, 1, 1), HasSubstr(row(4)));
        EXPECT_EQ(printed(edge, 3, 1), "<edge edgeId=\"1_0\"/>");
        edge.setHistoryCapacity(5);
        EXPECT_EQ(printed(edge), all);
        edge.setHistoryCapacity(2);
        EXPECT_EQ(edge.queryHistorySize(), 2u);
        EXPECT_EQ(edge.queryHistoryRow(0)->queryRowCount(), 5u);
        edge.setHistoryCapacity(0);
        edge.setHistoryCapacity(3);
        return printed(edge);
    });
    EXPECT_EQ(run(*session, "1; 2; 3; 4; 5"), "1; 2; 3; 4; 5");
    EXPECT_EQ(session->seen, "<edge edgeId=\"1_0\"/>");

    session.take(new Session(logger, 4));
    session->stop("1_0", 0, true, [](IActivityDebugContext &edge) { return printed(edge); });
    run(*session, "7 | 8");
    EXPECT_THAT(session->seen, HasSubstr("eog=\"true\"/>"));
    EXPECT_THAT(session->seen, HasSubstr("eof=\"true\"/></edge>"));
}

TEST_F(Probes, SeeTheEndThatAReaderNeedsOnlyOneNullFor)
{
    Owned<Session> session(new Session(logger, 4));
    session->stop("1_0", 0, true, [](IActivityDebugContext &edge) { return printed(edge); });
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='funnel' in='1'/>"
                    "<Activity id='3' kind='workunitwrite' in='2'/>");
    graph.rows(1, idLayout, "7; 8").debugger(*session);
    graph.helper(2, [] { return new CVundArgOf<IHVundFunnelArg>(idMeta()); });
    EXPECT_EQ(graph.run(), "7; 8");
    EXPECT_THAT(session->seen, HasSubstr("eof=\"true\"/></edge>"));
}

} // namespace
