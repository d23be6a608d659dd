#include "platform/core/clock.h"
#include "platform/core/containers.h"
#include "platform/io/file.h"
#include "platform/observe/statistics.h"
#include "platform/tree/tree.h"
#include "platform/tree/xml.h"
#include "tests/io/support.h"
#include <atomic>
#include <functional>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace {

std::string contentOf(const std::string &path)
{
    StringBuffer text;
    EXPECT_TRUE(readWholeFile(path.c_str(), text)) << path;
    return std::string(text.text(), text.length());
}

std::string entriesIn(const std::string &path)
{
    Owned<IFile> directory(createFileObject(path.c_str()));
    StringArray names;
    directory->getEntries(names);
    StringBuffer joined;
    for (unsigned i = 0; i < names.length(); i++)
        joined.append(names.item(i) + path.size() + 1).append(' ');
    return joined.text();
}

TEST(Files, OpenModesKeepOrDropTheContent)
{
    TestDirectory dir;
    Owned<IFile> file(createFileObject((dir / "data").c_str()));
    EXPECT_EQ(file->open(IFOread), nullptr);
    EXPECT_EQ(errno, ENOENT);
    EXPECT_EQ(file->size(), unknownFileSize);

    Owned<IFileIO> io(file->open(IFOwrite));
    io->write(2, 3, "cde");
    io->write(0, 2, "ab");
    io.take(file->open(IFOwrite));
    char text[10];
    EXPECT_EQ(io->read(1, sizeof(text), text), 4u); // short only because the file ends
    EXPECT_EQ(std::string(text, 4), "bcde");
    EXPECT_EQ(io->read(100, sizeof(text), text), 0u);
    EXPECT_EQ(io->appendFile(file.get(), 1, 2), 2u);
    EXPECT_EQ(contentOf(dir / "data"), "abcdebc");
    EXPECT_EQ(io->getStatistic(StSizeFileRead), 4u);
    EXPECT_EQ(io->getStatistic(StNumFileWrites), 1u);

    io->close();
    io->close();
    EXPECT_EQ(codeOf([&] { io->read(0, 1, text); }), EBADF);
    io.take(file->open(IFOcreate));
    EXPECT_EQ(io->size(), 0u);
    EXPECT_EQ(codeOf([&] { io->write(~0ull - 3, 10, text); }), EOVERFLOW);

    Owned<IFile> directory(createFileObject(dir.path.c_str()));
    EXPECT_EQ(directory->open(IFOread), nullptr);
}

// A descriptor number that is given back too early belongs to another file soon.
TEST(Files, ClosingWhileOthersReadNeverReadsAnotherFile)
{
    TestDirectory dir;
    atomicWriteFile((dir / "right").c_str(), std::string(4096, 'r').c_str());
    atomicWriteFile((dir / "wrong").c_str(), std::string(4096, 'w').c_str());
    Owned<IFile> right(createFileObject((dir / "right").c_str())), wrong(createFileObject((dir / "wrong").c_str()));
    std::atomic<unsigned> mixed{0};
    for (unsigned round = 0; round < 200; round++) {
        Owned<IFileIO> io(right->open(IFOread));
        std::vector<std::thread> readers;
        for (unsigned i = 0; i < 3; i++)
            readers.emplace_back([&] {
                char text[4096];
                while (codeOf([&] {
                           if (io->read(0, sizeof(text), text) != sizeof(text) || text[4095] != 'r')
                               mixed++;
                       }) == 0)
                    ;
            });
        io->close();
        Owned<IFileIO> next(wrong->open(IFOread));
        for (auto &reader : readers)
            reader.join();
    }
    EXPECT_EQ(mixed, 0u);
}

