/*
 * Checks logical names, file descriptors, the directory of published files, node groups and
 * storage planes against the store of the test fixture. Descriptors are built from XML or by hand,
 * asked for the paths of their parts, and published through the process-wide directory, whose
 * lookups then read back what was written. Removal and replacement are judged by which files
 * remain on disk. Some tests write entries straight into the store, and these must be committed
 * before the code under test looks for them. Others change the configuration or disconnect and go
 * on, so the order of their steps matters.
 */
#include "platform/store/catalogue.h"
#include "platform/io/file.h"
#include "platform/store/backend.h"
#include "platform/store/filemark.h"
#include "platform/store/planes.h"
#include "platform/store/storeplace.h"
#include "platform/tree/xml.h"
#include "support.h"
#include <fstream>

namespace {

class Catalogue : public StoreTest
{
protected:
    // Later tests rely on these values: the hosts serve parts in the order given, the directory
    // starts their paths, and 64 KB is read back as 65536 bytes.
    Catalogue()
        : StoreTest(
              "  storage:\n    Plane:\n"
              "      - {name: fast, directory: /srv/fast, hosts: \"127.0.0.2,127.0.0.3\", blockedRandomIOKB: 64}\n")
    {
    }
    // A failed assertion here is fatal, so the test body does not run without a store. One test
    // also calls this directly to connect a second time.
    void SetUp() override { ASSERT_TRUE(connectStore()); }

    // The caller owns the result and wraps it in Owned. It is null for an unknown name, while a
    // restricted file makes the lookup throw unless privileged is set.
    static IDistributedFile *lookup(const char *name, bool privileged = false, AccessMode mode = AccessMode::read)
    {
        CDfsLogicalFileName logical;
        logical.set(name);
        return queryDistributedFileDirectory().lookup(logical, mode, privileged);
    }
    // Publishes a file of one part. Without content only the catalogue entry is made and no part
    // is written to disk. A name that is already taken throws.
    static void publish(const char *name, const char *content = nullptr)
    {
        Owned<IFileDescriptor> desc(createFileDescriptor());
        desc->setLogicalName(name);
        desc->setPartCount(1);
        if (content) {
            StringBuffer path;
            // The path follows from the logical name and the number of parts, so both are set
            // before it is asked for: A::b with one part is written to a/b.1-of-1 in the data
            // folder.
            atomicWriteFile(desc->queryPartAt(0)->getLocalPath(path, 0).text(), content);
        }
        Owned<IDistributedFile> file(queryDistributedFileDirectory().createFile(desc.get()));
        // Set before publishing so that the entry includes it; the test of publishing expects this
        // 7 from getChecksum.
        file->queryProperties().writeInt("@fileCrc", 7);
        file->publishAs(name);
    }
    // Gives the path as //host/directory/name. Part and copy both count from zero, although the
    // names of parts count from one.
    static std::string pathOf(IFileDescriptor &file, unsigned part, unsigned copy)
    {
        RemoteFilename name;
        StringBuffer text;
        return file.queryPartAt(part)->locateCopy(copy, name).getRemotePath(text).text();
    }
    // Describes a file by XML alone, without publishing it. A copy beyond the last one throws.
    static std::string pathIn(const char *xml, unsigned part, unsigned copy)
    {
        Owned<IPropertyTree> tree(createPTreeFromXMLString(xml));
        Owned<IFileDescriptor> file(createFileDescriptorFromQuirnXML(tree.get()));
        return pathOf(*file, part, copy);
    }
};

} // namespace

