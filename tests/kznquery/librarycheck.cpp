// What quirncheck and quirnpublish refuse.
#include "launcher/checklibrary.h"
#include "tests/kit/library.h"

#include <sys/resource.h>

namespace {

// Both layouts are built on the first call and stay in the static holders, so callers borrow the
// pointer and must not release it. The two differ in the field name alone, id against age, with
// the same type unsigned4. A check that compared nothing but row sizes would not tell them apart.
IOutputMetaData *metaOf(bool isOther)
{
    static const Owned<IOutputMetaData> one(createRecordMeta("unsigned4 id")), other(createRecordMeta("unsigned4 age"));
    return isOther ? other.get() : one.get();
}

// The layout is a template argument, not a parameter, so that every instantiation is a function
// without parameters and can stand in a table as a helper factory.
template <class Arg, bool isOther = false> IHVundArg *makeArg() { return new CVundArgOf<Arg>(metaOf(isOther)); }

// The number of the result is fixed at compile time, because the factories that make these helpers
// take no arguments.
template <unsigned number> struct NumberedResult : CVundArgOf<IHVundWorkUnitWriteArg>
{
    NumberedResult() : CVundArgOf(metaOf(false)) {}
    int getSequence() override { return number; }
    // Number 2 is named Rows and the others rows. Thus 0 beside 2 passes although the names differ
    // only in letter case, 0 beside 1 clashes by name, and 0 beside 0 clashes by number, which is
    // the error reported although the names are equal too.
    const char *queryName() override { return number == 2 ? "Rows" : "rows"; }
};
template <unsigned number> IHVundArg *makeNumberedResult() { return new NumberedResult<number>; }

// The filter that passes the check, because it writes accepts itself. makeArg<IHVundFilterArg>
// makes one that does not, and the second case expects exactly that to be reported.
struct AcceptAll : CVundArgOf<IHVundFilterArg>
{
    AcceptAll() : CVundArgOf(metaOf(false)) {}
    bool accepts(const void *) override { return true; }
};

} // namespace

// Every case loads the same graph, in which 9 feeds the split 2, output 0 of the split goes
// through filter 3 to result 4, and output 1 goes to result 5. Only the helpers of 3, 4 and 5
// change. An empty error means that the library has to pass.
TEST(LibraryCheck, TellsWhatDoesNotFit)
{
    struct
    {
        // These go to the activities 3, 4 and 5 in this order. A null second stands for a library
        // that exports no helper for activity 5.
        HelperFactory filter, first, second;
        const char *error;
    } cases[] = {
        {[]() -> IHVundArg * { return new AcceptAll; }, makeNumberedResult<0>, makeNumberedResult<2>, ""},
        {makeArg<IHVundFilterArg>, makeNumberedResult<0>, makeNumberedResult<2>,
         "1413: Activity 3: The helper lacks the function accepts. Write it with the parameters that it has in the "
         "interface"},
        {makeArg<IHVundSplitArg>, makeNumberedResult<0>, makeNumberedResult<2>,
         "1413: Activity 3 (filter) has a helper for another kind of activity"},
        {makeArg<IHVundFilterArg, true>, makeNumberedResult<0>, makeNumberedResult<2>,
         "1413: Activity 3(filter) has rows of \"unsigned4 age\", but gets \"unsigned4 id\" from 2(split)"},
        {makeArg<IHVundFilterArg>, makeNumberedResult<0>, makeNumberedResult<0>,
         "1413: Activity 5: another result has the number 0"},
        {makeArg<IHVundFilterArg>, makeNumberedResult<0>, makeNumberedResult<1>,
         "1413: Activity 5: another result has the name rows"},
        {makeArg<IHVundFilterArg>, makeNumberedResult<0>, nullptr,
         "1413: Activity 5 (workunitwrite) has no helper: add QUIRN_HELPER(5, ...). Internal error: helper function "
         "fAc5 "
         "not exported"},
    };
    for (auto &one : cases) {
        TestLibrary library("libcheck.so", R"(<Graph name="graph1"><Subgraph id="1">
            <Activity id="9" kind="null"/><Activity id="2" kind="split" in="9"/><Activity id="3" kind="filter" in="2:0"/>
            <Activity id="4" kind="workunitwrite" in="3"/><Activity id="5" kind="workunitwrite" in="2:1"/>
            </Subgraph></Graph>)");
        library.helper(9, makeArg<IHVundArg>)
            .helper(2, makeArg<IHVundSplitArg>)
            .helper(3, one.filter)
            .helper(4, one.first);
        library.process([]() -> IOxtProcess * { return new CVundProcess({"graph1"}); });
        // Without this condition the last case could not show the missing function fAc5, since the
        // helper would be registered as null instead of being left out.
        if (one.second)
            library.helper(5, one.second);
        // Loading and checkCode share one errorOf, so a case states the message and not which of
        // the two steps has to find it.
        EXPECT_EQ(errorOf([&] {
                      Owned<IQueryDll> dll(library.load());
                      checkCode(*loadAlone(*dll));
                  }),
                  one.error);
    }
}

