#include "platform/core/containers.h"
#include "platform/loader/dllserver.h"
#include "platform/loader/embed.h"
#include "platform/loader/owncode.h"
#include "platform/loader/plugins.h"
#include "platform/tree/tree.h"
#include "platform/workunit/workunit.h"
#include "tests/kit/directory.h"
#include "tests/kit/errors.h"
#include "tests/loader/library.h"

#include <filesystem>
#include <functional>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::StartsWith;

namespace {
/// Real libraries, compiled once for all tests.
class Libraries : public testing::Test
{
protected:
    static void SetUpTestSuite()
    {
        char name[] = "/tmp/quirn-loader-XXXXXX";
        directory = mkdtemp(name);
        writeFile(directory / "sales.xml", "<Query><Option name='a' value='1'/></Query>");
        writeFile(directory / "first.bin", std::string("x\0y", 3));
        writeFile(directory / "empty.bin", "");
        writeFile(directory / "page.html", "<p>");
        embedQuery({"sales",
                    directory / "sales.xml",
                    {directory / "first.bin", directory / "empty.bin"},
                    {{"PAGES", directory / "page.html"}},
                    directory / "out"});
        compile("libsales.so", readFile(directory / "out" / "resources.cpp") + "extern \"C\" int mine() { return 7; }");
    }
    static void TearDownTestSuite() { fs::remove_all(directory); }

    static std::string compile(const char *library, const std::string &code)
    {
        compileLibrary(directory / library, code);
        return directory / library;
    }
    static ILoadedDllEntry *open(const fs::path &path) { return createDllEntry(path.c_str()); }
    static std::string openFailure(const fs::path &path)
    {
        return errorOf([&] { Owned<ILoadedDllEntry> entry(open(path)); });
    }

    static inline fs::path directory;
};
} // namespace

TEST_F(Libraries, HoldCodeAndResources)
{
    Owned<ILoadedDllEntry> entry(open(directory / "libsales.so"));
    EXPECT_STREQ(entry->queryName(), "libsales.so");
    auto mine = reinterpret_cast<int (*)()>(entry->getEntry("mine"));
    ASSERT_TRUE(mine);
    EXPECT_EQ(mine(), 7);
    EXPECT_EQ(entry->getEntry("malloc"), nullptr); // another library's

    size_t length;
    const void *data;
    ASSERT_TRUE(entry->getResource(length, data, "DATA", 1));
    EXPECT_EQ(std::string(static_cast<const char *>(data), length), std::string("x\0y", 3));
    EXPECT_STREQ(entry->loadResource(2), "");
    EXPECT_EQ(entry->loadResource(3), nullptr);

    EXPECT_TRUE(containsEmbeddedWorkUnit(entry.get()));
    EXPECT_FALSE(containsEmbeddedWorkUnit(nullptr));
    Owned<IWorkUnit> wu(createLocalWorkUnit(entry.get()));
    EXPECT_STREQ(wu->queryId(), "sales");
    EXPECT_STREQ(wu->queryLibraryName(), "libsales.so");
    EXPECT_EQ(wu->getOptionInt("a", 0), 1);
}

TEST_F(Libraries, WriteTheirManifestFilesIntoAPrivateDirectory)
{
    Owned<ILoadedDllEntry> entry(open(directory / "libsales.so"));
    StringArray files;
    EXPECT_FALSE(entry->getManifestFiles("OTHER", "q1", directory.c_str(), files));
    EXPECT_TRUE(entry->getManifestFiles("PAGES", "q1", directory.c_str(), files));
    EXPECT_TRUE(entry->getManifestFiles("PAGES", "q1", directory.c_str(), files));
    ASSERT_EQ(files.length(), 2u);
    fs::path file = files.item(0);
    EXPECT_EQ(file, directory / "q1" / "page.html");
    EXPECT_EQ(readFile(file), "<p>");
    EXPECT_EQ(fs::status(file).permissions(), fs::perms(0600));
    EXPECT_EQ(fs::status(file.parent_path()).permissions(), fs::perms(0700));
    EXPECT_THAT(errorOf([&] { entry->getManifestFiles("PAGES", "../q1", directory.c_str(), files); }),
                StartsWith("4163: "));
}

