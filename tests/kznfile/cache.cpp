// Finding the parts of files, opening and closing them, and copying them here.
#include "kzn/kzn/settings.h"
#include "kzn/kznfile/livefiles.h"
#include "kzn/kznstate/reloadqueue.h"
#include "platform/index/keyindex.h"
#include "platform/io/compress.h"
#include "platform/store/filemark.h"
#include "tests/kznfile/support.h"

#include <atomic>
#include <sys/resource.h>

using testing::HasSubstr;

TEST_F(FileCacheTest, ReadsTheNearestCopyThatIsAsPublished)
{
    struct Case
    {
        const char *here, *onPeer, *farAway; // "": none; published are 4 bytes
        const char *read;                    // the text, or the error
        bool isRemote;
    };
    const Case cases[] = {
        {"here", "peer", "away", "here", false},
        {"", "peer", "away", "peer", true},
        {"old", "peer", "away", "peer", true},
        {"", "", "away", "away", true},
        {"", "old", "away", "away", true},
        {"", "", "", "1420: Could not open file", false},
        {"old", "", "old", "does not match DFS information", false},
    };
    for (const Case &c : cases) {
        SCOPED_TRACE(std::string(c.here) + "|" + c.onPeer + "|" + c.farAway);
        for (auto &[text, host] : {std::pair{c.here, (const char *)nullptr}, {c.onPeer, peer}, {c.farAway, far}}) {
            std::filesystem::remove((host ? directory + "/" + host : "") + pathOf("f.1"));
            if (*text)
                write("f.1", text, host);
        }
        Owned<IFileDescriptor> file = describe("f", "four");
        std::string read;
        std::string error = errorOf([&] {
            Owned<ILazyFileIO> part = find(*file);
            read = readAll(*part);
            EXPECT_EQ(part->isRemote(), c.isRemote);
        });
        EXPECT_THAT(read + error, HasSubstr(c.read));
    }
}

TEST_F(FileCacheTest, SharesAPartUntilAnotherFileHasItsName)
{
    auto replace = [this](const std::string &text) {
        write("new", text);
        std::filesystem::rename(pathOf("new"), pathOf("f.1"));
    };
    write("f.1", "text");
    Owned<IFileDescriptor> file = describe("f", "text"), longer = describe("f", "longer text");
    Owned<ILazyFileIO> first = find(*file);
    EXPECT_EQ(readAll(*first), "text");
    EXPECT_EQ(find(*file).get(), first.get());
    EXPECT_THAT(errorOf([&] { find(*longer); }),
                HasSubstr("1411: Different version of f already loaded: sizes = 11 4"));

    replace("more"); // of the same size and time
    Owned<ILazyFileIO> second = find(*file);
    EXPECT_EQ(readAll(*second), "more");
    replace("longer text");
    EXPECT_EQ(find(*file).get(), second.get()) << "it is open, and what is wanted";
    Owned<ILazyFileIO> third = find(*longer);
    EXPECT_EQ(readAll(*first) + "," + readAll(*second) + "," + readAll(*third), "text,more,longer text");
    EXPECT_EQ(find(*longer).get(), third.get());

    EXPECT_THAT(errorOf([&] { find(*describe("none", "")); }), HasSubstr("1420"));
    std::string errors;
    queryFileCache()->forEachFileError(
        [&](const char *name, const char *type) { errors += name + (" " + std::string(type)) + ";"; });
    EXPECT_EQ(errors, "f File;none File;");
}

TEST_F(FileCacheTest, ComparesTimesByWholeSeconds)
{
    write("f.1", "text");
    Owned<IFileDescriptor> file = describe("f", "text");
    for (int tolerated : {0, 2})
        for (int apart : {0, 2, 3}) {
            fileTimeFuzzySeconds = tolerated;
            StringBuffer time;
            time.appendFormat("2024-05-06T07:08:%02d", 9 + apart);
            file->queryPartAt(0)->queryProperties().setAttribute("@modified", time.text());
            EXPECT_EQ(errorOf([&] { find(*file); }).empty(), apart <= tolerated) << tolerated << " " << apart;
        }
    fileTimeFuzzySeconds = 0;
}

TEST_F(FileCacheTest, MarksItsCopiesOfPublishedFiles)
{
    copyResources = true;
    const char *const name = "f.w0123456789abcdef", *const mark = ".w0123456789abcdef.copied";
    for (const char *host : {far, static_cast<const char *>(nullptr)}) { // copied, and then found here
        write(name, "text", host);
        Owned<IFileDescriptor> file = describe("f", "text");
        file->setMask(name);
        EXPECT_EQ(readAll(*find(*file, 0, true)), "text");
        EXPECT_EQ(std::filesystem::exists(pathOf(mark)), host != nullptr);
        std::filesystem::remove_all(dataDirectory());
    }
}

