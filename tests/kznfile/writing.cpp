// Files that queries write, and what is left when they fail.
#include "kzn/kzn/errors.h"
#include "kzn/kznfile/fileioarray.h"
#include "kzn/kznfile/filelookup.h"
#include "kzn/kznfile/partlocations.h"
#include "kzn/kznfile/writehandler.h"
#include "platform/fileservice/fileservice.h"
#include "platform/remotefile/remotefile.h"
#include "platform/store/catalogue.h"
#include "platform/store/filemark.h"
#include "tests/kznpilk/node.h"

#include <csignal>
#include <fcntl.h>
#include <fstream>
#include <set>
#include <sys/ptrace.h>
#include <sys/syscall.h>
#include <sys/wait.h>

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class KilledWriting : public NodeTest
{
protected:
    Owned<IQuirnWriteHandler> open(const char *name, bool overwrite, const char *clusters = "testnode")
    {
        StringArray names;
        splitList(clusters, ',', names);
        bool isPath = *name == '/';
        Owned<ILocalOrDistributedFile> file(
            createLocalOrDistributedFile(name, isPath, !isPath, AccessMode::writeSequential, true, &names));
        return Owned<IQuirnWriteHandler>(createQuirnWriteHandler(pilk.get(), file.detach(), names, overwrite));
    }
    static void fill(IQuirnWriteHandler &handler, const std::string &text)
    {
        Owned<IFileIO> out(handler.queryFile()->open(IFOcreate));
        out->write(0, size32_t(text.size()), text.data());
        out->close();
    }
    std::string writeFile(const char *name, const std::string &text, bool overwrite)
    {
        return errorOf([&] {
            Owned<IQuirnWriteHandler> handler = open(name, overwrite);
            fill(*handler, text);
            handler->finish(true, nullptr);
        });
    }
    /// Its text, from where the catalogue says that it is.
    static std::string readFile(const char *name)
    {
        if (*name == '/') {
            StringBuffer text;
            return readWholeFile(name, text) ? text.text() : "none";
        }
        Owned<IDistributedFile> file(lookupDistributedFile(name, AccessMode::none, true));
        if (!file)
            return "none";
        Owned<IFileDescriptor> parts(file->getDescriptor());
        StringBuffer path, text;
        parts->queryPartAt(0)->getLocalPath(path, 0);
        EXPECT_TRUE(readWholeFile(path.text(), text)) << path.text();
        EXPECT_EQ(parts->queryPartAt(0)->queryProperties().readInt64("@size"), text.length());
        return text.text();
    }
    std::vector<std::string> filesIn(const std::string &where) const
    {
        std::vector<std::string> names;
        for (auto &entry : std::filesystem::recursive_directory_iterator(directory + "/" + where))
            if (entry.is_regular_file())
                names.push_back(entry.path().filename());
        return names;
    }

    Owned<IQuirnPilkHelper> pilk;
};

class Writing : public KilledWriting
{
protected:
    Writing() { pilk.take(connectToPilk(60000)); }
};

} // namespace

TEST_F(Writing, ReplacesAFileOnlyByAWholeOne)
{
    std::filesystem::create_directories(directory + "/data/s");
    const std::string path = directory + "/data/s/plain";
    for (const char *name : {"s::f", path.c_str()}) {
        SCOPED_TRACE(name);
        EXPECT_EQ(writeFile(name, "first", false), "");
        Owned<IQuirnWriteHandler> failed = open(name, true), forgotten = open(name, true), late = open(name, true);
        for (auto *handler : {&failed, &forgotten, &late})
            fill(**handler, "half");
        EXPECT_EQ(readFile(name), "first");
        failed->finish(false, nullptr);
        forgotten.clear();
        EXPECT_EQ(writeFile(name, "second", true), "");
        EXPECT_THAT(writeFile(name, "third", false), HasSubstr("4125"));
        EXPECT_EQ(readFile(name), "second");
        late->finish(true, nullptr);
        EXPECT_EQ(readFile(name), "half");
        late.clear();
        EXPECT_EQ(filesIn("data").size(), 1u) << "nothing else is left";
        std::filesystem::remove_all(directory + "/data/s");
        std::filesystem::create_directories(directory + "/data/s");
    }
}

