/*
 * Checks in which order the copies of a file part are offered for reading, and how an array of
 * open files numbers and describes its parts. The first test describes one part with copies on
 * three clusters, sets the preferences for clusters and planes, and compares the hosts in the list
 * it gets back. The second fills arrays by hand and asks them for parts, base positions and
 * identity. The preferences are global state, so they are set anew for each case and emptied at
 * the end.
 */
#include "kzn/kzn/settings.h"
#include "kzn/kznfile/fileioarray.h"
#include "platform/store/planes.h"
#include "platform/tree/config.h"
#include "tests/kznfile/support.h"

static void preferPlanes(const char *names)
{
    const char *argv[] = {"test", nullptr};
    const std::string text = "version: \"1.0\"\nquirn:\n  preferredPlanes: \"" + std::string(names) + "\"\n";
    // Loading has to come before configurePreferredPlanes(), which is handed nothing and so
    // depends on what has been loaded.
    Owned<IPropertyTree>(loadConfiguration(text.c_str(), argv, "quirn", "QUIRN_TEST", "/nonexistent.xml"));
    configurePreferredPlanes();
}

TEST_F(FileCacheTest, ListsTheCopiesOfAPartByPreference)
{
    // Copies 0 and 1 are this cluster's, 2 is another's, 3 to 5 a third one's.
    Owned<IFileDescriptor> file = describe("f", "");
    SocketEndpoint nodes[] = {SocketEndpoint(IpAddress("10.9.1.1"), 0), SocketEndpoint(IpAddress("10.9.1.2"), 0),
                              SocketEndpoint(IpAddress("10.9.1.3"), 0)};
    ClusterPartDiskMapSpec thrice;
    thrice.copies = 3;
    file->addCluster(Owned<IGroup>(createIGroup(3, nodes)).get(), thrice, "third");
    struct Case
    {
        const char *from;
        bool include;
        std::map<std::string, int> preferred;
        const char *hosts, *planes = "";
    };
    for (const Case &c : {Case{"here", false, {}, "10.9.1.1 10.9.1.2 10.9.0.3"},
                          {"here", true, {}, "10.9.0.2"},
                          {nullptr, false, {{"there", 20}, {"third", 10}}, "10.9.0.2 10.9.0.3 10.9.1.1 10.9.1.2"},
                          {"here", false, {{"third", -1}}, "10.9.0.3"},
                          {nullptr, false, {}, "10.9.1.1 10.9.1.2 10.9.0.3 10.9.0.2", "third"}}) {
        preferredClusters = c.preferred;
        preferPlanes(c.planes);
        StringArray locations;
        appendRemoteLocations(*file->queryPartAt(0), locations, pathOf("f.1").c_str(), c.from, c.include);
        std::string hosts;
        for (unsigned i = 0; i < locations.length(); ++i) {
            std::string location = locations.item(i);
            hosts += (i ? " " : "") + location.substr(2, location.find('/', 2) - 2);
        }
        EXPECT_EQ(hosts, c.hosts);
    }
    preferredClusters.clear();
    preferPlanes("");
}

TEST_F(FileCacheTest, AnArrayNumbersThePartsOfItsChannel)
{
    write("f.1", "text");
    Owned<IFileDescriptor> file = describe("f", "text");
    Owned<ILazyFileIO> part = find(*file);
    CFileIOArray array, same;
    // The missing file still takes number 1, which makes the next one part 2. Number 0 is valid
    // but holds no file.
    array.addFile(nullptr, 0, 0, "f", 0);
    array.addFile(part.getLink(), 40, 0, "f", 5);
    same.addFile(part.getLink(), 0, 0, "f", 0);
    offset_t base;
    EXPECT_EQ(Owned<IFileIO>(array.getFilePart(2, base)).get(), part.get());
    EXPECT_EQ(base, 40u);
    EXPECT_EQ(array.getFilePart(0, base), nullptr);
    EXPECT_EQ(errorOf([&] { array.getFilePart(3, base); }), "1410: getFilePart requested invalid part 3");
    // The 4 is the length of "text" in bytes, not a number of parts.
    EXPECT_EQ(array.size(), 4u);
    EXPECT_EQ(array.numValid(), 1u);
    StringBuffer id, sameId;
    // The arrays differ in the missing part, the base and the crc, so none of these may enter the
    // id.
    EXPECT_STREQ(array.getId(id).text(), same.getId(sameId).text());
    EXPECT_EQ(array.queryActualFormatCrc(), 5);
    EXPECT_TRUE(array.allFormatsMatch());
    // A crc of 7 beside 5 is a mismatch, whereas the 0 of the missing file was not held against
    // the 5.
    array.addFile(part.getLink(), 0, 1, "g", 7);
    EXPECT_FALSE(array.allFormatsMatch());
}