TEST_F(Libraries, DamagedFilesAreToldFromThoseThatLackSomething)
{
    std::string whole = readFile(directory / "libsales.so");
    std::string otherMachine = whole;
    otherMachine[18] = 8; // MIPS
    std::string farSection = whole;
    farSection[40 + 5] = 1; // the section table lies behind the end
    struct
    {
        const char *name;
        std::string bytes;
    } cases[] = {{"empty", ""},
                 {"text", "#!/bin/sh\nexit 0\n# and some more to be long enough for a head of sixty-four bytes"},
                 {"head", whole.substr(0, 64)},
                 {"half", whole.substr(0, whole.size() / 2)},
                 {"nearly", whole.substr(0, whole.size() - 1)},
                 {"section", farSection}};
    for (const auto &c : cases) {
        writeFile(directory / "damaged.so", c.bytes);
        try {
            Owned<ILoadedDllEntry> entry(open(directory / "damaged.so"));
            ADD_FAILURE() << c.name;
        } catch (IException *e) {
            Owned<IException> failure(e);
            EXPECT_TRUE(dynamic_cast<ICorruptDllException *>(e)) << c.name;
            EXPECT_EQ(e->errorCode(), 4161) << c.name;
        }
    }

    writeFile(directory / "other.so", otherMachine);
    EXPECT_THAT(openFailure(directory / "other.so"), HasSubstr("was built for another kind of processor"));
    EXPECT_THAT(openFailure(directory / "missing.so"), HasSubstr("Cannot open query library"));
    EXPECT_THAT(openFailure(directory), HasSubstr("Cannot open query library"));
    EXPECT_THAT(
        openFailure(compile("libneedy.so", libraryHead() + "void elsewhere(); extern \"C\" void f() { elsewhere(); }")),
        StartsWith("4162: Cannot load query library libneedy.so: "));
}

TEST_F(Libraries, ThoseOfOtherInterfacesAreNotOpened)
{
    const std::string deadly = "#include <cstdlib>\nstatic const int opened = (abort(), 0);";
    for (const std::string interface :
         {"Quirn interface 0, version 1.0.0", "Quirn interface 10, version 1.0.0", "Quirn interface 1, version 10.0.0"})
        EXPECT_EQ(openFailure(compile("libold.so", libraryHead(interface) + deadly)),
                  "1411: Query library libold.so was built for another version of Quirn: build the query again and "
                  "publish it");
    EXPECT_EQ(openFailure(compile("libplain.so", deadly)), "4162: libplain.so is a shared library, but has no query");
}

TEST_F(Libraries, StaticObjectsMayFail)
{
    const std::string code = R"(
#include <cstdlib>
#include <new>
#include <stdexcept>
#include <string>
struct Object
{
    explicit Object(const char *fault)
    {
        if (fault == std::string("memory"))
            throw std::bad_alloc();
        if (*fault)
            throw std::runtime_error(fault);
        note("made ");
    }
    ~Object() { note("ended "); }
    static void note(const char *what) { setenv("STATIC_OBJECTS", (std::string(getenv("STATIC_OBJECTS")) + what).c_str(), 1); }
};
static const Object first(""), second(FAULT), third("");
)";
    struct
    {
        const char *fault, *error, *objects;
    } cases[] = {
        {"", "", "made made made ended ended ended "},
        {"no luck", "4162: Cannot load query library libstatic.so: no luck", "made ended "},
        {"memory", "1412: Out of memory", "made ended "},
    };
    for (const auto &c : cases) {
        setenv("STATIC_OBJECTS", "", 1);
        compile("libstatic.so", libraryHead() + "#define FAULT \"" + c.fault + "\"" + code);
        // In a thread, as the next one could not open anything if the system's lock were still taken
        std::thread([&] { EXPECT_EQ(openFailure(directory / "libstatic.so"), c.error); }).join();
        EXPECT_STREQ(getenv("STATIC_OBJECTS"), c.objects) << c.fault;
    }
}

TEST_F(Libraries, BrokenResourceTablesAreDamage)
{
    const std::string head = libraryHead() + "static const byte text[] = \"abc\";\n"
                                             "extern \"C\" const QueryResource quirnQueryResources[] = {";
    const char *tables[] = {
        "{1, \"DATA\", nullptr, text + 3, text}, {}};",           // ends before it begins
        "{1, \"DATA\", nullptr, text, text + 2}, {}};",           // no zero byte behind it
        "{1, \"DATA\", nullptr, nullptr, nullptr}, {}};",         // outside
        "{1, \"DATA\", (const char *)8, text, text + 3}, {}};",   // a name outside
        "{1, \"DATA\", nullptr, text, text + (1ll << 40)}, {}};", // far too long
    };
    int number = 0;
    for (const char *table : tables) {
        std::string library = "libbroken" + std::to_string(number++) + ".so";
        EXPECT_THAT(openFailure(compile(library.c_str(), head + table)), StartsWith("4161: ")) << table;
    }
}

TEST_F(Libraries, ServerOpensPlainNamesAndAllowedPathsAlone)
{
    initDllServer(directory.c_str());
    IDllServer &server = queryDllServer();
    Owned<ILoadedDllEntry> entry(server.loadDll("libsales.so", DllLocationDirectory));
    EXPECT_STREQ(entry->queryName(), "libsales.so");
    EXPECT_TRUE(server.isAvailable("libsales.so"));
    EXPECT_FALSE(server.isAvailable("libother.so"));

    std::string path = directory / "libsales.so";
    auto failure = [&](const char *name) {
        return errorOf([&] { Owned<ILoadedDllEntry> entry(server.loadDll(name, DllLocationAnywhere)); });
    };
    EXPECT_THAT(failure("libother.so"), StartsWith("4165: "));
    for (const char *name : {path.c_str(), "../libsales.so", ".hidden", "a..b", ""})
        EXPECT_THAT(failure(name), StartsWith("4164: ")) << name;
    allowDllPath(path.c_str());
    entry.take(server.loadDll(path.c_str(), DllLocationAnywhere));
    EXPECT_STREQ(entry->queryName(), path.c_str());

    registerBuiltinDll("builtin", entry.get());
    Owned<ILoadedDllEntry> builtin(server.loadDll("builtin", DllLocationAnywhere));
    EXPECT_EQ(builtin.get(), entry.get());
    registerBuiltinDll("builtin", nullptr);
    EXPECT_THAT(failure("builtin"), StartsWith("4165: "));
}

