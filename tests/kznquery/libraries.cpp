/*
 * These tests load compiled query libraries by name from a temporary directory, and check which
 * ones are shared, refused or tried again. The fixture points the global query directory at that
 * place for the length of a test. Some libraries are compiled from source, others are made by the
 * test kit, and the checks on workunits need only a few attributes of XML. Failures are compared
 * by their text, where an empty text means success.
 */
#include "kzn/kzn/settings.h"
#include "kzn/kzncontext/servercontext.h"
#include "kzn/kznplan/logger.h"
#include "platform/workunit/workunit.h"
#include "tests/kit/directory.h"
#include "tests/kit/library.h"
#include "tests/loader/library.h"

#include <thread>

namespace fs = std::filesystem;

namespace {

class Libraries : public testing::Test
{
protected:
    // The query directory is global, so it is set anew for each test and emptied afterwards;
    // otherwise the next test would look into a directory of this one.
    void SetUp() override
    {
        queryDirectory.clear();
        queryDirectory.append(directory.c_str()).append('/');
    }
    void TearDown() override { queryDirectory.clear(); }
    // It has to stand before directory, whose initial value is read from it: members are
    // initialized in the order of their declaration.
    const TestDirectory place;
    const fs::path directory = place.path;
};

// Gives the message of the exception, or an empty string if the library loads. The library is
// released again at once, so only the outcome is left.
std::string errorOfLoading(const char *name)
{
    return errorOf([name] { Owned<IQueryDll> library(createQueryDll(name)); });
}

} // namespace

TEST_F(Libraries, TheExampleLoadsOnceForAllAndIsChecked)
{
    fs::path root = projectRoot();
    // The compiler searches this path for headers. The variable stays set for the process, also
    // after this test.
    setenv("CPLUS_INCLUDE_PATH", (root / "platform/loader").c_str(), true);
    compileQueryLibrary(directory, "people", nullptr, readFile(root / "queries/people/people.cpp"));

    constexpr unsigned numThreads = 8;
    Owned<IQueryDll> loaded[numThreads];
    std::vector<std::thread> threads;
    // The capture refers to the element of the array and not to the loop variable, so each thread
    // fills a slot of its own and needs no lock.
    for (auto &library : loaded)
        threads.emplace_back([&library] { library.take(createQueryDll("libpeople.so")); });
    // All threads have to end before the slots are compared, as they write to them until then.
    for (auto &thread : threads)
        thread.join();
    for (auto &library : loaded)
        EXPECT_EQ(library.get(), loaded[0].get());

    EXPECT_EQ(checkWorkunitVersionConsistency(loaded[0].get()), CurrentHelperVersion);
    ASSERT_TRUE(loaded[0]->getFactory("fAc2"));
    EXPECT_FALSE(loaded[0]->getFactory("fAc4"));
    EXPECT_EQ(loaded[0]->queryWorkUnit()->numGraphs(GraphTypeActivities), 1u);

    // The workunit inside a library leads back to the library that is already loaded, not to a
    // second copy.
    Owned<IQueryDll> ofWorkunit(createWuQueryDll(loaded[0]->queryWorkUnit()));
    EXPECT_EQ(ofWorkunit.get(), loaded[0].get());

    // The run gets a workunit of its own, made from the tree of the library, and its results are
    // read from there once the context is gone.
    Owned<IWorkUnit> run(createLocalWorkUnit(loaded[0]->queryWorkUnit()->getTree()));
    Owned<IQueryFactory> query(createServerQueryFactoryFromWu(run.get(), nullptr));
    StringContextLogger logctx("people");
    Owned<IQuirnServerContext> context(query->createContext(run.get(), logctx));
    context->process();
    context->done(false);
    context.clear();
    Owned<IWorkUnitResult> people(run->getResult("People", 0));
    ASSERT_TRUE(people);
    EXPECT_EQ(people->getTotalRows(), 3u);
}

/// Also if the data of a query is in an XML file that is called as its source.
TEST_F(Libraries, HaveOneListOfSteps)
{
    setenv("CPLUS_INCLUDE_PATH", (projectRoot() / "platform/loader").c_str(), true);
    // This XML file lies beside the source and is there before compiling. Its root is not Query,
    // so it counts as data and the library still loads.
    writeFile(directory / "query.o.xml", "<words><word>tea</word></words>");
    compileQueryLibrary(
        directory, "words", nullptr,
        "#include <querylib.h>\nstatic const RowFormat word(\"string word\");\n"
        "struct Old : CVundArgOf<IHVundFilterArg> { bool accepts(const void *) override { return 1; } };\n"
        "QUIRN_QUERY { STEPS(RequestRows(word, \"words\"), QueryResult(\"Words\")); };");
    EXPECT_EQ(errorOfLoading("libwords.so"), "");
    // The step that embeds the query is repeated by hand on the files the compilation left, so
    // that its messages can be read.
    EmbedRequest again{"words", directory / "query.o.cpp", {}, {}, directory / "embedded"};
    again.object = directory / "query.o";
    again.sources = directory / "query.o.code";
    writeFile(again.sources, "# 1 \"" + again.description + "\"\n" + readFile(again.description));
    EXPECT_THAT(embedQuery(again), testing::HasSubstr("query.o.cpp:3: warning: no step uses Old."));
    // Now the root is Query, so the file is a second list of steps beside the QUIRN_QUERY, and
    // embedding is refused.
    writeFile(directory / "query.o.xml", "<Query/>");
    EXPECT_THAT(embedQuery(again), testing::HasSubstr("query.o.cpp has a QUIRN_QUERY. Remove one of the two"));
}

