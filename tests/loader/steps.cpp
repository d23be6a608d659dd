// What the compiler makes of the list of steps in the source of a query.

#include "platform/loader/embed.h"
#include "platform/loader/owncode.h"
#include "platform/loader/querylib.h"
#include "platform/tree/xml.h"
#include "tests/kit/errors.h"

#include <gtest/gtest.h>

namespace {
const RowFormat word("string word; unsigned4 count");

struct Own : CVundArgOf<IHVundLoopArg> // serves several kinds of steps
{
};

struct Leaves : CVundArgOf<IHVundLoopArg>
{
    bool entersLoop(unsigned, const void *) override { return false; }
};
struct LeavesAtOnce : Leaves
{
    unsigned getFlags() override { return LFfiltered; }
};
static_assert(hasIdleEntersLoop<Leaves> && !hasIdleEntersLoop<LeavesAtOnce> && !hasIdleEntersLoop<Own>);

constexpr StepSection chain = [](QuerySteps &query) {
    query.option("timeLimit", "5 < \"6\"");
    STEPS(RequestRows(word, "words"), Sort("word"), QueryResult("Words"));
};
constexpr StepSection branches = [](QuerySteps &query) {
    const auto all = STEPS(Concatenate);
    for (int i = 0; i < 2; ++i)
        STEPS(RequestRows(word, i ? "b" : "a")) >> all;
    const auto found = all >> STEPS(Split);
    const auto first = found >> STEPS(QueryResult("First"));
    inputs(found, STEPS(RequestRows(word, "c"))) >>
        STEPS(JoinRows("word", word), QueryResult("More")).after(first, "failure").set("_x", "1");
};
constexpr StepSection children = [](QuerySteps &query) {
    query.serveAsLibrary("7");
    const auto row = STEPS(RequestRows(word, "words"), WithChildren(word));
    row.runs([&] { STEPS(RequestRows(word, "inner"), GraphOutput(0)); });
    row >> STEPS(Own).as(VAKlooprow).calls("other", "3") >> STEPS(GraphOutput(0));
    query.beginGraph("second");
    STEPS(RequestRows(word, "words"), QueryResult("Words"));
};
constexpr StepSection noInput = [](QuerySteps &query) { STEPS(Split); };
constexpr StepSection noFormat = [](QuerySteps &query) { STEPS(CVundArgOf<IHVundFilterArg>, Split); };

constexpr unsigned lineOfMistakes = __LINE__;
constexpr StepSection readTwice = [](QuerySteps &query) {
    const auto found = STEPS(RequestRows(word, "words"));
    found >> STEPS(QueryResult("First"));
    found >> STEPS(QueryResult("More"));
};
constexpr StepSection anyKind = [](QuerySteps &query) { STEPS(RequestRows(word, "words"), Own); };
constexpr StepSection noLibrary = [](QuerySteps &query) { STEPS(CVundArgOf<IHVundLibraryCallArg>(word)); };
constexpr StepSection oddWorkflow = [](QuerySteps &query) {
    query.element(R"(
        <Workflow><Item wfid="1" moed="once"/></Workflow>)");
};
constexpr StepSection openTag = [](QuerySteps &query) { query.element("<Workflow>"); };

template <class Section> std::string bytesOf(const Section &section)
{
    return {reinterpret_cast<const char *>(&section), sizeof section};
}
template <class Section> std::string describe(const Section &section)
{
    StringBuffer text;
    toXML(readListedSteps(bytesOf(section)).query.get(), text);
    return std::string("\n") + text.text();
}
std::string findMistake(const std::string &steps)
{
    return errorOf([&] { Owned<IPropertyTree> workunit(compileQueryDescription("q.cpp", "q", &steps)); });
}
} // namespace

TEST(Steps, BecomeADescription)
{
    EXPECT_EQ(describe(chain), R"(
<Query>
  <Option name="timeLimit" value="5 &lt; &quot;6&quot;"/>
  <Graph name="graph1">
    <Subgraph id="1">
      <Activity id="2" kind="workunitread"/>
      <Activity id="3" in="2:0" kind="sort"/>
      <Activity id="4" in="3:0" kind="workunitwrite"/>
    </Subgraph>
  </Graph>
</Query>
)");
    EXPECT_EQ(describe(branches), R"(
<Query>
  <Graph name="graph1">
    <Subgraph id="1">
      <Activity id="2" in="3:0,4:0" kind="funnel"/>
      <Activity id="3" kind="workunitread"/>
      <Activity id="4" kind="workunitread"/>
      <Activity id="5" in="2:0" kind="split"/>
      <Activity id="6" in="5:0" kind="workunitwrite"/>
      <Activity id="7" kind="workunitread"/>
      <Activity id="8" in="5:1,7:0" kind="lookupjoin"/>
      <Activity _x="1" after="6:failure" id="9" in="8:0" kind="workunitwrite"/>
    </Subgraph>
  </Graph>
</Query>
)");
    EXPECT_EQ(describe(children), R"(
<Query>
  <Application interfaceHash="7" name="LibraryModule"/>
  <Graph library="true" name="graph1">
    <Subgraph id="1">
      <Activity id="2" kind="workunitread"/>
      <Activity id="3" in="2:0" kind="project"/>
      <ChildQuery id="4" of="3">
        <Activity id="5" kind="workunitread"/>
        <Activity id="6" in="5:0" kind="localresultwrite"/>
      </ChildQuery>
      <Activity _interfaceHash="3" id="7" in="3:0" kind="looprow" libname="other"/>
      <Activity id="8" in="7:0" kind="localresultwrite"/>
    </Subgraph>
  </Graph>
  <Library name="other"/>
  <Graph library="true" name="second">
    <Subgraph id="9">
      <Activity id="10" kind="workunitread"/>
      <Activity id="11" in="10:0" kind="workunitwrite"/>
    </Subgraph>
  </Graph>
</Query>
)");
}