TEST_F(FileCacheTest, CopiesWhatItReadsElsewhere)
{
    copyResources = true;
    for (unsigned part = 1; part <= 4; ++part)
        write("k." + std::to_string(part), "text", far);
    write("one.1", "text", peer);
    Owned<IFileDescriptor> index = describe("k", "text", 4, "key"), single = describe("one", "text");

    EXPECT_FALSE(find(*single, 0, true)->isRemote()) << "a single part at once";
    EXPECT_TRUE(std::filesystem::exists(pathOf("one.1")));
    std::vector<Owned<ILazyFileIO>> parts;
    for (unsigned part = 0; part < 4; ++part)
        parts.push_back(find(*index, part, true, QUIRN_KEY));
    EXPECT_FALSE(parts[3]->isRemote()) << "the top of an index, too";
    EXPECT_EQ(queryFileCache()->numFilesToCopy(), 3u);
    parts[1].clear();
    EXPECT_EQ(queryFileCache()->numFilesToCopy(), 2u) << "nobody needs it";
    queryFileCache()->start();
    EXPECT_TRUE(soon([&] { return !parts[0]->isRemote() && !parts[2]->isRemote(); }));
    EXPECT_FALSE(std::filesystem::exists(pathOf("k.2")));
    std::filesystem::remove_all(directory + "/" + far);
    EXPECT_EQ(readAll(*parts[0]), "text");

    stopFileCache(); // its parts live on
    EXPECT_EQ(readAll(*parts[2]), "text");
}

TEST_F(FileCacheTest, LinksWhatIsOnTheSameDisk)
{
    copyResources = true;
    useHardLink = true;
    write("f.1", "text", far);
    Owned<IFileDescriptor> file = describe("f", "text");
    EXPECT_FALSE(find(*file, 0, true)->isRemote());
    EXPECT_EQ(std::filesystem::hard_link_count(pathOf("f.1")), 2u);
}

TEST_F(FileCacheTest, CopiesOnlyWhereThereIsRoom)
{
    copyResources = true;
    minFreeDiskSpace = uint64_t(1) << 60;
    write("f.1", "text", far);
    Owned<IFileDescriptor> file = describe("f", "text");
    Owned<ILazyFileIO> part = find(*file, 0, true);
    EXPECT_TRUE(part->isRemote());
    EXPECT_EQ(readAll(*part), "text");
}

TEST_F(FileCacheTest, ClosesThePartsThatWereUsedLongestAgo)
{
    maxFilesOpen[LocalFiles] = 4;
    minFilesOpen[LocalFiles] = 2;
    queryFileCache()->start();
    std::vector<Owned<ILazyFileIO>> parts;
    Owned<IFileDescriptor> file = describe("f", "text", 6);
    for (unsigned i = 0; i < 6; ++i) {
        write("f." + std::to_string(i + 1), "text");
        parts.push_back(find(*file, i));
    }
    auto isOpen = [&](unsigned i) { return static_cast<CQuirnLazyFileIO &>(*parts[i]).isOpen(); };
    for (unsigned i = 0; i < 4; ++i)
        readAll(*parts[i]);
    queryFileCache()->closeExpired(false);
    readAll(*parts[4]);
    readAll(*parts[5]);
    queryFileCache()->closeExpired(false);
    EXPECT_TRUE(
        soon([&] { return !isOpen(0) && numFilesOpen[LocalFiles] <= 3; })); // the last may open after the closing
    unsigned reopened = filesReopened;
    EXPECT_EQ(readAll(*parts[0]), "text");
    EXPECT_EQ(filesReopened, reopened + 1);

    std::filesystem::remove(pathOf("f.1")); // nobody could open it again
    maxFileAgeNS[LocalFiles] = 1;
    queryFileCache()->closeExpired(false);
    EXPECT_TRUE(soon([&] { return numFilesOpen[LocalFiles] == 1; }));
    EXPECT_EQ(readAll(*parts[0]), "text");
    maxFileAgeNS[LocalFiles] = ~uint64_t(0);
    maxFilesOpen[LocalFiles] = 20000;
    minFilesOpen[LocalFiles] = 10000;
}