TEST_F(Writing, PublishesTheFilesOfARunTogether)
{
    auto writeWith = [this](INewFiles *files, const char *name, const char *text) {
        Owned<IQuirnWriteHandler> handler = open(name, true);
        handler->publishWith(files);
        fill(*handler, text);
        handler->finish(true, nullptr);
    };
    EXPECT_EQ(writeFile("s::f", "old", false), "");
    Owned<INewFiles> files(createNewFiles());
    for (const char *text : {"first", "second"}) // the run may write a file again
        for (const char *name : {"s::f", "s::g"})
            writeWith(files.get(), name, text);
    EXPECT_EQ(readFile("s::f") + readFile("s::g"), "oldnone");
    EXPECT_TRUE(Owned<IDistributedFile>(files->find("S::F")));
    EXPECT_FALSE(Owned<IDistributedFile>(files->find("s::h")));
    files->publish();
    EXPECT_EQ(readFile("s::f") + readFile("s::g"), "secondsecond");

    files.take(createNewFiles());
    writeWith(files.get(), "s::f", "third");
    files.clear(); // the run has failed
    EXPECT_EQ(readFile("s::f"), "second");
    EXPECT_EQ(filesIn("data").size(), 2u) << "nothing else is left";
}

TEST_F(Writing, RemovesCopiesOfWhatTheCatalogueHasNoMore)
{
    const std::string copies = directory + "/copies";
    std::filesystem::create_directories(copies);
    auto copy = [&](bool isMarked) {
        for (const std::string &name : filesIn("data"))
            if (findUniqueSuffix(name.c_str()) && name[0] != '.') {
                if (isMarked)
                    markCopyOfVersion((copies + "/" + name).c_str());
                std::ofstream(copies + "/" + name) << "copy";
                std::ofstream(copies + "/another-part" + findUniqueSuffix(name.c_str())) << "by somebody else";
            }
    };
    EXPECT_EQ(writeFile("s::f", "first", false), "");
    copy(false); // by somebody else
    EXPECT_EQ(writeFile("s::f", "second", true), "");
    copy(true);
    clearOldCopies(copies.c_str());
    EXPECT_EQ(filesIn("copies").size(), 5u) << "another's files, a copy and its mark";
    EXPECT_EQ(writeFile("s::f", "third", true), "");
    clearOldCopies(copies.c_str());
    EXPECT_EQ(filesIn("copies").size(), 3u);
}

TEST_F(Writing, ReplacesWhatItWroteUnderAnotherAddress)
{
    auto changeAddress = [] {
        Owned<IRemoteConnection> entry(querySDS().connect("Files/File[@name='s::f']/Cluster", 0, StoreModeWrite, 5000));
        entry->queryTree()->setAttribute("@nodes", "10.9.0.7");
        entry->commit();
    };
    EXPECT_EQ(writeFile("s::f", "first", false), "");
    Owned<IDistributedFile> file(lookupDistributedFile("s::f", AccessMode::none, true));
    Owned<IFileDescriptor> present(file->getDescriptor());
    changeAddress();
    Owned<IDistributedFile>(queryDistributedFileDirectory().createFile(present.get()))->publishAs("s::f", true);
    EXPECT_EQ(readFile("s::f"), "first") << "the same file, where it is now";
    changeAddress();
    EXPECT_EQ(writeFile("s::f", "second", true), "");
    EXPECT_EQ(readFile("s::f"), "second");
    EXPECT_EQ(filesIn("data").size(), 1u);
}