// A plain test without the fixture, as names are parsed without connecting to a store.
TEST(LogicalNames, StayInTheirDirectory)
{
    // A name becomes both a chain of directories and a quoted value in a store path. Hence
    // separators, quotes, wildcards, line breaks, empty scopes and dots are refused, while blanks
    // and percent signs pass. Valid names are lowercased and lose a leading tilde.
    struct
    {
        const char *name;
        const char *shown; // null: invalid
    } cases[] = {{"~Sales::2024::X", "sales::2024::x"},
                 {"a", "a"},
                 {"a b%", "a b%"},
                 {"", nullptr},
                 {"a::", nullptr},
                 {"::a", nullptr},
                 {"a::..::b", nullptr},
                 {".", nullptr},
                 {"a/b", nullptr},
                 {"a\\b", nullptr},
                 {"a'b", nullptr},
                 {"a\nb", nullptr},
                 {"a*", nullptr},
                 {"a:::b", nullptr}};
    for (auto &test : cases) {
        CDfsLogicalFileName name;
        EXPECT_EQ(name.setChecked(test.name), test.shown != nullptr) << test.name;
        if (test.shown) {
            EXPECT_STREQ(name.get(), test.shown);
        }
    }
    CDfsLogicalFileName name;
    // A name of 256 characters is too long, even though each character is valid.
    EXPECT_FALSE(name.setChecked(std::string(256, 'a').c_str()));
    // With these arguments the prefix and the name of the other store are dropped and the rest is
    // kept. The plain call below keeps the fact that another store is meant, and takes the prefix
    // in either case.
    name.set("foreign::far::a::b", true, false);
    EXPECT_STREQ(name.get(), "a::b");
    name.set("Foreign::far::a::b");
    EXPECT_TRUE(name.namesOtherStore());
    StringBuffer text;
    // In a part mask %p and %n stand for the part number and the count, so a percent sign of the
    // name itself is doubled. The store path below has no such placeholders and keeps the name as
    // it is.
    name.set("a::x%p");
    EXPECT_STREQ(name.getPartMask(text, 3).text(), "x%%p.%p-of-%n");
    text.clear();
    EXPECT_STREQ(name.makeFullnameQuery(text, DXB_SuperFile, true).text(), "/Files/SuperFile[@name='a::x%p']");
    text.clear();
    // Only the scopes become directories; the last section, c, names the file and is left out.
    EXPECT_STREQ(getLFNDirectoryUsingBaseDir(text, "A::b::c", "/").text(), "/a/b/");

    bool wasDFS;
    text.clear();
    // A logical name is turned into the path of part 1 of 1 below the base directory, and wasDFS
    // reports this. A physical path is passed through with its case unchanged and wasDFS is false.
    EXPECT_TRUE(makeSinglePhysicalPartName("a::b", text, true, wasDFS, "/base"));
    EXPECT_TRUE(wasDFS);
    EXPECT_STREQ(text.text(), "/base/a/b.1-of-1");
    text.clear();
    EXPECT_TRUE(makeSinglePhysicalPartName("/tmp/File", text, true, wasDFS, "/base"));
    EXPECT_FALSE(wasDFS);
    EXPECT_STREQ(text.text(), "/tmp/File");
    // The third argument decides how an invalid name is reported: true makes the call return
    // false, false makes it throw, as on the next line.
    EXPECT_FALSE(makeSinglePhysicalPartName("a::../b", text, true, wasDFS, "/base"));
    EXPECT_EQ(errorOf([&] { makeSinglePhysicalPartName("../b", text, false, wasDFS, "/base"); }),
              "4123: Logical name ../b invalid");
}

