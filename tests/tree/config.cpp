/*
 * Tests how a configuration is put together from defaults, a YAML or XML file, environment
 * variables and arguments, and how directories are derived from it. Trees are compared as XML
 * text, so order and spelling count too. Loading also sets the configuration that the directory
 * and expert option functions read, so each test leaves state behind that the fixture has to
 * clear.
 */
#include "platform/tree/config.h"
#include "tests/kit/directory.h"
#include "tests/tree/helpers.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace {

class Configuration : public testing::Test
{
protected:
    // Environment and configuration belong to the whole process, so whatever stayed would reach
    // the next test.
    void TearDown() override
    {
        unsetenv("TREETEST_traceLevel");
        unsetenv("TREETEST_expert__deep");
        unsetenv("TREETEST_empty");
        unsetenv("TREETEST_SECRETS");
        releaseComponentConfig();
    }
    std::string file(const char *name, const char *text)
    {
        std::string path = folder + "/" + name;
        // The stream is a temporary and closes at the end of this statement, so the file is
        // complete when its path is returned.
        std::ofstream(path) << text;
        return path;
    }

    const TestDirectory place;
    // Refers into place and therefore has to be declared after it.
    const std::string &folder = place.path;
};

constexpr char defaults[] = R"(
version: "1.0"
quirn:
  traceLevel: 0
  queueNames: quirn.quirn
  server: false
  nothing: ~
  logging:
    disabled: true
  QuirnFarmProcess:
    - port: 9876
    - port: 9877
  preload: [a, b]
)";

} // namespace

TEST_F(Configuration, LaterSourcesWin)
{
    // Sections are merged and lists replaced: logging keeps disabled and gains level, while the
    // single port 1 takes the place of both default ports.
    std::string more = file("more.yaml", "quirn:\n  traceLevel: 1\n  server: true\n  logging: {level: 5}\n"
                                         "  QuirnFarmProcess:\n    - port: 1\n");
    // The trace level shows the order of the sources: 0 in the defaults, 1 in the file, 2 here and
    // 3 as an argument, which wins.
    setenv("TREETEST_traceLevel", "2", 1);
    // Two underscores separate levels, so this sets deep within expert. The empty variable below
    // sets nothing.
    setenv("TREETEST_expert__deep", "7", 1);
    setenv("TREETEST_empty", "", 1);
    setenv("TREETEST_SECRETS", "/elsewhere", 1); // no option
    std::string configOption = "--config=" + more;
    // Names match whatever their case, dots separate levels, and an option without a value becomes
    // true. The bare word and the program and config options leave nothing in the tree.
    const char *arguments[] = {"--program=x", configOption.c_str(), "--tracelevel=3", "word", "--expert.a.b=1", "--xml",
                               nullptr};
    // The XML file named last does not exist, which is no error.
    Owned<IPropertyTree> config(
        loadConfiguration(defaults, arguments, "quirn", "TREETEST", (folder + "/none.xml").c_str()));
    EXPECT_EQ(
        xmlOf(config.get()),
        R"(<quirn queueNames="quirn.quirn" server="true" traceLevel="3" xml="true">)"
        R"(<logging disabled="true" level="5"/><preload>a</preload><preload>b</preload><QuirnFarmProcess port="1"/>)"
        R"(<expert deep="7"><a b="1"/></expert></quirn>)");
    EXPECT_EQ(config->queryChild("expert")->queryFlags(), unsigned(ipt_caseInsensitive | ipt_liveAttributes));
    // The component configuration is the very tree that was returned, not a copy.
    Owned<IPropertyTree> same(getComponentConfig());
    EXPECT_EQ(same.get(), config.get());
    EXPECT_EQ(getExpertOptionInt("deep", 1), 7);
    EXPECT_EQ(getExpertOptionInt("shallow", 1), 1);

    std::string legacy = file("old.xml", "<Old port='5'/>");
    // Here the old XML file replaces the defaults altogether: only its port is left, under the
    // name of the section.
    config.take(loadConfiguration(defaults, nullptr, "quirn", nullptr, legacy.c_str()));
    EXPECT_EQ(xmlOf(config.get()), R"(<quirn port="5"/>)");
}