TEST_F(Writing, LaterQueriesSeeTheNewFile)
{
    auto find = [] {
        return Owned<const IResolvedFile>(
            resolveLFNusingPilkOrLocal("s::f", {true, true, true}, AccessMode::readRandom, false, false));
    };
    EXPECT_EQ(writeFile("s::f", "old", false), "");
    Owned<const IResolvedFile> before = find();
    EXPECT_EQ(find().get(), before.get());
    EXPECT_EQ(writeFile("s::f", "newer", true), "");
    EXPECT_EQ(find()->getFileSize(), 5u);
    EXPECT_EQ(before->getFileSize(), 3u);
}

/// The parts of the old file are deleted at once, at any moment between a lookup and the opening of the file.
TEST_F(Writing, QueriesThatNameTheFileAtRunTimeReadItWhileItIsReplaced)
{
    constexpr unsigned testMs = 1000, size = 4;
    EXPECT_EQ(writeFile("s::f", "aaaa", false), "");
    std::atomic<unsigned> replaced{0};
    std::thread writer([&] {
        for (const ElapsedTimer timer; timer.elapsedMs() < testMs; ++replaced)
            EXPECT_EQ(writeFile("s::f", std::string(size, char('a' + replaced % 26)), true), "");
    });
    std::set<std::string> wrong;
    for (const ElapsedTimer timer; timer.elapsedMs() < testMs;)
        wrong.insert(errorOf([] {
            const Owned<const IResolvedFile> file(
                resolveLFNusingPilkOrLocal("s::f", {false, false, true}, AccessMode::readRandom, false, false));
            const Owned<IFileIOArray> parts(file ? file->getIFileIOArray(true, 0) : nullptr);
            offset_t base;
            const Owned<IFileIO> part(parts ? parts->getFilePart(1, base) : nullptr);
            char text[size + 1] = {};
            if (!part || part->read(0, size, text) != size || std::string(size, *text) != text)
                throwErrorf(errorFile, "%s, read \"%s\"", part ? "open" : "missing", text);
        }));
    writer.join();
    EXPECT_GT(replaced, 20u);
    EXPECT_THAT(wrong, ElementsAre(""));
}

TEST_F(Writing, KeepsTheRowsWhenTheStoreIsOutOfReach)
{
    Owned<IQuirnWriteHandler> handler = open("s::f", false);
    fill(*handler, "rows");
    std::filesystem::rename(storeDirectory(), directory + "/away");
    std::ofstream{storeDirectory()}; // so that the node does not connect again, nor makes a new one
    pilk->disconnect();
    const std::string error = errorOf([&] { handler->finish(true, nullptr); });
    const std::string path = handler->queryFile()->queryFilename();
    handler.clear();
    EXPECT_THAT(error, HasSubstr("Its rows are in " + path));
    EXPECT_EQ(readFile(path.c_str()), "rows");
}

TEST_F(Writing, PutsTheFileOnEachCluster)
{
    Owned<IPropertyTree> hosts(createPTreeFromXMLString(
        ("<Q><RemoteFiles><Host address='10.9.0.2' directory='" + directory + "/other'/></RemoteFiles></Q>").c_str()));
    std::filesystem::create_directories(directory + "/other");
    installDefaultFileHooks(hosts.get());
    write("Groups/Group[@name='a']", "<Group><Node address='10.9.0.7'/><Node address='127.0.0.1'/></Group>");
    write("Groups/Group[@name='b']", "<Group><Node address='10.9.0.2'/></Group>");
    write("Groups/Group[@name='c']", "<Group><Node address='10.9.0.3'/><Node address='10.9.0.2'/></Group>");

    for (const char *clusters : {"a,testnode", "a,b,b", "b,c"})
        EXPECT_THAT(errorOf([&] { open("s::f", false, clusters); }), HasSubstr("occupies node already specified"));
    EXPECT_THAT(errorOf([&] { open("s::f", false, "b"); }), HasSubstr("1417"));
    EXPECT_THAT(errorOf([&] { open("s::f", false, "nowhere"); }), HasSubstr("Unknown cluster nowhere"));

    Owned<IQuirnWriteHandler> handler = open("s::f", false, "b,a");
    fill(*handler, "rows");
    handler->finish(true, nullptr);
    EXPECT_EQ(filesIn("other"), filesIn("data"));
    Owned<IDistributedFile> file(lookupDistributedFile("s::f", AccessMode::read, true));
    Owned<IFileDescriptor> parts(file->getDescriptor());
    StringBuffer labels;
    for (unsigned i = 0; i < parts->countClusters(); ++i)
        parts->getClusterLabel(i, labels).append(' ');
    EXPECT_STREQ(labels.text(), "a[2] b ");
    StringArray locations;
    appendRemoteLocations(*parts->queryPartAt(0), locations, nullptr, "b", true);
    ASSERT_EQ(locations.length(), 1u);
    EXPECT_EQ(Owned<IFile>(createFileObject(locations.item(0)))->size(), 4u);
    setRemoteFileProvider(nullptr);
}