TEST_F(Catalogue, PartsLieWhereTheirTreeSays)
{
    // The host in front of the path depends on the machine, so its length is measured: the inner
    // call gives //host/m, and two characters less is the length of //host. What remains is the
    // directory and the mask filled in for index 1 of 2.
    EXPECT_EQ(pathIn("<File id='a::b' numparts='2' directory='/d' partmask='x._%p_of_%n' group='mycluster[1]'/>", 1, 0)
                  .substr(pathIn("<File id='a' directory='/' partmask='m'/>", 0, 0).size() - 2),
              "/d/x._2_of_2");
    // Without a directory of its own the file takes that of its plane and adds the scope a. Index
    // 1 is the second part and lies on the second host.
    EXPECT_EQ(pathIn("<File id='a::b' numparts='3' group='fast'/>", 1, 0), "//127.0.0.3/srv/fast/a/b.2-of-3");
    // Copies are numbered through all clusters in order. The first cluster keeps two, so copies 0
    // and 1 of a part lie on neighbouring nodes, copy 2 is the one on fast, and copy 3 does not
    // exist.
    const char *replicated = "<File id='a::b' numparts='3'><Cluster name='c' nodes='127.0.0.5,127.0.0.6' baseDir='/c' "
                             "copies='2'/><Cluster name='fast'/></File>";
    EXPECT_EQ(pathIn(replicated, 0, 0), "//127.0.0.5/c/a/b.1-of-3");
    EXPECT_EQ(pathIn(replicated, 0, 1), "//127.0.0.6/c/a/b.1-of-3");
    EXPECT_EQ(pathIn(replicated, 0, 2), "//127.0.0.2/srv/fast/a/b.1-of-3");
    EXPECT_NE(errorOf([&] { pathIn(replicated, 0, 3); }), "");
    // The descriptor takes over the tree it is given, so nothing here releases it.
    Owned<IFileDescriptor> file(createFileDescriptor(createPTreeFromXMLString(replicated)));
    EXPECT_EQ(file->queryPartAt(0)->countCopies(), 3u);
    EXPECT_EQ(file->queryPartAt(0)->clusterOfCopy(2), 1u);
    // Copy 2 lies on fast, whose 64 KB are given as 64 * 1024 = 65536 bytes. The cluster of copy 0
    // sets no such value, so the default passed as last argument, 1, comes back.
    EXPECT_EQ(getPartPlaneAttr(*file->queryPartAt(0), 2, BlockedRandomIO, 1), 65536u);
    EXPECT_EQ(getPartPlaneAttr(*file->queryPartAt(0), 0, BlockedRandomIO, 1), 1u);
    EXPECT_EQ(errorOf([] { createFileDescriptor(createPTreeFromXMLString("<File numparts='70000'/>")); }),
              "4122: Invalid file description");
}

TEST_F(Catalogue, ChosenPartsKeepTheirNumbers)
{
    Owned<IFileDescriptor> file(createFileDescriptor());
    file->setLogicalName("a::b");
    file->setPartCount(9);
    Owned<IGroup> nodes(createIGroup("127.0.0.5,127.0.0.6", 0));
    file->addCluster(nodes.get(), ClusterPartDiskMapSpec(), "nowhere");
    // Part 7 gets a node and path of its own, which must survive the transfer beside parts that
    // follow the rule of the cluster.
    file->placePart(7, SocketEndpoint(IpAddress("127.0.0.9"), 0), "/x/y", nullptr);
    // The largest 32-bit value does not fit a signed int, so it is written as 64 bits and must be
    // read back unsigned.
    file->queryPartAt(7)->queryProperties().writeInt64("@fileCrc", 0xFFFFFFFF);
    file->queryProperties().setAttribute("@kind", "key");

    // Deliberately not ascending: the receiver gets the parts in the order in which they were
    // chosen, 7 before 2.
    UnsignedArray chosen;
    chosen.append(7);
    chosen.append(2);
    MemoryBuffer bytes;
    file->writeParts(bytes, chosen);
    IArrayOf<IPartDescriptor> parts;
    deserializePartFileDescriptors(bytes, parts);
    ASSERT_EQ(parts.length(), 2u);
    EXPECT_EQ(parts.item(0)->queryNumber(), 7u);
    unsigned crc = 0;
    EXPECT_TRUE(parts.item(0)->getCrc(crc));
    EXPECT_EQ(crc, 0xFFFFFFFF);
    // The received file still counts nine parts, though only two were sent. Their numbers and the
    // count in their names therefore stay right, and a part that was not sent, such as 3, is null.
    IFileDescriptor &received = parts.item(1)->queryFile();
    EXPECT_EQ(received.countParts(), 9u);
    EXPECT_STREQ(received.queryKind(), "key");
    EXPECT_EQ(pathOf(received, 7, 0), "//127.0.0.9/x/y");
    EXPECT_EQ(pathOf(received, 2, 0), pathOf(*file, 2, 0));
    EXPECT_EQ(received.queryPartAt(3), nullptr);

    // Choosing no parts is valid and gives an empty list, unlike an empty message, which is
    // refused further down.
    parts.clear();
    bytes.clear();
    file->writeParts(bytes, UnsignedArray());
    deserializePartFileDescriptors(bytes, parts);
    EXPECT_EQ(parts.length(), 0u);

    // Each tree breaks one rule: too many parts, a part number above the count, and twice a node
    // that is not given as a numeric address. All must end in the same error instead of a
    // descriptor that is partly filled.
    for (const char *forged :
         {"<File numparts='70000'/>", "<File numparts='2'><Part num='3'/></File>",
          "<File><Cluster nodes='name.example'/></File>", "<File><Part num='1' node='x'/></File>"}) {
        bytes.clear();
        serializePTree(Owned<IPropertyTree>(createPTreeFromXMLString(forged)).get(), bytes);
        EXPECT_EQ(errorOf([&] { deserializePartFileDescriptors(bytes, parts); }), "4122: Invalid file description");
    }

    bytes.clear();
    file->writeParts(bytes, chosen);
    // Cuts the message at lengths 0, 7, 14 and so on below its full length. Each prefix must be
    // refused as an invalid description, whichever field the cut falls into.
    for (unsigned length = 0; length < bytes.length(); length += 7) {
        MemoryBuffer cut(length, bytes.toByteArray());
        EXPECT_EQ(errorOf([&] { deserializePartFileDescriptors(cut, parts); }), "4122: Invalid file description");
    }
}