// The count and the result that receives it share one layout, so a refusal comes from the type of
// the count and not from two activities that disagree about their rows.
TEST(LibraryCheck, RefusesCountsOfAnotherSize)
{
    // Static because a local class cannot use automatic variables of the function around it, and
    // the factories below have no captures.
    static Owned<IOutputMetaData> number;
    struct Count : CVundArgOf<IHVundIndexCountArg>
    {
        Count() : CVundArgOf(number.get()) {}
        char *getFileName() override { return rtlCopyText("towns"); }
        // The rows on disk keep the layout with id in every case; only the layout of the count
        // varies.
        IOutputMetaData *queryDiskRecordSize() override { return metaOf(false); }
    };
    struct Result : CVundArgOf<IHVundWorkUnitWriteArg>
    {
        Result() : CVundArgOf(number.get()) {}
        int getSequence() override { return 0; }
    };
    const std::pair<const char *, const char *> cases[] = {
        {"unsigned8 n", ""},
        {"unsigned1 n", ""},
        {"unsigned4 n", "1413: Activity 2: A count has to be an unsigned8, or an unsigned1, which stops at 255. It "
                        "cannot be \"unsigned4 n\""},
    };
    for (auto &[layout, error] : cases) {
        // This has to come before the library is loaded, because Count and Result read the layout
        // in their constructors.
        number.take(createRecordMeta(layout));
        TestLibrary library("libcheck.so", R"(<Graph name="graph1"><Subgraph id="1">
            <Activity id="2" kind="indexcount"/><Activity id="3" kind="workunitwrite" in="2"/></Subgraph></Graph>)");
        library.helper(2, []() -> IHVundArg * { return new Count; });
        library.helper(3, []() -> IHVundArg * { return new Result; });
        library.process([]() -> IOxtProcess * { return new CVundProcess({"graph1"}); });
        // The temporary owner lives until the end of the full expression, so the library is held
        // while loadAlone works on it. checkCode is not called here: loading alone has to refuse.
        EXPECT_EQ(errorOf([&] { loadAlone(*Owned<IQueryDll>(library.load())); }), error);
    }
}