TEST(Steps, MakeTheirHelpers)
{
    Owned<IHVundArg> read(branches.make(branches, 4));
    EXPECT_STREQ(dynamic_cast<IHVundWorkunitReadArg &>(*read).queryName(), "b"); // from a local variable

    for (int time = 0; time < 2; ++time) {
        Owned<IHVundArg> split(branches.make(branches, 5));
        EXPECT_EQ(split->queryOutputMeta(), static_cast<IOutputMetaData *>(word)); // the format of its input
        EXPECT_EQ(dynamic_cast<IHVundSplitArg &>(*split).numBranches(), 2u);
    }
    EXPECT_EQ(
        errorOf([] { Owned<IHVundArg>(noInput.make(noInput, 2)); }),
        "3103: The step lacks an input. Write it after a step that returns rows, or after several: inputs(a, b) >>");
    EXPECT_EQ(errorOf([] { Owned<IHVundArg>(noFormat.make(noFormat, 3)); }),
              "3103: Its input has no format: the helper before it has to pass the format of its rows to CVundArgOf");
}

TEST(Steps, NameTheLineOfAMistake)
{
    EXPECT_EQ(findMistake(bytesOf(readTwice)), "3001: q.cpp:" + std::to_string(lineOfMistakes + 4) +
                                                   ": output 0 of 2 (line " + std::to_string(lineOfMistakes + 2) +
                                                   ") is read twice: put a Split after it");
    EXPECT_EQ(findMistake(bytesOf(anyKind)), "3001: q.cpp:" + std::to_string(lineOfMistakes + 6) +
                                                 ": the helper serves several kinds of steps. Choose one, as in "
                                                 "STEPS(...).as(VAKlooprow)");
    EXPECT_EQ(findMistake(bytesOf(noLibrary)), "3001: q.cpp:" + std::to_string(lineOfMistakes + 7) +
                                                   ": name the library, as in STEPS(...).calls(\"titlecase\", \"1\")");
    EXPECT_EQ(findMistake(bytesOf(oddWorkflow)),
              "3001: q.cpp:" + std::to_string(lineOfMistakes + 9) + ": unknown attribute \"moed\"");
    EXPECT_THAT(
        findMistake(bytesOf(openTag)),
        testing::StartsWith("3001: The element in line " + std::to_string(lineOfMistakes + 12) + ": XML error"));
    EXPECT_EQ(findMistake(""), "3001: q.cpp:1: this file has neither a QUIRN_QUERY nor an XML file beside it. If it is "
                               "no query, move it to a folder below");
}

/// The compiler's names for functions and the tables of classes are in the object file, if anything uses them.
TEST(Steps, LeaveNothingUnused)
{
    const std::string
        symbols = "_ZN16IHVundFilterArg11canMatchAnyEv _ZN7CReadOfI18IHVundIndexReadArgE6chooseER10Conditions "
                  "_ZTV6Adults _ZN6Adults5Order8isValid2Ev _ZN6Adults7acceptsEPKv _ZN16IHVundFilterArg7isValidEv",
        old = "struct Old : Base<int>\n{\n    Old() : Base(2) {}\n    int old;\n};\n";
    const struct
    {
        std::string code;
        const char *warning;
    } cases[] = {
        {"struct Adults : Filter {\nbool canMatchAnny() { return false; } };",
         "q.cpp:8: warning: nothing calls canMatchAnny; did you mean canMatchAny?\n"},
        {"struct Adults : Filter {\nbool canmatchany() const\n{ return false; } };",
         "q.cpp:8: warning: nothing calls canmatchany; did you mean canMatchAny?\n"},
        {"void chose(Conditions &) {}\nint chosen;", "q.cpp:7: warning: nothing calls chose; did you mean choose?\n"},
        {"bool canMatchAny() { return false; }", ""},
        {"bool isGrown() { return true; }", ""},
        {"struct Order : ICompare { bool isValid2() { return true; } } order;", ""}, // overrides a function of ICompare
        {"bool isInvalid() { return false; } int n = isInvalid();", ""},
        {old, "q.cpp:7: warning: no step uses Old. Write it into STEPS, or remove it\n"},
        {"template <int n> class New final\n    : public Base { void run() override; };",
         "q.cpp:7: warning: no step uses New. Write it into STEPS, or remove it\n"},
        {"struct Cents : RtlDecimal {};\nCents most;", ""}, // has no table
        {"struct Cents : RtlDecimal { Cents(int); };\nauto most = Cents(5);", ""},
        {old + "struct Adults : Old { Adults() { run(); } };", ""},
        {"#define MAKE(Name) struct Name : Base {};", ""},
        {"# 1 \"old.h\"\n" + old, ""}, // other queries can use it
        {"const char *text = R\"(\n" + old + ")\";", ""},
    };
    for (const auto &[code, warning] : cases)
        EXPECT_EQ(OwnCode("# 7 \"q.cpp\"\n" + code, "/engine").findUnused("q.cpp", symbols), warning) << code;
}