TEST_F(Catalogue, FilesArePublishedFoundAndRemoved)
{
    // The temporary Owned releases what a lookup returns, also when the expectation fails.
    EXPECT_FALSE(Owned<IDistributedFile>(lookup("a::b")));
    publish("A::b", "content");
    // Names are lowercased before they are compared, so a::B collides with A::b and the message
    // shows the lowercase form.
    EXPECT_EQ(errorOf([] { publish("a::B"); }), "4125: File a::b already exists");
    Owned<IDistributedFile> file(lookup("~a::B"));
    ASSERT_TRUE(file);
    EXPECT_STREQ(file->queryName(), "a::b");
    CDateTime time, accessed;
    EXPECT_TRUE(file->getTime(time));
    EXPECT_TRUE(accessed.setText(file->queryProperties().queryAttribute("@accessed")));
    unsigned crc = 0;
    EXPECT_TRUE(file->getChecksum(crc));
    EXPECT_EQ(crc, 7u);
    // A name of another store does not fall back to the local file with the same remaining name.
    EXPECT_FALSE(Owned<IDistributedFile>(lookup("foreign::x::a::b")));

    // The pattern ignores case like the names do. The iterator has to be placed with first before
    // query is used.
    Owned<IPTreeIterator> found(queryDistributedFileDirectory().findEntries("A::*"));
    ASSERT_TRUE(found->first());
    EXPECT_STREQ(found->query().queryAttribute("@name"), "a::b");
    EXPECT_STREQ(found->query().queryAttribute("@accessed"), file->queryProperties().queryAttribute("@accessed"));
    EXPECT_FALSE(found->next());

    std::string part = directory + "/data/a/b.1-of-1";
    EXPECT_TRUE(std::filesystem::exists(part));
    // Removal deletes the entry together with its part on disk. A second call finds nothing and
    // returns false instead of throwing.
    EXPECT_TRUE(queryDistributedFileDirectory().removeFile("a::b", 0));
    EXPECT_FALSE(std::filesystem::exists(part));
    EXPECT_FALSE(queryDistributedFileDirectory().removeFile("a::b", 0));
    // Nothing remains under FileAccess once the only file is gone.
    EXPECT_FALSE(connectTo("FileAccess", StoreModeNone));
}

