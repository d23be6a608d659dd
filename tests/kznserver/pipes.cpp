// Rows through real programs.
#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznserver/activity.h"
#include "platform/core/clock.h"
#include "platform/runtime/activities/call.h"
#include "platform/runtime/activities/project.h"
#include "platform/workunit/workunit.h"
#include "tests/kit/directory.h"
#include "tests/kznserver/ids.h"

#include <filesystem>

#include <fstream>
#include <gmock/gmock.h>
#include <sstream>

using testing::StartsWith;

namespace {

// Rows travel as lines of text in both directions unless a test gives other flags; with 0 they go
// as raw bytes.
constexpr unsigned asCsv = VPFwritecsvtopipe | VPFreadcsvfrompipe;

/// What a helper has to say. Programs for each row get the row's number in place of a %.
struct How
{
    std::string command;
    unsigned flags = asCsv;
    bool isForEachRow = false;
};

// The helper is its own CSV writer: it derives from the writer interface too, so that
// queryCsvOutput can return it.
template <class Base> struct Piped : CVundArgOf<Base>, IHVundCsvWriteExtra
{
    Piped(IOutputMetaData *meta, const How &how) : CVundArgOf<Base>(meta), how(how) {}
    char *getCommandLine() override { return rtlCopyText(how.command.c_str()); }
    unsigned getPipeFlags() override { return how.flags; }
    void writeRow(const byte *row, ICsvFieldWriter &out) override { out.writeInt(idOf(row)); }
    // A copy, because the helper is used after the call that made it has returned its options.
    const How how;
};

template <class Base> struct Fed : Piped<Base>
{
    using Piped<Base>::Piped;
    bool recreateEachRow() override { return this->how.isForEachRow; }
    char *getRowCommandLine(const void *row) override
    {
        std::string command = this->how.command;
        // Just the first % is replaced: for row 2, `echo %0; cat` becomes `echo 20; cat`. A
        // command without one is used as it is.
        if (size_t at = command.find('%'); at != command.npos)
            command.replace(at, 1, std::to_string(idOf(row)));
        return rtlCopyText(command.c_str());
    }
    IHVundCsvWriteExtra *queryCsvOutput() override { return this; }
};

struct Written : Fed<IHVundPipeWriteArg>
{
    using Fed::Fed;
    // The same number as the result in WriteIntoPrograms, whose row count is read back there.
    int getSequence() override { return 0; }
};

/// An input at whose end the query is aborted.
class AbortingSource : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;
    const void *nextRow() override
    {
        // The abort arrives while the program is still running and before the end of the input is
        // reported.
        ctx->notifyAbort(Owned<IException>(makeError(55, "aborted")).get());
        return nullptr;
    }
};

class Pipes : public testing::Test
{
protected:
    // The list applies to the program that is started, not to what a shell starts in turn:
    // `printf` by itself is refused with error 127, while `sh -c 'printf ...'` runs.
    Pipes() { setAllowed("sh,sort,cat,sleep,head,true,seq,yes,sed"); }
    ~Pipes() override { setAllowed(""); }
    static void setAllowed(const char *programs) { allowedPipePrograms = StringBuffer(programs); }

    static std::string through(const char *rows, const How &how)
    {
        return runActivity(
            VAKpipethrough,
            [=] { return new Fed<IHVundPipeThroughArg>(idMeta(how.flags & VPFgroupeachrow ? "|" : ""), how); },
            {{idLayout, rows}});
    }
    static std::string read(const How &how, const char *next = "<Activity id='3' kind='workunitwrite' in='2'/>")
    {
        TestGraph graph((std::string("<Activity id='2' kind='piperead'/>") + next).c_str());
        graph.helper(2, [=] { return new Piped<IHVundPipeReadArg>(idMeta(), how); });
        // Used only when `next` has an activity 4, as firstTwo does; the default graph has none.
        graph.helper(4, [] { return new FirstTwo(idMeta()); });
        return graph.run();
    }

    struct FirstTwo : CVundArgOf<IHVundFirstNArg>
    {
        using CVundArgOf::CVundArgOf;
        uint64_t getLimit() override { return 2; }
    };
    static constexpr const char *firstTwo =
        "<Activity id='4' kind='firstn' in='2'/><Activity id='5' kind='workunitwrite' in='4'/>";
};

