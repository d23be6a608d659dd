// Libraries that are published on one node and fetched by another.
#include "tests/kit/published.h"
#include "platform/loader/dllserver.h"
#include "platform/loader/embed.h"
#include "platform/loader/publish.h"
#include "platform/tree/xml.h"
#include "platform/workunit/queryregistry.h"
#include "platform/workunit/workunit.h"
#include "tests/loader/library.h"
#include "tests/store/support.h"

using namespace std::string_literals;
using Published = StoreTest;

TEST_F(Published, LibrariesAreFetchedByNameAndChecked)
{
    ASSERT_TRUE(connectStore());
    std::filesystem::path published = directory + "/published", local = directory + "/local";
    std::filesystem::create_directories(published);
    std::filesystem::create_directories(local);
    compileQueryLibrary(published, "sales", "<Query><Option name='a' value='1'/><Graph name='graph1'/></Query>");

    StringBuffer name;
    publishLibrary(name, (published / "libsales.so").c_str(), "main", "Sales", "ann");
    EXPECT_THAT(name.text(), testing::MatchesRegex("libsales-[0-9a-f]{8}.so"));
    Owned<IPropertyTree> query(resolveQueryAlias("main", "sales"));
    ASSERT_TRUE(query);
    EXPECT_STREQ(query->queryAttribute("@dll"), name.text());

    Owned<IConstWorkUnit> stored(Owned<IWorkUnitFactory>(getWorkUnitFactory())->open(query->queryAttribute("@wuid")));
    EXPECT_EQ(stored->numGraphs(GraphTypeActivities), 1u);

    StringBuffer again;
    publishLibrary(again, (published / "libsales.so").c_str(), "main", "Sales", "ann");
    Owned<IPropertyTree> same(resolveQueryAlias("main", "sales"));
    EXPECT_STREQ(same->queryAttribute("@wuid"), query->queryAttribute("@wuid")) << "one workunit for one library";

    initDllServer(local.c_str());
    IDllServer &server = queryDllServer();
    EXPECT_TRUE(server.isAvailable(name.text()));
    Owned<ILoadedDllEntry> entry(server.loadDll(name.text(), DllLocationDirectory));
    EXPECT_EQ(entry->queryPath(), local / name.text());
    EXPECT_TRUE(containsEmbeddedWorkUnit(entry.get()));
    entry.clear();

    std::filesystem::resize_file(local / name.text(), 1000);
    std::ofstream(local / "notes.txt") << "mine";
    EXPECT_TRUE(refetchDll(name.text()));
    EXPECT_FALSE(refetchDll("notes.txt"));
    EXPECT_EQ(std::filesystem::file_size(local / "notes.txt"), 4u);
    std::filesystem::remove(local / "notes.txt");
    entry.take(server.loadDll(name.text(), DllLocationDirectory));
    entry.clear();

    server.removeDll(name.text(), true, false);
    EXPECT_FALSE(std::filesystem::exists(local / name.text()));
    EXPECT_FALSE(server.isAvailable(name.text()));

    if (queryPostgres())
        return; // which has the library itself
    server.registerDll("libother.so", "query", (published / "libsales.so").c_str());
    std::filesystem::resize_file(published / "libsales.so", 1000);
    EXPECT_THAT(errorOf([&] { server.ensureAvailable("libother.so", DllLocationDirectory); }),
                testing::StartsWith("4161:"));
    EXPECT_TRUE(std::filesystem::is_empty(local));
}

TEST_F(Published, LibrariesThatNothingNamesGoAway)
{
    ASSERT_TRUE(connectStore());
    const std::filesystem::path published = directory + "/published", local = directory + "/local";
    std::filesystem::create_directories(published);
    std::filesystem::create_directories(local);
    initDllServer(local.c_str());
    static StringBuffer old, latest;
    for (StringBuffer *name : {&old, &latest}) {
        const std::string number = name == &old ? "1" : "2";
        compileQueryLibrary(published, "sales", ("<Query><Option name='a' value='" + number + "'/></Query>").c_str());
        name->clear();
        publishLibrary(*name, (published / "libsales.so").c_str(), "main", "sales", "ann");
        queryDllServer().ensureAvailable(name->text(), DllLocationDirectory);
    }
    std::ofstream(local / "libmine.so") << "mine";
    EXPECT_EQ(findOriginalName(published / latest.text()), "libsales.so");
    EXPECT_EQ(findOriginalName(published / "libsales.so"), "");

    removeFetchedDlls([](const char *name) { return !strcmp(latest.text(), name); });
    EXPECT_FALSE(std::filesystem::exists(local / old.text()));
    EXPECT_TRUE(std::filesystem::exists(local / latest.text()));
    EXPECT_TRUE(std::filesystem::exists(local / "libmine.so"));

    removeUnusedLibraries();
    EXPECT_TRUE(queryDllServer().isAvailable(old.text())) << "somebody may still ask for it";
    {
        const std::string path = "Dlls/Dll[@name='" + std::string(old.text()) + "']";
        Owned<IRemoteConnection> entry(querySDS().connect(path.c_str(), 0, StoreModeWrite, 5000));
        entry->queryTree()->writeInt64("@unusedSince", entry->queryTree()->readInt64("@unusedSince") - 2 * 24 * 3600);
        entry->commit();
    }
    removeUnusedLibraries();
    EXPECT_FALSE(queryDllServer().isAvailable(old.text()));
    EXPECT_TRUE(queryDllServer().isAvailable(latest.text()));
    EXPECT_FALSE(std::filesystem::exists(published / old.text()));
    EXPECT_TRUE(std::filesystem::exists(published / latest.text()));
}

TEST_F(Published, PackageMapsReplaceThoseOfTheirName)
{
    ASSERT_TRUE(connectStore());
    const std::string file = directory + "/map.xml";
    for (const char *package : {"old", "new"}) {
        std::ofstream(file) << "<PackageMap><Package id='" << package << "'/></PackageMap>";
        publishPackageMap(*Owned<IPropertyTree>(readPackageMap(file.c_str())), "main", "it's");
    }
    Owned<IRemoteConnection> maps(querySDS().connect("PackageMaps", 0, StoreModeNone, 5000));
    StringBuffer text;
    toXML(maps->queryTree(), text, 0, ptw_oneLine);
    EXPECT_STREQ(text.text(),
                 "<PackageMaps><PackageMap id=\"it&apos;s\"><Package id=\"new\"/></PackageMap></PackageMaps>");
    Owned<IRemoteConnection> sets(querySDS().connect("PackageSets", 0, StoreModeNone, 5000));
    text.clear();
    toXML(sets->queryTree(), text, 0, ptw_oneLine);
    EXPECT_STREQ(text.text(), "<PackageSets><PackageSet id=\"main\"><PackageMap id=\"it&apos;s\" querySet=\"main\"/>"
                              "</PackageSet></PackageSets>");
    for (const char *other : {"<Other/>", "title,author"}) {
        std::ofstream(file) << other;
        EXPECT_THAT(errorOf([&] { Owned<IPropertyTree>(readPackageMap(file.c_str())); }),
                    testing::HasSubstr(file + " is not a package map"));
    }
}