TEST_F(Catalogue, CopiedStoresLeaveTheFilesOfTheOriginal)
{
    if (queryPostgres())
        GTEST_SKIP() << "a database is not copied with a folder";
    const TestDirectory original; // whose store this one was copied from
    const std::string part = "b.1-of-1" + std::string(getUniqueSuffix().text());
    // The same part name in both data folders: own is where a copied folder would have it, others
    // is where the original has it.
    const std::string own = directory + "/data/a/" + part, others = original / ("data/a/" + part);
    // Publishes a::b with its part in the given folder. For this store's own folder the mask is
    // b.new, a name that is never written to disk, so the new version does not name the file whose
    // removal is checked.
    auto publishVersion = [&](const std::string &folder, bool overwrite) {
        Owned<IFileDescriptor> desc(createFileDescriptor());
        desc->setPartCount(1);
        desc->setDirectory((folder + "/data/a").c_str());
        desc->setMask(folder == directory ? "b.new" : part.c_str());
        // A fixed time in the past, so that a time taken from a file just written can be told from
        // it.
        desc->queryPartAt(0)->queryProperties().setAttribute("@modified", "2001-02-03T04:05:06");
        Owned<IDistributedFile> file(queryDistributedFileDirectory().createFile(desc.get()));
        file->publishAs("a::b", overwrite);
    };
    auto find = [] {
        StringBuffer path;
        Owned<IFileDescriptor> parts(Owned<IDistributedFile>(lookup("a::b"))->getDescriptor());
        return std::string(parts->queryPartAt(0)->getLocalPath(path, 0).text());
    };
    auto findTime = [] {
        Owned<IFileDescriptor> parts(Owned<IDistributedFile>(lookup("a::b"))->getDescriptor());
        return std::string(parts->queryPartAt(0)->queryProperties().queryText("@modified"));
    };
    // First the part exists only in the original's folder, and lookup keeps that path. Then a file
    // of the same name lies in this store's folder too, and lookup gives that one, with its own
    // time of modification.
    for (const bool isCopied : {false, true}) {
        std::filesystem::create_directories(original / "data/a");
        atomicWriteFile(others.c_str(), "1");
        if (isCopied)
            atomicWriteFile(own.c_str(), "1");
        publishVersion(original.path, true);
        EXPECT_EQ(find(), isCopied ? own : others);
        EXPECT_EQ(isCopied, findTime() != "2001-02-03T04:05:06") << "nodes compare it with that of the file";
        // Replacing the version removes its old part, but only from this store's folder: in the
        // second round own is deleted while others stays.
        publishVersion(directory, true);
        EXPECT_TRUE(std::filesystem::exists(others));
        EXPECT_FALSE(std::filesystem::exists(own));
    }
    // Removing the file outright keeps to the same rule as replacing it.
    publishVersion(original.path, true);
    EXPECT_TRUE(queryDistributedFileDirectory().removeFile("a::b", 0));
    EXPECT_TRUE(std::filesystem::exists(others));

    std::filesystem::remove_all(directory + "/data"); // now it is a link, which was copied with the folder
    std::filesystem::create_directory_symlink(original / "data", directory + "/data");
    // Through the link both paths lead to the same file, so a path that looks like this store's
    // own reaches the original's part. Replacing the version must not delete it that way.
    publishVersion(original.path, true);
    publishVersion(directory, true);
    EXPECT_TRUE(std::filesystem::exists(others));
}

TEST_F(Catalogue, StoresThatShareADataFolderKeepEachOthersFiles)
{
    if (queryPostgres())
        GTEST_SKIP() << "they would be one store";
    // The part ends in the same suffix that the mark below is made with, which connects the two.
    const std::string suffix = getUniqueSuffix().text(), data = directory + "/data", part = data + "/a" + suffix;
    atomicWriteFile(part.c_str(), "rows");
    FileMark(data.c_str(), suffix.c_str(), true); // of a writer that was killed
    // The mark was made while the first store was connected. From here on the process uses a
    // second store in another directory, with the data folder unchanged.
    closedownClientProcess();
    config->setAttribute("@storeDirectory", (directory + "/other").c_str());
    SetUp();
    // The second store does not know the part, but the first store still exists, so the part has
    // to stay.
    clearAbandonedFiles(data.c_str());
    EXPECT_TRUE(std::filesystem::exists(part));
    std::filesystem::remove_all(directory + "/store");
    // The link points to itself and cannot be resolved. That differs from a store that is absent,
    // and the part may only go once the link is removed as well.
    std::filesystem::create_symlink("store", directory + "/store");
    clearAbandonedFiles(data.c_str());
    EXPECT_TRUE(std::filesystem::exists(part)) << "its store is only out of reach";
    std::filesystem::remove(directory + "/store");
    clearAbandonedFiles(data.c_str());
    EXPECT_FALSE(std::filesystem::exists(part)) << "no store has it";
}