// Activity 3 writes towns::new and activity 5 the name in the case. The spelling Towns::new is
// refused too, so file names are compared without regard to letter case, and the message shows the
// spelling of activity 5.
TEST(LibraryCheck, RefusesFilesThatTwoActivitiesWriteAtOnce)
{
    struct Write : CVundArgOf<IHVundDiskWriteArg>
    {
        explicit Write(const char *name) : CVundArgOf(metaOf(false)), name(name) {}
        char *getFileName() override { return rtlCopyText(name); }
        const char *const name;
    };
    static constexpr char refused[] = "1413: Activities 3 and 5 (diskwrite) both write the file Towns::new";
    // With after='3:1,5:2' the two writers hang on different branches of ifaction 7, so at most
    // one runs and the case passes. With 3:1,5:1 they share a branch and are refused. The choice
    // may also sit in ifaction 8, below 7. In the last case 8 needs activity 3 as well, outside
    // the choice that 7 makes, so both writers can run and the case is refused.
    const struct
    {
        // The text of between goes in after activity 3, and that of actions after activity 5, at
        // the end of the last subgraph.
        const char *second, *between, *actions;
        const char *error;
    } cases[] = {
        {"towns::all", "", "", ""},
        {"Towns::new", "", "", refused},
        {"Towns::new", "</Subgraph></Graph><Graph name='graph2'><Subgraph id='6'>", "", ""}, // one after the other
        {"Towns::new", "", "<Activity id='7' kind='ifaction' after='3:1,5:2'/>", ""},
        {"Towns::new", "", "<Activity id='7' kind='ifaction' after='3:1,5:1'/>", refused},
        {"Towns::new", "",
         "<Activity id='7' kind='ifaction' after='8:1'/><Activity id='8' kind='ifaction' after='3:1,5:2'/>", ""},
        {"Towns::new", "",
         "<Activity id='7' kind='ifaction' after='3:1,5:2'/><Activity id='8' kind='ifaction' after='3:1'/>", refused},
    };
    for (auto &[name, between, actions, error] : cases) {
        // If between closes graph1 and opens graph2, the closing tags at the end belong to graph2.
        // Otherwise they close graph1, so the text is well formed either way.
        TestLibrary library("libcheck.so", ("<Graph name='graph1'><Subgraph id='1'><Activity id='2' kind='null'/>"
                                            "<Activity id='3' kind='diskwrite' in='2'/>" +
                                            std::string(between) +
                                            "<Activity id='4' kind='null'/><Activity id='5' kind='diskwrite' in='4'/>" +
                                            actions + "</Subgraph></Graph>")
                                               .c_str());
        for (unsigned id : {2, 4})
            library.helper(id, makeArg<IHVundArg>);
        // These helpers are registered even when the graph has no activity 7 or 8. The first case
        // shows that a spare helper is no error.
        for (unsigned id : {7, 8})
            library.helper(id, makeArg<IHVundIfArg>);
        // The factories cannot capture the loop variables, so the values reach them through
        // statics, which every pass sets again before it loads the library.
        static const char *second;
        static bool hasTwoGraphs;
        second = name;
        // True if the text is not empty, as its first character is then not the terminating zero.
        hasTwoGraphs = *between;
        library.helper(3, []() -> IHVundArg * { return new Write("towns::new"); });
        library.helper(5, []() -> IHVundArg * { return new Write(second); });
        library.process([]() -> IOxtProcess * {
            return hasTwoGraphs ? new CVundProcess({"graph1", "graph2"}) : new CVundProcess({"graph1"});
        });
        EXPECT_EQ(errorOf([&] { loadAlone(*Owned<IQueryDll>(library.load())); }), error) << actions;
    }
}

// Activity 4 reads towns::all while activity 3 replaces it. Positions that reach the result would
// point into the old file, so that is refused. It passes if the read waits for the write, if the
// rows with positions go into the new file itself, or if the rows hold no position.
TEST(LibraryCheck, RefusesPositionsInAFileThatIsBeingReplaced)
{
    static const Owned<IOutputMetaData> placed(createRecordMeta("unsigned4 id; unsigned8 place @fileposition"));
    // The layouts of the read, the result and the write, set anew for every case before the
    // helpers are made.
    static IOutputMetaData *format, *shown, *written;
    struct Read : CVundArgOf<IHVundDiskReadArg>
    {
        Read() : CVundArgOf(format) {}
        char *getFileName() override { return rtlCopyText("Towns::all"); }
    };
    struct Result : CVundArgOf<IHVundWorkUnitWriteArg>
    {
        Result() : CVundArgOf(shown) {}
        int getSequence() override { return 0; }
    };
    struct Write : CVundArgOf<IHVundDiskWriteArg>
    {
        Write() : CVundArgOf(written) {}
        char *getFileName() override { return rtlCopyText("towns::all"); }
    };
    const struct
    {
        IOutputMetaData *format;
        const char *after;
        bool isRefused;
        bool addsToFile = false; // the new file is made from the old one
    } cases[] = {{placed.get(), "", true},
                 {placed.get(), " after='3'", false},
                 {placed.get(), "", false, true},
                 {metaOf(false), "", false}};
    for (const auto &one : cases) {
        format = one.format;
        // Layouts follow the inputs. With addsToFile the writer gets the rows of the read and the
        // result those of activity 2, otherwise the other way round. A mismatch here would be
        // refused for its rows, which is not what this test is about.
        written = one.addsToFile ? format : metaOf(false);
        shown = one.addsToFile ? metaOf(false) : format;
        // The first is the input of the writer 3, the second that of the result 5. With addsToFile
        // they are 4 and 2, so the positions end in the written file.
        const std::string inputs[] = {one.addsToFile ? "4" : "2", one.addsToFile ? "2" : "4"};
        TestLibrary library("libcheck.so", "<Graph name='graph1'><Subgraph id='1'><Activity id='2' kind='null'/>"
                                           "<Activity id='3' kind='diskwrite' in='" +
                                               inputs[0] + "'/><Activity id='4' kind='diskread'" + one.after +
                                               "/><Activity id='5' kind='workunitwrite' in='" + inputs[1] +
                                               "'/></Subgraph></Graph>");
        library.helper(2, makeArg<IHVundArg>).helper(3, []() -> IHVundArg * { return new Write; });
        library.helper(4, []() -> IHVundArg * { return new Read; });
        library.helper(5, []() -> IHVundArg * { return new Result; });
        library.process([]() -> IOxtProcess * { return new CVundProcess({"graph1"}); });
        const std::string error = errorOf([&] { loadAlone(*Owned<IQueryDll>(library.load())); });
        EXPECT_EQ(error.find("Activity 4 reads positions in the old file Towns::all") != error.npos, one.isRefused)
            << error;
        // The search above does not notice a different error, so a case that should pass must also
        // have no error at all.
        EXPECT_EQ(error.empty(), !one.isRefused) << error;
    }
}