TEST_F(Libraries, FilesOfOthersAreKeptAndMissingLibrariesTriedAgain)
{
    // A file that is no library must be refused without being changed or removed.
    writeFile(directory / "notes.txt", "no library at all");
    EXPECT_THAT(errorOfLoading("notes.txt"), testing::StartsWith("4161: "));
    EXPECT_EQ(readFile(directory / "notes.txt"), "no library at all");
    EXPECT_EQ(errorOfLoading("libsales.so"), "4165: Query library libsales.so not found");

    // The same name failed just above, so this loads only if the failure is not remembered.
    TestLibrary sales("libsales.so", "");
    EXPECT_EQ(errorOfLoading("libsales.so"), "");
}

TEST_F(Libraries, NamesAreNoPaths)
{
    fs::create_directory(directory / "other");
    for (const char *name : {"../libx.so", "other/libx.so", "/tmp/libx.so", ".."}) {
        fs::path file = directory / name;
        // True only for other/libx.so. An absolute name replaces the directory when joined, the
        // first name starts with a dot, and the last has another file name, so nothing is written
        // outside the directory.
        bool isFile = file.filename() == "libx.so" && file != "/tmp/libx.so" && *name != '.';
        if (isFile)
            writeFile(file, "kept");
        EXPECT_EQ(errorOfLoading(name), std::string("4164: Invalid query library name ") + name);
        EXPECT_TRUE(!isFile || fs::exists(file));
    }
}

TEST_F(Libraries, WorkunitsWithoutALibrary)
{
    // The codeVersion is the whole difference between the two: with it the workunit counts as
    // compiled but lacks its library, without it as never compiled.
    Owned<IWorkUnit> compiled(createLocalWorkUnit("<WorkUnit id='W1' codeVersion='655'/>"));
    Owned<IWorkUnit> fresh(createLocalWorkUnit("<WorkUnit id='W2'/>"));
    EXPECT_EQ(errorOf([&] { createWuQueryDll(compiled.get()); }),
              "1464: Attempting to load workunit W1 with no associated dll");
    EXPECT_EQ(errorOf([&] { createWuQueryDll(fresh.get()); }),
              "1464: Attempting to load workunit W2 that hasn't been compiled");
    EXPECT_THAT(errorOf([&] { queryQuirnDllServer().getEntry("x"); }), testing::StartsWith("1413: Internal Error at "));
}

// Both ends of 650..655 are accepted and their neighbours refused. The build counts as well: with
// version 652, build 7.12.18 is refused and 7.12.19 is not, while 651 passes with 7.12.5.
TEST_F(Libraries, HelperVersions)
{
    struct
    {
        const char *version, *build, *error;
    } cases[] = {
        {"0", "", "hasn't been compiled"},
        {"649", "", "version 649, this quirn requires version 650..655"},
        {"650", "", ""},
        {"655", "", ""},
        {"656", "", "version 656, this quirn requires version 650..655"},
        {"652", "build_7.12.18-1", "oxtcc version build_7.12.18-1 which is not compatible"},
        {"652", "build_7.12.19-1", ""},
        {"652", "build_8.0.1[7.12.5]", ""},
        {"651", "build_7.12.5", ""},
    };
    for (auto &test : cases) {
        std::string xml =
            std::string("<WorkUnit id='W' codeVersion='") + test.version + "' buildVersion='" + test.build + "'/>";
        Owned<IWorkUnit> workunit(createLocalWorkUnit(xml.c_str()));
        std::string error = errorOf([&] { checkWorkunitVersionConsistency(workunit.get()); });
        // This is the real check for the accepted cases, since an empty text is found in any
        // message.
        EXPECT_EQ(error.empty(), !*test.error) << error;
        EXPECT_THAT(error, testing::HasSubstr(test.error));
    }

    TestLibrary other("libother.so", "");
    // 650 alone would be in range. It is refused because the helpers in the library were compiled
    // for 655, and the two have to agree.
    other.set("@codeVersion", "650");
    Owned<IQueryDll> library(other.load());
    EXPECT_EQ(errorOf([&] { checkWorkunitVersionConsistency(library.get()); }),
              "1411: Inconsistent interface versions.  Workunit was created using oxtcc for version 650, but the c++ "
              "compiler used version 655");
}