TEST_F(Catalogue, WhatLiesBesideTheStoreMayBelongToOthers)
{
    if (queryPostgres())
        GTEST_SKIP() << "it knows all nodes that share it";
    // While nothing sets the directories apart, a folder beside the store counts as the project's
    // own.
    EXPECT_TRUE(isInOwnFolder((directory + "/build/libhello.so").c_str())); // of the project with this store and data
    // Now the data lies in another folder than the store. Paths below the data folder are still
    // own, but a neighbour such as original is not.
    config->setAttribute("@storeDirectory", (directory + "/store").c_str());
    config->writeText("Directories/@data", (directory + "/copy/data").c_str());
    EXPECT_TRUE(isInOwnFolder((directory + "/copy/data/a").c_str()));
    EXPECT_FALSE(isInOwnFolder((directory + "/original/data/a").c_str()));
}

/// The process that replaces them cannot reach them.
TEST_F(Catalogue, PartsOnOtherMachinesAreRemovedThere)
{
    if (!queryPostgres())
        GTEST_SKIP() << "the embedded store is of one machine";
    // Both files exist on this machine, but only the first has the ending of a written part. The
    // second checks that an entry in the list is not enough to have any path deleted.
    const std::string here = directory + "/list.1-of-1.w0123456789abcdef", named = directory + "/list";
    const std::string circle = directory + "/a", stuck = circle + "/b.w0123456789abcdef"; // cannot be deleted
    // The link refers to itself, so a path below it cannot be resolved and deleting it fails.
    std::filesystem::create_symlink(circle, circle);
    const std::string elsewhere = "//192.0.2.1/data/list.1-of-1.w0123456789abcdef";
    for (const std::string &path : {here, named})
        std::ofstream(path) << "rows";
    // The first round publishes a version whose part lies on another machine, and the second
    // replaces it by one that lies here. The old part is out of reach for this process, so it is
    // noted under OldParts.
    for (int i = 0; i < 2; ++i) {
        const std::string node = i ? "127.0.0.1" : "192.0.2.1", path = i ? here : "/data/list.1-of-1.w0123456789abcdef";
        Owned<IPropertyTree> tree(createPTreeFromXMLString(
            ("<File name='list' numparts='1' partmask='" + path.substr(path.rfind('/') + 1) + "' directory='" +
             path.substr(0, path.rfind('/')) + "'><Part num='1' node='" + node + "'/></File>")
                .c_str()));
        Owned<IFileDescriptor> file(createFileDescriptor(tree.detach()));
        Owned<IDistributedFile>(queryDistributedFileDirectory().createFile(file.get()))->publishAs("list", true);
    }
    // Joins the paths of the entries under OldParts, each followed by a blank, which is why the
    // exact comparison below ends in one.
    auto left = [] {
        std::vector<StoreEntry> entries;
        getStoreBackend()->readAll({"OldParts"}, entries);
        std::string all;
        for (const StoreEntry &entry : entries)
            all += entry.path + " ";
        return all;
    };
    EXPECT_EQ(left(), "OldParts/File[@name='" + elsewhere + "'] ");
    for (const std::string &path : {stuck, here, named}) { // as other machines ask for it
        const std::string entry = "OldParts/File[@name='//127.0.0.1" + path + "']";
        const MemoryBuffer nothing;
        const StoreWrite write{entry.c_str(), -1, &nothing};
        getStoreBackend()->write(&write, 1);
    }
    // Handles the entries that name this machine. A deleted part loses its entry, while the one
    // that could not be deleted and the one of the other machine keep theirs.
    removeOldParts();
    EXPECT_FALSE(std::filesystem::exists(here));
    EXPECT_TRUE(std::filesystem::exists(named)) << "no file of the catalogue";
    EXPECT_THAT(left(), testing::AllOf(testing::HasSubstr(elsewhere), testing::HasSubstr(stuck)));
    EXPECT_THAT(left(), testing::Not(testing::HasSubstr(here)));
}