TEST_F(Libraries, TheProgramIsALibraryOfItsOwn)
{
    for (std::string name : {std::string(program_invocation_name), std::string("test_loader")}) {
        Owned<ILoadedDllEntry> program(createExeDllEntry(name.c_str()));
        EXPECT_STREQ(program->queryName(), name.c_str());
        EXPECT_FALSE(containsEmbeddedWorkUnit(program.get()));
        EXPECT_EQ(createLocalWorkUnit(program.get()), nullptr);
    }
    Owned<ILoadedDllEntry> library(createExeDllEntry((directory / "libsales.so").c_str()));
    EXPECT_TRUE(containsEmbeddedWorkUnit(library.get()));
}

TEST_F(Libraries, PluginsThatFailAreSkipped)
{
    fs::path plugins = directory / "plugins";
    fs::create_directory(plugins);
    const char *start = "extern \"C\" bool quirnPluginStart(const void *) ";
    compile("plugins/a.so", std::string(start) + "{ return false; }");
    compile("plugins/b.so", std::string(start) + "{ return true; }");
    writeFile(plugins / "c.so", "no plug-in");
    Owned<SafePluginMap> map(new SafePluginMap(nullptr, false));
    std::string list = "/no/such/directory:" + plugins.string();
    map->loadFromList(list.c_str());
    EXPECT_TRUE(map->loadNamed(list.c_str(), "b.so"));
    for (const char *name : {"a.so", "c.so", "d.so"})
        EXPECT_FALSE(map->loadNamed(list.c_str(), name)) << name;

    StringBuffer path("x");
    getAdditionalPluginsPath(path, directory.c_str());
    EXPECT_STREQ(path.text(), ("x:" + plugins.string()).c_str());
}

/// Data is made again when this changes.
TEST(OwnCode, IsWhatTheCompilerReadsOfItsAuthor)
{
    TestDirectory directory;
    for (const char *folder : {"platform", "platform/loader", "queries", "queries/one"})
        std::filesystem::create_directory(directory / folder);
    writeFile(directory / "platform/loader/querylib.h", "#pragma once\nint engine;\n#define ENGINE 1\n");
    fs::create_directory_symlink(projectRoot() / "platform/loader/tools", directory / "platform/loader/tools");
    writeFile(directory / "queries/names.h", "#define NAMES \"a  //b\" // 2 blanks\n");
    writeFile(directory / "queries/one/one.h",
              "  #include \"../names.h\"\n/* no code */\n#if ENGINE\nint one;\n#endif\n");
    const std::string source = directory / "queries/one/one.cpp",
                      head = "#include <querylib.h>\n#include <cstddef>\n#include \"one.h\"\n";
    // GCC translates its warnings. This compiler leaves them out instead.
    writeFile(directory / "c++", "[ -z \"$LANGUAGE\" ] || set -- \"$@\" -w\nexec c++ \"$@\"\n");
    const auto compile = [&](const std::string &code, const std::string &options) {
        writeFile(source, head + code);
        const std::string loader = directory / "platform/loader";
        return system(("LANGUAGE=de " + loader + "/tools/compile-query sh " + directory.path + "/c++ -Wall " + options +
                       " -I" + directory.path + " -I" + loader + " -o " + source + ".o -c " + source)
                          .c_str()) == 0;
    };
    const auto read = [&](const std::string &code, const std::string &options) {
        EXPECT_TRUE(compile(code, options));
        return OwnCode(readFile(source + ".o.code"), directory.path).getText();
    };
    const std::string code = "#if 0\nint two;\n#endif\nint c = TOWN;\nchar d[] = NAMES R\"(e\n\n\nf)\";\n";
    const std::string text = read(code, "-DTOWN=7");
    EXPECT_EQ(text, "int one;\nint c = 7;\nchar d[] = \"a  //b\" R\"(e\n\n\nf)\";\n");
    EXPECT_EQ(read("// A note\n\n" + code + "/* and\n\nanother */\n", "-DTOWN=7"), text);
    EXPECT_NE(read(code, "-DTOWN=8"), text);

    EXPECT_TRUE(
        compile("enum class E { a, b };\nint f(E e) { switch (e) { case E::a: return 1; case E::b: return 2; } }", ""));
    EXPECT_FALSE(compile("int f(int n) { n + 1; }", "")) << "calls of it would end the node";
}