TEST(Files, DirectoriesAreListedSortedAndRemovedOnlyWhenEmpty)
{
    TestDirectory dir;
    Owned<IFile> deep(createFileObject((dir / "a/b/c/").c_str()));
    EXPECT_TRUE(deep->makeDirectory());
    EXPECT_TRUE(deep->makeDirectory());
    atomicWriteFile((dir / "a/z").c_str(), "z");
    ASSERT_EQ(symlink("/etc", (dir / "a/link").c_str()), 0);
    EXPECT_EQ(entriesIn(dir / "a"), "b link z ");
    EXPECT_EQ(entriesIn(dir / "none"), "");

    Owned<IFile> parent(createFileObject((dir / "a").c_str())), link(createFileObject((dir / "a/link").c_str())),
        file(createFileObject((dir / "a/z").c_str())), below(createFileObject((dir / "a/z/x").c_str()));
    EXPECT_FALSE(parent->remove());
    EXPECT_TRUE(link->remove()); // the link alone
    EXPECT_TRUE(std::filesystem::exists("/etc"));
    EXPECT_FALSE(below->makeDirectory()); // its parent is a file
    EXPECT_FALSE(below->remove());
    EXPECT_TRUE(file->remove());
    EXPECT_FALSE(file->remove());
    EXPECT_EQ(entriesIn(dir / "a"), "b ");
}

TEST(Files, MappedFilesShowTheWholeContent)
{
    TestDirectory dir;
    atomicWriteFile((dir / "data").c_str(), "mapped");
    atomicWriteFile((dir / "empty").c_str(), "");
    Owned<IFile> file(createFileObject((dir / "data").c_str())), empty(createFileObject((dir / "empty").c_str())),
        none(createFileObject((dir / "none").c_str()));
    Owned<IMappedFile> mapped(file->openMapped());
    file->remove();
    EXPECT_EQ(std::string((const char *)mapped->queryData(), mapped->querySize()), "mapped");
    mapped.take(empty->openMapped());
    EXPECT_EQ(mapped->querySize(), 0u);
    EXPECT_EQ(none->openMapped(), nullptr);
}

TEST(Files, PipesInThePlaceOfDataHoldNobodyUp)
{
    TestDirectory dir;
    ASSERT_EQ(mkfifo((dir / "pipe").c_str(), 0600), 0);
    Owned<IFile> pipe(createFileObject((dir / "pipe").c_str()));
    EXPECT_EQ(pipe->size(), unknownFileSize);
    EXPECT_EQ(pipe->openMapped(), nullptr);
}

TEST(Files, CopyHasTheSourcesTimeAndNoNameBeforeItIsWhole)
{
    TestDirectory dir;
    const std::string text = makeText(5000);
    atomicWriteFile((dir / "source").c_str(), text.c_str());
    atomicWriteFile((dir / "target").c_str(), "earlier");
    Owned<IFile> source(createFileObject((dir / "source").c_str())), target(createFileObject((dir / "target").c_str()));
    CDateTime modified, copied;
    modified.setText("2021-02-03T04:05:06.789012");
    source->setModified(modified);

    struct Cancel : ICopyFileProgress
    {
        explicit Cancel(offset_t _after) : after(_after) {}
        CFPmode onProgress(offset_t copied, offset_t total) override
        {
            last = copied;
            return copied > after ? CFPcancel : CFPcontinue;
        }
        offset_t after, last = 0;
    };
    Cancel soon(20000), never(text.size());
    EXPECT_FALSE(copyFile(target.get(), source.get(), 8192, &soon));
    EXPECT_EQ(contentOf(dir / "target"), "earlier");
    EXPECT_EQ(entriesIn(dir.path), "source target ");

    EXPECT_TRUE(copyFile(target.get(), source.get(), 8192, &never, CFflush_rdwr));
    EXPECT_EQ(never.last, text.size());
    EXPECT_EQ(contentOf(dir / "target"), text);
    ASSERT_TRUE(target->getModified(copied));
    EXPECT_TRUE(copied == modified);
    EXPECT_EQ(entriesIn(dir.path), "source target ");

    Owned<IFile> missing(createFileObject((dir / "missing").c_str()));
    EXPECT_EQ(codeOf([&] { copyFile(target.get(), missing.get()); }), ENOENT);
    EXPECT_EQ(codeOf([&] { createHardLink(target->queryFilename(), source->queryFilename()); }), EEXIST);
    createHardLink((dir / "link").c_str(), source->queryFilename());
    EXPECT_EQ(contentOf(dir / "link"), text);
}