TEST_F(Configuration, ErrorsNameTheSource)
{
    // Writes the text to a file, loads it, checks that the message begins with the path of that
    // file and returns the rest. The min() keeps substr() from throwing when the message is
    // shorter than expected.
    auto load = [&](const char *yaml) {
        std::string option = "--config=" + file("bad.yaml", yaml);
        const char *arguments[] = {"program", option.c_str(), nullptr};
        std::string error = errorOf([&] { loadConfiguration(nullptr, arguments, "quirn", nullptr, nullptr); });
        std::string start = "3014: Configuration error in " + folder + "/bad.yaml: ";
        EXPECT_EQ(error.substr(0, start.size()), start);
        return error.substr(std::min(error.size(), start.size()));
    };
    EXPECT_EQ(load("version: \"2.0\"\nquirn: {}\n"), "the version has to be 1.0");
    EXPECT_EQ(load("other: {}\n"), "no section \"quirn\"");
    EXPECT_EQ(load("quirn:\n  a/b: 1\n"), "\"a/b\" is not a valid name of an option");
    // Lines and columns count from 1: column 7 is the inner bracket.
    EXPECT_EQ(load("quirn:\n  a: [[1]]\n"), "line 2, column 7: a list cannot contain a list");
    EXPECT_EQ(load("quirn:\n  a: 1\n b: 2\n"),
              "line 3, column 2: end of map not found. Check this line and the spaces before it");
    // Option names ignore case, so these two lists are the same option.
    EXPECT_EQ(load("quirn:\n  ACL: [{name: a}]\n  b: 1\n  acl: [{name: b}]\n"),
              "line 4, column 3: acl is given twice. Write a single one with what you need of both");
    EXPECT_EQ(load("quirn:\n  Access:\n    - ip: 10.1.2.3\n      ip: 10.1.2.4\n"), // the second lacks its dash
              "line 4, column 7: ip is given twice. Write it once, or begin another entry with \"- \"");
    EXPECT_EQ(load("quirn:\n  b: 1\nquirn:\n  ACL: [{name: b}]\n"),
              "line 3, column 1: quirn is given twice. Write a single one with what you need of both");

    const char *missing[] = {"program", "--config=/nonexistent.yaml", nullptr};
    EXPECT_EQ(errorOf([&] { loadConfiguration(nullptr, missing, "quirn", nullptr, nullptr); }),
              "3014: Configuration error in /nonexistent.yaml: No such file or directory");
}

TEST_F(Configuration, Directories)
{
    const std::string here = std::filesystem::current_path();
    const auto load = [](const char *yaml) {
        // The returned tree is released at once; the directories are read from the configuration
        // that loading has set.
        Owned<IPropertyTree>(loadConfiguration(yaml, nullptr, "quirn", nullptr, nullptr));
    };
    const auto list = [] {
        return getDataDirectory(0) + " " + getDataDirectory(1) + " " + getStoreDirectory() + " " + getQueryDirectory() +
               " " + getSpillDirectory();
    };
    // With no configuration loaded, everything lies below the current directory.
    EXPECT_EQ(list(), here + "/data " + here + "/data2 " + here + "/store " + here + "/queries " + here + "/spill");
    // The placeholders become the section and the name, and the last slash is dropped:
    // /disk/quirn/one. The spill directory is not given and follows the query directory, so it
    // moves to var as well.
    load("quirn:\n  queryDir: var/queries\n  name: one\n  Directories: {data: '/disk/{component}/{instance}/'}\n");
    EXPECT_EQ(list(),
              "/disk/quirn/one " + here + "/data2 " + here + "/store " + here + "/var/queries " + here + "/var/spill");
    // The two older options differ in rank: storeDirectory wins over the store entry, but queryDir
    // loses to the query entry. The data directory is no longer given and returns to its default.
    load("quirn:\n  queryDir: var/queries\n  storeDirectory: /first\n  Environment:\n    Software:\n"
         "      Directories: {data2: /b, store: /second, query: /q, spill: /s, temp: /t}\n");
    EXPECT_EQ(list(), here + "/data /b /first /q /s");
    EXPECT_EQ(getTempDirectory(), "/t");
}

TEST_F(Configuration, TheTemporaryDirectoryIsPrivate)
{
    setenv("TMPDIR", folder.c_str(), 1);
    // Joins only the last part of the returned path to the folder, so the checks below fail if the
    // directory was made elsewhere.
    const std::string own = folder + "/" + std::filesystem::path(getTempDirectory()).filename().string();
    EXPECT_EQ(std::filesystem::status(own).permissions(), std::filesystem::perms(0700));
    std::filesystem::remove(own);
    // Puts a link where the directory was. It leads to an existing directory, yet must be refused.
    std::filesystem::create_symlink("/tmp", own);
    EXPECT_NE(errorOf([&] { getTempDirectory(); }), ""); // someone else's link
    unsetenv("TMPDIR");
}