TEST_F(FileCacheTest, ReadsPublishedPartsThatWereClosedAndThenDeleted)
{
    const std::string name = std::string("f") + getUniqueSuffix().text(), path = pathOf(name);
    write(name, "text");
    const Owned<IFile> target(createFileObject(path.c_str()));
    const Owned<CQuirnLazyFileIO> part(new CQuirnLazyFileIO(target.get(), PartVersion()));
    part->addSource(target.getLink());
    part->setStamp(getFileStamp(path.c_str()));
    EXPECT_EQ(readAll(*part), "text");
    part->close();
    EXPECT_FALSE(part->isOpen());
    std::filesystem::remove(path);
    EXPECT_EQ(readAll(*part), "text");
}

TEST_F(FileCacheTest, DeletedIndexesGiveTheirRoomBack)
{
    queryFileCache()->start();
    write("f.1", "no index");
    {
        Owned<ILazyFileIO> part = find(*describe("f", "no index", 1, "key"));
        Owned<IKeyIndex> key(
            createKeyIndex(part->queryFilename(), 0, part->queryDelayedFile(), part->getFileIdx(), false, 0));
        EXPECT_NE(errorOf([&] { key->numRows(); }), "");
    }
    std::filesystem::remove(pathOf("f.1"));
    EXPECT_EQ(numFilesOpen[LocalFiles], 1u) << "for the next query";
    queryFileCache()->closeExpired(false);
    EXPECT_TRUE(soon([] { return !numFilesOpen[LocalFiles]; }));
}

TEST_F(FileCacheTest, ReadersGoOnWhileAPartIsClosedAndCopied)
{
    const std::string text(50, 'x');
    write("f.1", text, peer);
    Owned<IFile> target(createFileObject(pathOf("f.1").c_str()));
    PartVersion version;
    version.size = text.size();
    Owned<CQuirnLazyFileIO> part(new CQuirnLazyFileIO(target.get(), version));
    part->addSource(createFileObject((std::string("//") + peer + pathOf("f.1")).c_str()));
    part->setRemote(true);
    std::atomic<bool> done{false};
    std::vector<std::thread> readers;
    for (int i = 0; i < 4; ++i)
        readers.emplace_back([&] {
            while (!done)
                EXPECT_EQ(readAll(*part), text);
        });
    for (int i = 0; i < 200; ++i)
        part->close();
    part->startCopying();
    write("f.1", text);
    EXPECT_TRUE(part->copyComplete());
    for (int i = 0; i < 200; ++i)
        part->close();
    done = true;
    for (std::thread &reader : readers)
        reader.join();
    part.clear();
    EXPECT_EQ(numFilesOpen[LocalFiles] + numFilesOpen[RemoteFiles], 0u);
}

TEST_F(FileCacheTest, GoesOnWithTheNextSourceWhenOneFails)
{
    const std::string text(3000, 'x');
    auto writeCompressed = [&](const char *name, bool isDamaged) {
        write(name, "");
        Owned<IFile> file(createFileObject(pathOf(name).c_str()));
        Owned<IFileIO> out(createCompressedFileWriter(file.get(), 0, false, false, nullptr));
        out->write(0, size32_t(text.size()), text.data());
        out->close();
        if (isDamaged)
            Owned<IFileIO>(file->open(IFOwrite))->write(70, 4, "bad!");
        return file.detach();
    };
    PartVersion version;
    version.isCompressed = true;
    for (bool isNextGood : {true, false}) {
        Owned<IFile> target(createFileObject(pathOf("target").c_str()));
        Owned<CQuirnLazyFileIO> part(new CQuirnLazyFileIO(target.get(), version));
        part->addSource(createFileObject(pathOf("missing").c_str()));
        part->addSource(writeCompressed("damaged", true));
        part->addSource(writeCompressed("next", !isNextGood));
        if (isNextGood)
            EXPECT_EQ(readAll(*part), text.substr(0, 100));
        else
            EXPECT_THAT(errorOf([&] { readAll(*part); }), HasSubstr("1410: Failed to read length 100 offset 0 file"));
    }
}