TEST(Files, ReplacingKeepsTheModeAndLeavesNothingBehind)
{
    TestDirectory dir;
    const std::string path = dir / "new/file";
    struct stat info;
    atomicWriteFile(path.c_str(), "one");
    ASSERT_EQ(stat(path.c_str(), &info), 0);
    EXPECT_EQ(info.st_mode & 0777, 0640u);
    chmod(path.c_str(), 0604);
    atomicWriteFile(path.c_str(), 3, "t\0o");
    ASSERT_EQ(stat(path.c_str(), &info), 0);
    EXPECT_EQ(info.st_mode & 0777, 0604u);
    EXPECT_EQ(contentOf(path), std::string("t\0o", 3));
    EXPECT_EQ(entriesIn(dir / "new"), "file ");
    for (const char *name :
         {"new/.tmp-12", "new/.tmp-0123456789abcdef01234567"}) // a killed process has left the latter
        atomicWriteFile((dir / name).c_str(), "x");
    StringArray files;
    Owned<IFile>(createFileObject((dir / "new").c_str()))->getEntries(files);
    removeLeftTemporaries(files);
    EXPECT_EQ(entriesIn(dir / "new"), ".tmp-0123456789abcdef01234567 .tmp-12 file ");
    removeLeftTemporaries(files, 0);
    EXPECT_EQ(entriesIn(dir / "new"), ".tmp-12 file ");
    EXPECT_NE(codeOf([&] { atomicWriteFile((path + "/below").c_str(), "x"); }), 0);

    Owned<IPropertyTree> tree(createPTreeFromXMLString("<Settings a='1'><Item/></Settings>"));
    savePTreeAsXML(path.c_str(), tree.get());
    Owned<IPropertyTree> again(createPTreeFromXMLString(contentOf(path).c_str()));
    EXPECT_EQ(again->readInt("@a"), 1);
    EXPECT_TRUE(again->exists("Item"));
}

TEST(Files, WholeFilesAreReadWhateverSizeTheyReport)
{
    TestDirectory dir;
    StringBuffer text("before ");
    EXPECT_FALSE(readWholeFile((dir / "none").c_str(), text));
    EXPECT_FALSE(readWholeFile(dir.path.c_str(), text));
    EXPECT_STREQ(text.text(), "before ");
    EXPECT_NE(contentOf("/proc/self/status").find("VmRSS"), std::string::npos); // reports 0 bytes
    atomicWriteFile((dir / "long").c_str(), makeText(10).c_str());
    EXPECT_EQ(codeOf([&] { readWholeFile((dir / "long").c_str(), text, 100); }), EFBIG);
}

TEST(Files, OnlyThoseThatAreKnownToBeMissingDoNotExist)
{
    TestDirectory dir;
    atomicWriteFile((dir / "file").c_str(), "text");
    ASSERT_EQ(symlink("loop", (dir / "loop").c_str()), 0); // nobody can tell where it leads
    for (const std::string &name : {std::string("none"), std::string("file/none"), std::string(300, 'x')}) {
        Owned<IFile> file(createFileObject((dir / name).c_str()));
        CDateTime time;
        StringBuffer text;
        EXPECT_FALSE(file->exists() || file->isDirectory() || file->getModified(time)) << name;
        EXPECT_EQ(file->size(), unknownFileSize) << name;
        EXPECT_FALSE(readWholeFile(file->queryFilename(), text)) << name;
    }
    Owned<IFile> loop(createFileObject((dir / "loop").c_str()));
    CDateTime time;
    StringBuffer text;
    for (const std::function<void()> &ask : std::initializer_list<std::function<void()>>{
             [&] { loop->exists(); }, [&] { loop->isDirectory(); }, [&] { loop->getModified(time); },
             [&] { loop->size(); }, [&] { readWholeFile(loop->queryFilename(), text); },
             [&] { getFileStamp(loop->queryFilename()); }, [&] { findBelow((dir / "").c_str(), "loop/x", text); },
             [&] { atomicWriteFile(loop->queryFilename(), "text"); }})
        EXPECT_EQ(codeOf(ask), ELOOP);
}