TEST_F(Catalogue, RestrictedFilesNeedThePrivilege)
{
    publish("secret");
    // The mark is set directly in the store and takes effect with the commit, before the first
    // lookup.
    Owned<IRemoteConnection> entry = connectTo("Files/File[@name='secret']", StoreModeWrite);
    entry->queryTree()->writeBool("restricted", true);
    entry->commit();
    // Denial is an error and not a null result, so callers can tell it from a file that does not
    // exist.
    EXPECT_EQ(errorOf([] { lookup("secret"); }), "4124: Access to file secret denied");
    EXPECT_TRUE(Owned<IDistributedFile>(lookup("secret", true)));
}

TEST_F(Catalogue, SuperFilesHoldTheirSubFilesInOrder)
{
    publish("a");
    publish("b");
    // Writes the entry of a super file directly, so that it can name members that are missing or
    // contain each other. The order of the SubFile children is the order of the members.
    auto group = [](const char *name, std::initializer_list<const char *> members) {
        StringBuffer path;
        CDfsLogicalFileName logical;
        logical.set(name);
        Owned<IRemoteConnection> entry =
            connectTo(logical.makeFullnameQuery(path, DXB_SuperFile, true).text(), StoreModeWrite | StoreModeCreate);
        for (const char *member : members)
            entry->queryTree()->addChild(nullptr, createPTree("SubFile"))->setAttribute("@name", member);
        entry->commit();
    };
    // Flattening outer gives a, then the members of inner: b, and a again. Inner's reference back
    // to outer is skipped, which ends the cycle, and so is the missing file. That leaves three,
    // with the repeated a kept.
    group("inner", {"b", "outer", "missing", "a"});
    group("outer", {"a", "inner"});
    Owned<IDistributedFile> file(lookup("outer"));
    // Borrowed from file, so it must not be used after file is released.
    IDistributedSuperFile *outer = file->queryAsSuperFile();
    ASSERT_TRUE(outer);
    EXPECT_EQ(outer->numSubFiles(false), 2u);
    ASSERT_EQ(outer->numSubFiles(true), 3u);
    std::string names;
    for (unsigned i = 0; i < 3; ++i)
        names += Owned<IDistributedFile>(outer->getSubFile(i, true))->queryName();
    EXPECT_EQ(names, "aba");
    // The parts of the members are strung together in the same order, so index 1 is the only part
    // of b and keeps the path and number it has there.
    Owned<IFileDescriptor> parts(outer->getDescriptor());
    EXPECT_EQ(parts->countParts(), 3u);
    StringBuffer path;
    EXPECT_EQ(parts->queryPartAt(1)->getLocalPath(path, 0).text(), directory + "/data/b.1-of-1");
}

TEST_F(Catalogue, TransactionsRemoveFilesTogether)
{
    publish("a");
    publish("b");
    // Looking the file up with the transaction ties it to that transaction, so its removal only
    // takes effect with the commit.
    auto remove = [](IDistributedFileTransaction *transaction, const char *name) {
        CDfsLogicalFileName logical;
        logical.set(name);
        Owned<IDistributedFile> file(
            queryDistributedFileDirectory().lookup(logical, AccessMode::write, false, transaction));
        file->removeFromCatalogue(0);
    };
    Owned<IDistributedFileTransaction> transaction(createDistributedFileTransaction());
    transaction->start();
    remove(transaction.get(), "a");
    // Cancelling drops the pending removal, and the same object can be started again.
    transaction->cancel();
    EXPECT_TRUE(Owned<IDistributedFile>(lookup("a")));
    transaction->start();
    remove(transaction.get(), "a");
    remove(transaction.get(), "b");
    // Before the commit, lookups outside the transaction still find the file.
    EXPECT_TRUE(Owned<IDistributedFile>(lookup("b")));
    transaction->commit();
    EXPECT_FALSE(Owned<IDistributedFile>(lookup("a")));
    EXPECT_FALSE(Owned<IDistributedFile>(lookup("b")));
}