TEST_F(FileCacheTest, LeavesAFaultyCopyAloneUntilItIsRestored)
{
    using Harm = std::function<void(ILazyFileIO & part, const std::string &path)>;
    const std::pair<const char *, Harm> harms[] = {
        {"cut", [](auto &, auto &path) { std::filesystem::resize_file(path, 1); }},
        {"gone",
         [](auto &part, auto &path) {
             part.close();
             std::filesystem::rename(path, path + ".away");
         }},
        {"damaged", [](auto &part, auto &) { part.queryDelayedFile()->noteDamage("damaged"); }}};
    auto faultyNow = [] {
        std::string paths;
        queryFileCache()->forEachFileError([&](const char *name, const char *) { paths += name; });
        return paths;
    };
    SocketEndpoint self, other;
    self.set("127.0.0.1:9876");
    other.set("127.0.0.2:9876");
    for (const bool hasOther : {false, true}) {
        createStaticTopology({{QuirnEndpointInfo::QuirnAgent, 1, self, 0},
                              {QuirnEndpointInfo::QuirnAgent, hasOther ? 1u : 2u, other, 1}},
                             0);
        for (const auto &[name, harm] : harms) {
            SCOPED_TRACE(name);
            write("f.1", "text");
            Owned<IFileDescriptor> file = describe("f", "text");
            Owned<ILazyFileIO> part = find(*file);
            EXPECT_EQ(readAll(*part), "text");
            harm(*part, pathOf("f.1"));
            const unsigned before = faultyCopiesFound;
            for (unsigned i = 0; i < 2; ++i) {
                const std::string error = errorOf([&] { readAll(*part); });
                EXPECT_EQ(error.empty(), !strcmp(name, "damaged")) << error;
            }
            EXPECT_EQ(faultyCopiesFound - before, strcmp(name, "damaged") ? 1u : 0u);
            EXPECT_EQ(part->isLeftAlone(), hasOther);
            EXPECT_FALSE(part->getFault().empty());
            EXPECT_EQ(faultyNow(), pathOf("f.1"));
            EXPECT_TRUE(queryFileCache()->testFaultyCopies());
            EXPECT_FALSE(part->isRestored());

            write("f.1", "text");
            EXPECT_EQ(readAll(*find(*file)), "text");
            EXPECT_FALSE(find(*file)->isLeftAlone());
            EXPECT_FALSE(queryFileCache()->testFaultyCopies());
        }
    }
}

#ifndef __SANITIZE_ADDRESS__ // which has to open files itself
/// A reload that has just tested the copy does not stand for the next one.
TEST_F(FileCacheTest, TestsACopyAgainEachTimeThatItFails)
{
    write("f.1", "text");
    const Owned<IFileDescriptor> file = describe("f", "text");
    const Owned<ILazyFileIO> part = find(*file);
    ReloadQueue &reloads = queryReloadQueue();
    rlimit usual;
    getrlimit(RLIMIT_NOFILE, &usual);
    const rlimit noFiles{0, usual.rlim_max};
    for (unsigned i = 0; i < 2; ++i) {
        setrlimit(RLIMIT_NOFILE, &noFiles);
        const std::string error = errorOf([&] { readAll(*part); });
        setrlimit(RLIMIT_NOFILE, &usual);
        EXPECT_THAT(error, HasSubstr("Failed to open file"));
        EXPECT_NE(part->getFault(), "");
        ASSERT_TRUE(reloads.awaitWork(5000));
        ReloadQueue::Batch batch;
        reloads.take(batch);
        EXPECT_FALSE(queryFileCache()->testFaultyCopies());
        EXPECT_EQ(part->getFault(), "");
        reloads.endReload();
        part->close();
    }
}
#endif

/// Otherwise nobody would test them again.
TEST_F(FileCacheTest, FaultyCopiesStayKnownWhileUnusedOnesAreReleased)
{
    write("f.1", "text");
    const Owned<IFile> target(createFileObject(pathOf("f.1").c_str()));
    const Owned<CQuirnLazyFileIO> part(new CQuirnLazyFileIO(target.get(), {}));
    LiveFiles live;
    live.faulty.emplace_back(part.getLink());
    auto areOthers = [&] { return live.releaseFaulty([](auto &) { return false; }); };
    std::atomic<bool> done{false};
    std::thread closer([&] {
        while (!done)
            areOthers();
    });
    unsigned missed = 0;
    for (unsigned i = 0; i < 20000; ++i)
        missed += !areOthers();
    done = true;
    closer.join();
    EXPECT_EQ(missed, 0u);
}

TEST_F(FileCacheTest, RemovesEmptyDirectories)
{
    std::filesystem::create_directories(pathOf("a/b"));
    write("c/f", "text");
    std::filesystem::create_directories(directory + "/elsewhere/empty");
    std::filesystem::create_symlink(directory + "/elsewhere", pathOf("link"));
    StringBuffer info;
    const std::string base = dataDirectory();
    queryFileCache()->flushUnusedDirectories(base.c_str(), base.c_str(), info);
    EXPECT_EQ(info.text(), "<Directory>" + base + "/a/b</Directory>\n<Directory>" + base + "/a</Directory>\n");
    EXPECT_TRUE(std::filesystem::exists(pathOf("c/f")));
    EXPECT_TRUE(std::filesystem::exists(pathOf("link/empty")));
}