namespace {

/// Another process that replaces one file again and again, once it is told to begin. Made before this one has threads.
class Writer
{
public:
    template <class F> explicit Writer(F writeNext)
    {
        if (pipe(begin) || pipe(progress) || (pid = fork()) < 0)
            abort();
        if (pid) {
            close(begin[0]);
            close(progress[1]);
            return;
        }
        close(begin[1]);
        for (char letter = 'a'; read(begin[0], &letter, 1) == 1;) // the end of the test ends it, too
            while (writeNext(letter) && ::write(progress[1], &letter, 1) == 1)
                letter = letter == 'z' ? 'a' : char(letter + 1);
        _exit(1);
    }
    /// Runs until it has published some files, and a moment longer.
    void killWhileWriting(unsigned afterMicroseconds)
    {
        char letter = 'a';
        ASSERT_EQ(::write(begin[1], &letter, 1), 1);
        for (unsigned files = 0; files < 3; ++files)
            ASSERT_EQ(read(progress[0], &letter, 1), 1);
        std::this_thread::sleep_for(std::chrono::microseconds(afterMicroseconds));
        ASSERT_EQ(kill(pid, SIGKILL), 0);
        int status;
        waitpid(pid, &status, 0);
        ASSERT_TRUE(WIFSIGNALED(status));
    }

private:
    int begin[2], progress[2];
    pid_t pid;
};

} // namespace

TEST_F(KilledWriting, LeavesAWholeFile)
{
    std::vector<Writer> writers;
    for (unsigned i = 0; i < 8; ++i)
        writers.emplace_back([this](char letter) {
            if (!pilk)
                pilk.take(connectToPilk(60000));
            return writeFile("s::f", std::string(1000u + unsigned(letter), letter), true).empty();
        });
    pilk.take(connectToPilk(60000));
    for (unsigned i = 0; i < writers.size(); ++i) {
        writers[i].killWhileWriting(700 * i);
        const std::string text = readFile("s::f");
        ASSERT_GE(text.size(), 1000u);
        EXPECT_EQ(text, std::string(text.size(), text[0]));
    }
}

TEST_F(KilledWriting, LeavesNothingForLong)
{
    Writer writer([this](char) {
        if (!pilk)
            pilk.take(connectToPilk(60000));
        Owned<IQuirnWriteHandler> handler = open("s::f", true);
        fill(*handler, "half");
        return handler.detach() != nullptr; // it never finishes
    });
    pilk.take(connectToPilk(60000));
    Owned<IQuirnWriteHandler> living = open("s::f", true);
    fill(*living, "whole");
    writer.killWhileWriting(0);
    EXPECT_GT(filesIn("data").size(), 3u);
    EXPECT_EQ(writeFile("s::g", "another", true), "");
    living->finish(true, nullptr);
    EXPECT_EQ(readFile("s::f"), "whole");
    EXPECT_EQ(filesIn("data").size(), 2u);
}