// ---- Groups and planes ---------------------------------------------------------------------------------------------

TEST_F(Catalogue, GroupsAreFoundByName)
{
    // A group that exists only in the store, beside the plane that the configuration defines. One
    // of its nodes has a port, and the text of the group must keep it.
    Owned<IRemoteConnection> entry = connectTo("Groups/Group[@name='stored']", StoreModeWrite | StoreModeCreate);
    for (const char *address : {"192.0.2.7:7100", "192.0.2.8"})
        entry->queryTree()->addChild(nullptr, createPTree("Node"))->setAttribute("@address", address);
    entry->queryTree()->setAttribute("@directory", "/stored");
    entry->commit();
    StringBuffer me;
    queryMyNode().getEndpointText(me);
    // An index in brackets counts from one, so fast[2] is the second host and fast[3] is beyond
    // the end and unknown. A plain address is a group of one node. The directory is not compared
    // where nodes is null.
    struct
    {
        const char *name;
        const char *nodes; // null: unknown
        const char *directory;
    } cases[] = {{"fast", "127.0.0.2,127.0.0.3", "/srv/fast"},
                 {"fast[2]", "127.0.0.3", "/srv/fast"},
                 {"fast[3]", nullptr, ""},
                 {"stored", "192.0.2.7:7100,192.0.2.8", "/stored"},
                 {".", me.text(), ""},
                 {"mycluster", me.text(), ""},
                 {"192.0.2.9:1", "192.0.2.9:1", ""},
                 {"foreign::far::fast", nullptr, ""},
                 {"unknown", nullptr, ""}};
    for (auto &test : cases) {
        StringBuffer directory, nodes;
        Owned<IGroup> group(queryNamedGroupStore().lookup(test.name, &directory));
        ASSERT_EQ(group.get() != nullptr, test.nodes != nullptr) << test.name;
        if (group) {
            EXPECT_STREQ(group->getText(nodes).text(), test.nodes);
            EXPECT_STREQ(directory.text(), test.directory);
        }
    }
}

TEST_F(Catalogue, PlanesOfTheStoreAreFollowed)
{
    auto store = [](const char *name, const char *directory) {
        StringBuffer path("StoragePlanes/Plane[@name=");
        // appendPathValue adds the name as the value of the condition, and the bracket closes it.
        Owned<IRemoteConnection> plane =
            connectTo(appendPathValue(path, name).append(']').text(), StoreModeWrite | StoreModeCreate);
        plane->queryTree()->setAttribute("@directory", directory);
        plane->commit();
    };
    auto directoryOf = [](const char *name) -> std::string {
        Owned<IPropertyTree> plane(getStoragePlane(name));
        return plane ? plane->queryAttribute("@directory") : "";
    };
    // Both planes are stored before planes are initialised; fast also exists in the configuration,
    // to show which of the two wins.
    store("stored", "/one");
    store("fast", "/hidden");
    initializeStoragePlanes(true, false);
    EXPECT_EQ(directoryOf("stored"), "/one");
    EXPECT_EQ(directoryOf("fast"), "/srv/fast") << "the configuration goes first";
    store("stored", "/two");
    // The change reaches this process with a delay, so it is polled for at most 3000 * 10 ms,
    // about 30 seconds. A fixed wait would be slower or unreliable.
    for (int i = 0; i < 3000 && directoryOf("stored") != "/two"; ++i)
        sleepMs(10);
    EXPECT_EQ(directoryOf("stored"), "/two");
    // After updates are switched off and the client is closed, the planes last seen must still be
    // answered.
    disableStoragePlanesPilkUpdates();
    closedownClientProcess();
    EXPECT_EQ(directoryOf("stored"), "/two");
}