TEST_F(Pipes, ReadPrograms)
{
    EXPECT_EQ(read({"seq 3"}), "1; 2; 3");
    EXPECT_EQ(read({"true"}), "");
    EXPECT_EQ(read({"printf abcde", 0}),
              "ERROR 1414: Pipe process printf abcde returned error 127: not started. Is it in allowedPipePrograms?");
    // What the program wrote to its error output becomes part of the message, along with its exit
    // code.
    EXPECT_EQ(read({"sh -c 'echo 1; echo bad >&2; exit 3'"}),
              "ERROR 1414: Pipe process sh -c 'echo 1; echo bad >&2; exit 3' returned error 3, stderr: 'bad\n'");
    // With this flag the exit code 3 is ignored, and the row read before it is kept.
    EXPECT_EQ(read({"sh -c 'echo 1; exit 3'", asCsv | VPFnofail}), "1");
    // Six bytes do not make whole rows. When the program also fails, its exit code is reported as
    // the cause; in the next case it ends well, so the incomplete row itself is the error.
    EXPECT_THAT(read({"sh -c 'printf abcdef; exit 4'", 0}), StartsWith("ERROR 1414: ")) << "it explains the half row";
    EXPECT_EQ(read({"sh -c 'printf abcdef'", 0}), "ERROR 3221: Incomplete row in pipe input (in piperead 2)");
    // `yes` never ends by itself, so this returns only if the program is stopped once the reader
    // has its two rows.
    EXPECT_EQ(read({"yes 4"}, firstTwo), "4; 4") << "ends with its reader";
}

TEST_F(Pipes, GoThroughPrograms)
{
    // `seq 30000` writes the ids before 30001 and `cat` then adds the input, so the output is the
    // whole list. The activity has to read and write at the same time here, or both sides would
    // wait for each other on full pipes.
    const std::string many = listIds(30001, 60000), all = listIds(1, 60000);
    // One program for all rows loses the groups of the input: 3, 10 and 2 are sorted together. A
    // program for each row gives one group each when VPFgroupeachrow is set, and a program without
    // output, as for rows 2 and 4 of the sed case, leaves no group.
    const struct
    {
        const char *rows;
        How how;
        const char *result;
    } cases[] = {
        {"3; 10 | 2", {"sort -rn"}, "10; 3; 2"},
        {"1; 2; 3", {"sh -c 'gzip -c | gunzip -c'"}, "1; 2; 3"},
        {"", {"sh -c 'cat; echo 1'"}, "1"},
        {many.c_str(), {"sh -c 'seq 30000; cat'"}, all.c_str()}, // more than the pipes hold, before it reads
        {many.c_str(), {"head -n 2"}, "30001; 30002"},           // closes its input early
        {many.c_str(), {"true"}, ""},
        {"1", {"sh -c 'cat; exit 3'"}, "ERROR 1414: Pipe process sh -c 'cat; exit 3' returned error 3"},
        {"1",
         {"nothing"},
         "ERROR 1414: Pipe process nothing returned error 127: not started. Is it in allowedPipePrograms?"},
        {"1", {"nothing", asCsv | VPFnofail}, ""},
        {"1; 2; 3", {"cat", 0}, "1; 2; 3"}, // as they are
        {"1; 2 | 3", {"sh -c 'echo %0; cat'", asCsv, true}, "10; 1; 20; 2; 30; 3"},
        {"1; 2; 3", {"sh -c 'echo %0; cat'", asCsv | VPFgroupeachrow, true}, "10; 1 | 20; 2 | 30; 3"},
        {"1; 2; 3; 4", {"sed '/[24]/d'", asCsv | VPFgroupeachrow, true}, "1 | 3"},
        {"1; 2", {"sh -c 'cat; exit %'", asCsv, true}, "ERROR 1414: Pipe process sh -c 'cat; exit 1' returned error 1"},
    };
    for (const auto &[rows, how, result] : cases)
        EXPECT_EQ(through(rows, how), result) << how.command;
}

