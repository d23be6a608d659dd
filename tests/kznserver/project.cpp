#include "platform/runtime/activities/project.h"
#include "kzn/kznserver/activity.h"
#include "platform/runtime/activities/result.h"
#include "tests/kznserver/ids.h"

#include <algorithm>

// Projects, and the activities that run in strands.

namespace {

constexpr unsigned dropped = 4, failing = 6666;

size32_t tenfold(ARowBuilder &out, const void *row)
{
    if (idOf(row) == failing)
        throwError(77, "cannot");
    writeId(out, idOf(row) * 10);
    return idOf(row) % dropped ? sizeof(unsigned) : 0;
}

struct Project : CVundArgOf<IHVundProjectArg>
{
    using CVundArgOf::CVundArgOf;
    size32_t transform(ARowBuilder &out, const void *row) override { return tenfold(out, row); }
};

/// Counter * 100 + id
template <class I> struct Counting : CVundArgOf<I>
{
    using CVundArgOf<I>::CVundArgOf;
    size32_t transform(ARowBuilder &out, const void *row, uint64_t counter) override
    {
        writeId(out, unsigned(counter) * 100 + idOf(row));
        return idOf(row) % dropped ? sizeof(unsigned) : 0;
    }
};

TEST(Project, DropsRowsAndTheirEmptyGroups)
{
    auto project = [](const char *rows) { return runOnIds<Project>(VAKproject, rows); };
    EXPECT_EQ(project("1; 4; 2"), "10; 20");
    EXPECT_EQ(project("4; 1 | 4; 8 | 2"), "10 | 20");
    EXPECT_EQ(project("4 | 8"), "");
    EXPECT_EQ(project("1; 6666"), "ERROR 77: cannot (in project 100)");
}

TEST(Project, CountsTheInputRowsOfEachGroup)
{
    auto count = [](const char *rows) {
        std::string counted = runOnIds<Counting<IHVundCountProjectArg>>(VAKcountproject, rows);
        EXPECT_EQ(runOnIds<Counting<IHVundFilterProjectArg>>(VAKfilterproject, rows), counted);
        return counted;
    };
    EXPECT_EQ(count("1; 4; 2"), "101; 302");
    EXPECT_EQ(count("4; 1 | 4 | 2; 3"), "201 | 102; 203");
}

TEST(Project, DoesNotRunWhenNoRowCanPass)
{
    struct Nothing : Counting<IHVundFilterProjectArg>
    {
        using Counting::Counting;
        bool canMatchAny() override { return false; }
    };
    EXPECT_EQ(runOnIds<Nothing>(VAKfilterproject, "1; 2"), "");
}

// ---- Strands -----------------------------------------------------------------------------------------------------

struct Table : CVundArgOf<IHVundInlineTableArg>
{
    explicit Table(uint64_t numRows) : CVundArgOf(idMeta()), numRows(numRows) {}
    uint64_t getRowCount() override { return numRows; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override { return (i + 1) % 5 ? writeId(out, unsigned(i) + 1) : 0; }
    const uint64_t numRows;
};

std::string sorted(const std::string &rows)
{
    std::vector<unsigned> ids;
    for (size_t at = 0; at < rows.size(); at = std::min(rows.find(';', at), rows.size() - 1) + 1)
        ids.push_back(unsigned(std::stoul(rows.substr(at))));
    std::sort(ids.begin(), ids.end());
    std::string text;
    for (unsigned id : ids)
        text += (text.empty() ? "" : "; ") + std::to_string(id);
    return text;
}

/// Table and project in so many strands; 0 = not said.
std::string runStrands(unsigned ofTable, unsigned ofProject, bool ordered, unsigned blockSize, uint64_t numRows,
                       std::string *statistics = nullptr)
{
    auto attributes = [&](unsigned num) {
        std::string text = ordered ? "" : " ordered='0'";
        return num ? text + " parallel='" + std::to_string(int(num)) + "'" : text;
    };
    TestGraph graph(("<Activity id='1' kind='inlinetable'" + attributes(ofTable) +
                     "/><Activity id='2' kind='project' in='1'" + attributes(ofProject) +
                     "/><Activity id='3' kind='workunitwrite' in='2'/>")
                        .c_str());
    graph.options().strandBlockSize = blockSize;
    graph.helper(1, [=] { return new Table(numRows); });
    graph.helper(2, [] { return new Project(idMeta()); });
    std::string outcome = graph.run();
    if (statistics)
        *statistics = graph.statistics();
    return outcome;
}

TEST(Strands, GiveTheRowsOfOne)
{
    const std::string all = runStrands(1, 1, true, 512, 1000);
    ASSERT_EQ(all.substr(0, 22), "10; 20; 30; 60; 70; 90");
    for (unsigned ofTable : {0, 1, 3})
        for (unsigned ofProject : {0, 1, 2, 4})
            for (unsigned blockSize : {2, 512})
                EXPECT_EQ(runStrands(ofTable, ofProject, true, blockSize, 1000), all)
                    << ofTable << " " << ofProject << " " << blockSize;
}

TEST(Strands, TakeAnyOrderWhereNobodyMinds)
{
    const std::string all = runStrands(1, 1, true, 512, 1000);
    for (unsigned ofTable : {0, 3})
        for (unsigned ofProject : {0, 4})
            EXPECT_EQ(sorted(withoutSecondRun(runStrands(ofTable, ofProject, false, 8, 1000))), all)
                << ofTable << " " << ofProject;
}

TEST(Strands, AreAsManyAsBothSidesCan)
{
    struct Case
    {
        unsigned ofTable, ofProject;
        const char *tables, *projects; // statistics of their edges
    };
    for (const Case &c : {Case{1, 1, nullptr, nullptr}, Case{0, 0, nullptr, nullptr}, Case{1, 3, nullptr, "3"},
                          Case{2, 3, "3", "3"}, Case{0, 3, "3", "3"}, Case{4, 1, "4", nullptr}}) {
        std::string statistics;
        runStrands(c.ofTable, c.ofProject, true, 16, 100, &statistics);
        auto strandsOf = [&](const char *activity) {
            std::string name = "e" + std::string(activity) + "_0:NumStrands=";
            size_t at = statistics.find(name);
            return at == std::string::npos ? "" : statistics.substr(at + name.size(), 1);
        };
        EXPECT_EQ(strandsOf("1"), c.tables ? c.tables : "") << c.ofTable << " " << c.ofProject << "\n" << statistics;
        EXPECT_EQ(strandsOf("2"), c.projects ? c.projects : "") << c.ofTable << " " << c.ofProject;
    }
}

TEST(Strands, PassFailuresOnAndStopEarly)
{
    EXPECT_EQ(runStrands(1, 4, true, 8, 1000).find("ERROR"), std::string::npos);
    EXPECT_EQ(runStrands(3, 4, true, 8, 10000), "ERROR 77: cannot (in project 2)");
    EXPECT_EQ(runStrands(1, 4, false, 8, 10000), "ERROR 77: cannot (in project 2)");

    struct FirstFive : CVundArgOf<IHVundFirstNArg>
    {
        FirstFive() : CVundArgOf(idMeta()) {}
        uint64_t getLimit() override { return 5; }
    };
    TestGraph graph("<Activity id='1' kind='inlinetable' parallel='3'/>"
                    "<Activity id='2' kind='project' in='1' parallel='2'/>"
                    "<Activity id='4' kind='firstn' in='2'/><Activity id='3' kind='workunitwrite' in='4'/>");
    graph.options().strandBlockSize = 4;
    graph.helper(1, [] { return new Table(600); });
    graph.helper(2, [] { return new Project(idMeta()); });
    graph.helper(4, [] { return new FirstFive; });
    EXPECT_EQ(graph.run(), "10; 20; 30; 60; 70");
}

TEST(Strands, EndAlthoughTheirInputFailsToStop)
{
    struct Stubborn : CQuirnServerActivity
    {
        using CQuirnServerActivity::CQuirnServerActivity;
        const void *nextRow() override { return nullptr; }
        void stop() override
        {
            CQuirnServerActivity::stop();
            throwError(5, "not now");
        }
    };
    TestGraph graph("<Activity id='1' kind='sort'/><Activity id='2' kind='project' in='1'/>"
                    "<Activity id='3' kind='workunitwrite' in='2'/>");
    graph.activity(1, [](auto... with) { return new Stubborn(with...); });
    graph.helper(2, [] { return new Project(idMeta()); });
    EXPECT_EQ(graph.run(), "");
}

TEST(InlineTable, IsEmptyOrSkipsRows)
{
    for (unsigned strands : {1, 3}) {
        EXPECT_EQ(runStrands(strands, 1, true, 2, 0), "");
        EXPECT_EQ(runStrands(strands, 1, true, 2, 7), "10; 20; 30; 60; 70");
    }
}

} // namespace