TEST(Files, RemoteNamesOfThisMachineAreLocalFiles)
{
    static std::string asked;
    setRemoteFileProvider([](const char *name) -> IFile * {
        asked = name;
        return nullptr;
    });
    struct
    {
        const char *name, *local, *remote, *url;
    } cases[] = {
        {"/data/x", "/data/x", "", ""},
        {"//127.0.0.1/data/x", "/data/x", "", ""},
        {"//192.0.2.7/data/x", nullptr, "//192.0.2.7/data/x", ""},
        {"//[2001:db8::1]:7100/data/x", nullptr, "//[2001:db8::1]:7100/data/x", ""},
        {"https://example.com/x", nullptr, "https://example.com/x", "url"},
    };
    for (auto &c : cases) {
        asked.clear();
        Owned<IFile> file(createFileObject(c.name));
        EXPECT_EQ(asked, c.remote);
        EXPECT_STREQ(file->queryFilename(), c.local ? c.local : c.remote);
        EXPECT_EQ(file->isURL(), *c.url != 0) << c.name;
        EXPECT_TRUE(c.local || !file->exists());
    }
    setRemoteFileProvider(nullptr);

    RemoteFilename name;
    name.set("//192.0.2.7/data/x");
    EXPECT_FALSE(name.isLocal());
    name.setEndpoint(SocketEndpoint(IpAddress("192.0.2.8"), 0));
    StringBuffer text;
    EXPECT_STREQ(name.getRemotePath(text).text(), "//192.0.2.8/data/x");
}

TEST(Files, ExternalCommandsGetInputAndGiveAllOutput)
{
    StringBuffer output;
    EXPECT_EQ(runExternalCommand("sh -c \"echo out; echo bad >&2; exit 3\"", ".", nullptr, output), 3u);
    EXPECT_STREQ(output.text(), "out\nbad\n");
    output.clear();
    const std::string text = makeText(10000); // more than two pipes hold: both ends must go on at once
    EXPECT_EQ(runExternalCommand("cat", ".", text.c_str(), output), 0u);
    EXPECT_EQ(text, output.text());
    EXPECT_EQ(runExternalCommand("true", ".", text.c_str(), output), 0u); // reads nothing
    EXPECT_EQ(runExternalCommand("/no/such/program", ".", nullptr, output), 127u);
}

TEST(Files, SpillFilesHaveNoName)
{
    TestDirectory dir;
    Owned<IFileIO> spill(createUnlinkedFile(dir.path.c_str()));
    spill->write(0, 5, "spill");
    char text[5];
    EXPECT_EQ(spill->read(0, 5, text), 5u);
    EXPECT_EQ(entriesIn(dir.path), "");
    Owned<IFileIO>(createUnlinkedFile((dir / "var/spill").c_str()));
    EXPECT_EQ(entriesIn(dir / "var"), "spill ") << "somebody may have removed it";
    EXPECT_EQ(codeOf([&] { createUnlinkedFile("/proc/none"); }), ENOENT);
}

TEST(Files, SentinelHoldsTheProcessId)
{
    TestDirectory dir;
    setenv("QUIRN_SENTINEL", (dir / "sentinel").c_str(), 1);
    Owned<IFile> sentinel(createSentinelTarget());
    writeSentinelFile(sentinel.get());
    EXPECT_EQ(atoi(contentOf(sentinel->queryFilename()).c_str()), getpid());
    removeSentinelFile(sentinel.get());
    EXPECT_FALSE(sentinel->exists());
    removeSentinelFile(nullptr);
    writeSentinelFile(nullptr);
}

} // namespace