TEST_F(Pipes, FailAndEndWithTheQuery)
{
    for (bool isForEachRow : {false, true}) {
        auto graphOf = [=](const char *command, const char *next) {
            auto graph = std::make_unique<TestGraph>(
                (std::string("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='pipethrough' in='1'/>") +
                 next)
                    .c_str());
            graph->helper(2, [=] {
                return new Fed<IHVundPipeThroughArg>(idMeta(), How{command, asCsv, isForEachRow});
            });
            graph->helper(4, [] { return new FirstTwo(idMeta()); });
            return graph;
        };
        constexpr const char *all = "<Activity id='3' kind='workunitwrite' in='2'/>";
        auto failing = graphOf("cat", all);
        // The input's own error must come out, not one about the pipe that was cut off by it.
        EXPECT_EQ(failing->rows(1, idLayout, "1; 2").failure(1, 77, "disk").run(), "ERROR 77: disk");

        // Neither program reads its input or ends soon. The second writes 50000 rows and then
        // sleeps with its output still open; exec puts sleep in the place of the shell, so it is
        // the very process that was started.
        for (const char *command : {"yes 1", "sh -c 'yes 1 | head -c 100000; exec sleep 1000'"}) {
            ElapsedTimer timer;
            auto endless = graphOf(command, firstTwo);
            EXPECT_EQ(endless->rows(1, idLayout, listIds(1, 30000).c_str()).run(), "1; 1") << command;
            // Far below the 1000 seconds of the sleep, so the time shows that the program was
            // stopped and not waited for.
            EXPECT_LT(timer.elapsedMs(), 30000u);
        }
    }
}

TEST_F(Pipes, EndWhenTheQueryIsAborted)
{
    for (const char *kind : {"pipethrough", "pipewrite"}) {
        // The fifth letter tells the kinds apart: `t` for pipethrough, which needs an activity to
        // write its rows, and `w` for pipewrite, which ends the graph itself.
        TestGraph graph((std::string("<Activity id='1' kind='inlinetable'/><Activity id='2' in='1' kind='") + kind +
                         "'/>" + (kind[4] == 't' ? "<Activity id='3' kind='workunitwrite' in='2'/>" : ""))
                            .c_str());
        graph.activity(1,
                       [](auto *ctx, auto *factory, auto *probes) { return new AbortingSource(ctx, factory, probes); });
        graph.helper(1, [] { return new CVundArgOf<IHVundArg>(idMeta()); });
        // Reads nothing and writes nothing, so just the abort can end the query before the sleep
        // is over.
        const How how{"sleep 1000"};
        graph.helper(2, [=]() -> IHVundArg * {
            if (kind[4] == 't')
                return new Fed<IHVundPipeThroughArg>(idMeta(), how);
            return new Written(idMeta(), how);
        });
        EXPECT_THAT(graph.run(), StartsWith("ERROR 55: aborted"));
    }
}

TEST_F(Pipes, WriteIntoPrograms)
{
    std::string file = std::filesystem::temp_directory_path() / "pipes-XXXXXX";
    // mkstemp puts the real name into `file` and opens it. Only the name is needed, as the
    // programs open the file themselves.
    ASSERT_EQ(close(mkstemp(file.data())), 0);
    // Shared by all calls of `write`, so that the row count can be read after the query.
    Owned<IConstWorkUnit> workunit(
        createLocalWorkUnit("<WorkUnit id='w1'><Results><Result seq='0' name='r'/></Results></WorkUnit>"));
    auto write = [&](const std::string &command, bool isForEachRow) {
        TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='pipewrite' in='1'/>");
        graph.rows(1, idLayout, "1; 2 | 3").workunit(workunit.get());
        graph.helper(2, [=] { return new Written(idMeta(), {command, asCsv, isForEachRow}); });
        return graph.run();
    };
    EXPECT_EQ(write("sh -c 'cat >" + file + "'", false), "");
    // Each row is a line and the groups leave no mark. The command's `>` empties the file first,
    // so the second run replaces the lines of the first.
    EXPECT_EQ(readFile(file), "1\n2\n3\n");
    EXPECT_EQ(Owned<IWorkUnitResult>(workunit->getResult("r", 0))->getTotalRows(), 3u);
    // Here `>>` adds to the file, so both runs stay visible. Each row has its own program, which
    // puts the row's number at the end of its line: 2 becomes 22.
    EXPECT_EQ(write("sh -c 'sed s/$/%/ >>" + file + "'", true), "");
    EXPECT_EQ(readFile(file), "1\n2\n3\n11\n22\n33\n11\n22\n33\n") << "a program for each row, in two runs";
    EXPECT_THAT(write("sh -c 'cat; exit 5'", false), StartsWith("ERROR 1414: Pipe process sh -c 'cat; exit 5'"));
    std::filesystem::remove(file);
}

} // namespace