// The condition is known only once createSegmentMonitors has run, and that code can crash, never
// end or take much memory. Such a helper yields no finding, and neither the test nor the check may
// go down with it.
TEST(LibraryCheck, TellsConditionsOnFieldsThatDoNotExist)
{
    enum Trouble
    {
        None,
        NoRows, // as canMatchAny says
        Crash,
        NoEnd,
        MuchMemory
    };
    static const char *condition;
    static Trouble trouble;
    struct Read : CVundArgOf<IHVundIndexReadArg>
    {
        Read() : CVundArgOf(metaOf(false)) {}
        char *getFileName() override { return rtlCopyText("towns"); }
        IOutputMetaData *queryDiskRecordSize() override { return metaOf(false); }
        size32_t transform(ARowBuilder &, const void *) override { return 0; }
        // With NoRows the unknown field di is not reported, since the helper says that nothing can
        // match.
        bool canMatchAny() override { return trouble != NoRows; }
        void createSegmentMonitors(IIndexReadContext *out) override
        {
            if (trouble == Crash)
                raise(SIGSEGV);
            // The flag does not change in the loop, so NoEnd stays here for good. It is volatile
            // because the compiler may otherwise assume that a loop without side effects ends, and
            // remove it.
            for (volatile bool isEndless = trouble == NoEnd; isEndless;) {
            }
            // MuchMemory asks for 1 << 30 characters, 1 GiB, and filling them with x makes the
            // memory really used. In the other cases the string is empty.
            const std::string text(trouble == MuchMemory ? size_t(1) << 30 : 0, 'x');
            out->append(FFnone, createFieldFilter(*metaOf(false)->queryTypeInfo(), condition));
        }
    };
    // A wrong field name is an error, but an odd value such as in id=5 6 is not. Of the five cases
    // with di=5, the one whose helper runs through undisturbed reports it.
    const std::tuple<const char *, Trouble, const char *> cases[] = {
        {"id=5", None, ""},
        {"id=", None, ""},
        {"id=5 6", None, ""}, // perhaps because the request has no values
        {"di=5", None, "1413: Activity 2: Field filter: there is no field 'di' in \"unsigned4 id\""},
        {"di=5", NoRows, ""},
        {"di=5", Crash, ""},
        {"di=5", NoEnd, ""},
        {"di=5", MuchMemory, ""},
    };
    TestLibrary library("libcheck.so", R"(<Graph name="graph1"><Subgraph id="1">
        <Activity id="2" kind="indexread"/><Activity id="3" kind="workunitwrite" in="2"/></Subgraph></Graph>)");
    library.helper(2, []() -> IHVundArg * { return new Read; }).helper(3, makeNumberedResult<0>);
    // RUSAGE_CHILDREN counts children that have ended and been waited for. The value is user time
    // in whole seconds, with the fraction cut off.
    const auto getSecondsOfChildren = [] {
        rusage children;
        getrusage(RUSAGE_CHILDREN, &children);
        return children.ru_utime.tv_sec;
    };
    // Children of earlier tests are in the sum as well, so only the difference counts.
    const time_t before = getSecondsOfChildren();
    for (auto &[text, kind, error] : cases) {
        condition = text;
        trouble = kind;
        EXPECT_EQ(errorOf([&] {
                      Owned<IQueryDll> dll(library.load());
                      checkCode(*loadAlone(*dll));
                  }),
                  error);
    }
    EXPECT_LT(getSecondsOfChildren() - before, 2) << "the check of a library that never ends";
}
