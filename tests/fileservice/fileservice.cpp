/*
 * Checks how logical file names lead to local paths or to files known to the store, and what
 * happens when there is no store. The tests open files through one helper that chooses between
 * local and distributed lookup, and compare the path of the first part. Most of this works without
 * a store; only the publishing test connects one, writes an entry there, finds it again and then
 * closes the connection to see the lookups fail.
 */
#include "platform/fileservice/fileservice.h"
#include "tests/store/support.h"
#include <fstream>

namespace {

class FileService : public StoreTest
{
protected:
    FileService()
        : StoreTest("  storage:\n    Plane:\n    - {name: fast, directory: /tmp/fastplane}\n") // never written to
    {
    }
    Owned<ILocalOrDistributedFile> open(const char *name, bool onlyLocal, bool onlyDistributed, AccessMode mode,
                                        const StringArray *clusters = nullptr)
    {
        return Owned<ILocalOrDistributedFile>(
            createLocalOrDistributedFile(name, onlyLocal, onlyDistributed, mode, false, clusters));
    }
    static std::string pathOf(ILocalOrDistributedFile &file)
    {
        // Looks at part 0 only, which is enough to see the directory and the start of the file
        // name.
        RemoteFilename name;
        StringBuffer path;
        return file.getPartFilename(name, 0).getLocalPath(path).text();
    }
};

TEST_F(FileService, WithoutAStoreNothingIsFound)
{
    // Without a connection a lookup gives null, both for a proper name and for one with a slash in
    // it.
    EXPECT_FALSE(Owned<IDistributedFile>(lookupDistributedFile("a::b", AccessMode::read, false)));
    EXPECT_FALSE(Owned<IDistributedFile>(lookupDistributedFile("a::/b", AccessMode::read, false)));
    EXPECT_FALSE(open("a::b", true, false, AccessMode::read));
    EXPECT_FALSE(open((directory + "/missing").c_str(), true, false, AccessMode::read));

    // Scopes lie below the data directory, and what was written there is found again.
    Owned<ILocalOrDistributedFile> written = open("A::b", true, false, AccessMode::writeSequential);
    ASSERT_TRUE(written);
    EXPECT_TRUE(written->isExternal());
    EXPECT_FALSE(written->queryDistributedFile());
    std::string path = pathOf(*written);
    // Searching backwards from position 0 can only match at the start, so this tests a prefix.
    // Whatever follows the name in the path is left open.
    EXPECT_EQ(path.rfind(directory + "/data/a/b", 0), 0u) << path;
    // The stream creates no directories, so the scope directory has to exist before the file is
    // written.
    std::filesystem::create_directories(std::filesystem::path(path).parent_path());
    std::ofstream(path) << "rows";
    Owned<ILocalOrDistributedFile> found = open("a::b", true, false, AccessMode::read);
    ASSERT_TRUE(found);
    EXPECT_TRUE(Owned<IFile>(found->getPartFile(0))->exists());
}

TEST_F(FileService, OutsideNamesBecomeNoPaths)
{
    // Each name has to be refused even for writing: absolute and climbing paths, a scope of two
    // dots, a quote, the empty name and a foreign one.
    for (const char *name : {"/etc/passwd", "../x", "a::..::b", "a b::\"", "", "foreign::other::x"})
        EXPECT_FALSE(open(name, false, true, AccessMode::writeSequential)) << name;
    Owned<ILocalOrDistributedFile> plain = open("name", false, true, AccessMode::writeSequential);
    ASSERT_TRUE(plain);
    EXPECT_FALSE(plain->isExternal()); // so that its publishing fails without the store
    EXPECT_EQ(pathOf(*plain).rfind(directory + "/data/name", 0), 0u) << pathOf(*plain);
}

TEST_F(FileService, NewFilesCanBePublishedAndFound)
{
    ASSERT_TRUE(connectStore());
    StringArray clusters;
    clusters.append("fast");
    Owned<ILocalOrDistributedFile> made = open("scope::file", false, true, AccessMode::writeSequential, &clusters);
    ASSERT_TRUE(made);
    ASSERT_TRUE(made->queryDistributedFile());
    EXPECT_EQ(pathOf(*made).rfind("/tmp/fastplane/scope/file", 0), 0u) << pathOf(*made);
    // Creating a file for writing does not register it, so reading finds nothing until publishAs
    // has run.
    EXPECT_FALSE(open("scope::file", false, true, AccessMode::read));

    made->queryDistributedFile()->publishAs("scope::file");
    // The other spelling shows that names are compared without regard to case.
    Owned<ILocalOrDistributedFile> found = open("Scope::File", false, true, AccessMode::read);
    ASSERT_TRUE(found);
    EXPECT_EQ(pathOf(*found), pathOf(*made));
    StringBuffer directoryFound, maskFound, directoryMade, maskMade;
    EXPECT_STREQ(found->getDirectoryAndMask(directoryFound, maskFound).text(),
                 made->getDirectoryAndMask(directoryMade, maskMade).text());

    // Once the connection is closed, the questions have to fail with an error. An empty answer
    // would look like a file or group that does not exist.
    closedownClientProcess();
    for (const std::function<void()> &ask : std::initializer_list<std::function<void()>>{
             [] { lookupDistributedFile("scope::file", AccessMode::read, false); },
             [] { getGlobalUniqueIds(1, nullptr); }, [] { queryNamedGroupStore().lookup("some group"); }})
        EXPECT_THAT(errorOf(ask), testing::StartsWith("4121")) << "only the store knows";
}

} // namespace