namespace {

/// Starts a process for each order, and ends it before the change to the disk of the number ordered. Made before this
/// process has threads.
class KilledProcesses
{
public:
    template <class P, class F> KilledProcesses(P prepare, F work)
    {
        if (pipe(orders) || pipe(answers) || (keeper = fork()) < 0)
            abort();
        if (!keeper) {
            close(orders[1]);
            for (unsigned change; read(orders[0], &change, sizeof change) == sizeof change;) {
                const pid_t process = fork();
                if (!process) {
                    prepare();
                    if (ptrace(PTRACE_TRACEME, 0, nullptr, nullptr) == 0)
                        raise(SIGSTOP);
                    work();
                    _exit(0);
                }
                const bool isKilled = killBefore(process, change);
                if (::write(answers[1], &isKilled, 1) != 1)
                    break;
            }
            _exit(0);
        }
        close(orders[0]);
        close(answers[1]);
    }
    ~KilledProcesses()
    {
        close(orders[1]);
        close(answers[0]);
        waitpid(keeper, nullptr, 0);
    }
    /// False: it has ended by itself.
    bool killBefore(unsigned change)
    {
        bool isKilled = false;
        EXPECT_EQ(::write(orders[1], &change, sizeof change), ssize_t(sizeof change));
        EXPECT_EQ(read(answers[0], &isKilled, 1), 1);
        return isKilled;
    }

private:
    static bool killBefore(pid_t process, unsigned change)
    {
        int status = 0;
        bool isFirst = true;
        for (waitpid(process, &status, 0); WIFSTOPPED(status); waitpid(process, &status, 0)) {
            if (std::exchange(isFirst, false))
                ptrace(PTRACE_SETOPTIONS, process, nullptr, PTRACE_O_TRACESYSGOOD | PTRACE_O_EXITKILL);
            else if (WSTOPSIG(status) == (SIGTRAP | 0x80) && isChange(process) && !change--)
                kill(process, SIGKILL);
            ptrace(PTRACE_SYSCALL, process, nullptr, nullptr);
        }
        return WIFSIGNALED(status);
    }
    static bool isChange(pid_t process)
    {
        __ptrace_syscall_info call;
        if (ptrace(PTRACE_GET_SYSCALL_INFO, process, sizeof call, &call) <= 0 || call.op != PTRACE_SYSCALL_INFO_ENTRY)
            return false;
        switch (call.entry.nr) {
        case SYS_openat:
            return call.entry.args[2] & O_CREAT;
        case SYS_pwrite64:
        case SYS_ftruncate:
        case SYS_fdatasync:
        case SYS_flock:
        case SYS_unlinkat:
        case SYS_renameat2:
#ifdef SYS_unlink
        case SYS_unlink:
        case SYS_rename:
        case SYS_link:
#endif
            return true;
        default:
            return false;
        }
    }

    int orders[2], answers[2];
    pid_t keeper;
};

} // namespace

TEST_F(KilledWriting, AtAnyMomentLeavesOneWholeFileAndNothingElse)
{
    KilledProcesses writers([this] { pilk.take(connectToPilk(60000)); }, [this] { writeFile("s::f", "new", true); }),
        removers([this] { pilk.take(connectToPilk(60000)); },
                 [] { queryDistributedFileDirectory().removeFile("s::f", 0); });
    pilk.take(connectToPilk(60000));
    for (KilledProcesses *processes : {&writers, &removers}) {
        std::set<std::string> left;
        unsigned change = 0;
        for (bool isKilled = true; isKilled; ++change) {
            SCOPED_TRACE(change);
            ASSERT_EQ(writeFile("s::f", "old", true), "");
            isKilled = processes->killBefore(change);
            left.insert(readFile("s::f"));
            ASSERT_EQ(writeFile("s::g", "other", true), "");
            ASSERT_EQ(filesIn("data").size(), readFile("s::f") == "none" ? 1u : 2u);
        }
        EXPECT_GT(change, 10u);
        EXPECT_THAT(left, ElementsAre(processes == &writers ? "new" : "none", "old"));
    }
}
