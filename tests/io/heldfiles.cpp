/*
 * Tests that files opened together keep their contents for every reader process, even after the
 * files on disk are replaced or removed. The fixture moves into a temporary directory and opens
 * names through its HeldFiles. It then forks a reader that asks for them over a socket pair while
 * the parent serves it. The reader writes what it saw into a file called read, which the parent
 * loads after the child has ended.
 */
#include "platform/io/heldfiles.h"
#include "tests/io/support.h"
#include <functional>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <thread>

class HeldFilesTest : public testing::Test
{
protected:
    HeldFilesTest() { std::filesystem::current_path(place.path); }
    ~HeldFilesTest() override { std::filesystem::current_path(before); }
    static void write(const std::string &name, const std::string &text) { std::ofstream(name) << text; }
    static void replace(const std::string &name, const std::string &text)
    {
        write("new", text);
        // The rename puts a different file under the name, so a descriptor that is open on the old
        // one still reads the old text. Writing in place would change it for the holder too.
        rename("new", name.c_str());
    }
    void openAll(const HeldFiles::Names &names)
    {
        // A non-empty result names a file that cannot be held yet, for instance because it was
        // just written. After 1000 tries, about 10 seconds, the loop gives up silently and the
        // expectations of the test have to fail.
        for (int i = 0; i < 1000 && !files.open(names).empty(); ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    /// Returns what a process reads in these files, whose names are separated by blanks, and the names that it has
    /// asked for. If "!" is before a name, the process replaces the file.
    std::string read(const std::string &names, HeldFiles::Names *asked = nullptr)
    {
        int ends[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends), 0);
        const pid_t reader = fork();
        if (!reader) {
            close(ends[0]);
            readHeldFiles(ends[1]);
            // _exit keeps the child from running the fixture's destructor and the remaining tests.
            // Its status is 0 only if writeAll could flush its output.
            _exit(writeAll(names));
        }
        // While the parent keeps its copy of this end open, the reader's exit would not show as
        // the end of the connection on ends[0].
        close(ends[1]);
        const HeldFiles::Names found = files.serve(ends[0]);
        close(ends[0]);
        int status = -1;
        waitpid(reader, &status, 0);
        EXPECT_EQ(status, 0);
        if (asked)
            *asked = found;
        StringBuffer text;
        readWholeFile("read", text);
        return text.text();
    }
    static int writeAll(const std::string &names)
    {
        std::ofstream out("read");
        std::istringstream each(names);
        for (std::string name; each >> name;)
            try {
                if (name[0] == '!') {
                    replace(name.substr(1), "own");
                    noteWrittenFile(name.c_str() + 1);
                    continue;
                }
                StringBuffer text;
                out << (readWholeFile(findHeldFile(name.c_str()).c_str(), text) ? text.text() : "-") << " ";
            } catch (IException *e) {
                e->Release();
                out << "refused ";
            }
        return !out.flush();
    }

    // Initialised before the constructor's body changes the directory, so the destructor can go
    // back there before place is destroyed.
    const std::filesystem::path before = std::filesystem::current_path();
    TestDirectory place;
    HeldFiles files;
};

TEST_F(HeldFilesTest, StayAsTheyWereForAllReaders)
{
    write("a", "a1");
    write("b", "b1");
    openAll({"a", "b", "missing"});
    const auto before = files.getHash("a");
    replace("a", "a2");
    unlink("b");
    HeldFiles::Names asked;
    EXPECT_EQ(read("a ./a b missing", &asked), "a1 a1 b1 - ");
    EXPECT_EQ(asked, (HeldFiles::Names{"a", "b", "missing"}));
    EXPECT_EQ(files.getHash("a"), before);
    EXPECT_FALSE(files.hasChanged("a"));
    EXPECT_FALSE(files.getHash("missing"));
    openAll({"a"});
    EXPECT_NE(files.getHash("a"), before);
    EXPECT_EQ(read("a !a a"), "a2 own ");
    EXPECT_EQ(read("a"), "own ");
}

TEST_F(HeldFilesTest, StayAsTheyWereWithoutAKeeper)
{
    write("a", "a1");
    const pid_t reader = fork();
    if (!reader) {
        readHeldFiles();
        // The second part runs only if the first writeAll returned 0. It truncates read, so the
        // text checked below is from the last pass alone: "own ", although a3 is on disk by then.
        _exit(writeAll("a !a a") || (replace("a", "a3"), writeAll("a")));
    }
    waitpid(reader, nullptr, 0);
    StringBuffer text;
    readWholeFile("read", text);
    EXPECT_STREQ(text.text(), "own ");
}

TEST_F(HeldFilesTest, NewNamesAreOfTheSameMomentOrRefused)
{
    for (const char *name : {"a", "b", "c"})
        write(name, std::string(name) + "1");
    openAll({"a"});
    EXPECT_EQ(read("b"), "b1 ");
    replace("b", "b2");
    EXPECT_EQ(read("b"), "b1 "); // the first reader has decided
    EXPECT_FALSE(files.areOutdated());
    // c was not among the opened names, and b has changed since, so c can no longer be shown to
    // belong to the same moment. The name a was opened and is still served.
    EXPECT_EQ(read("c a"), "refused a1 ");
    EXPECT_TRUE(files.areOutdated());
    openAll({"a", "b", "c"});
    EXPECT_FALSE(files.areOutdated());
    EXPECT_EQ(read("a b c"), "a1 b2 c1 ");
}

TEST_F(HeldFilesTest, ChangesAreNoticed)
{
    bool isNew = false;
    for (int i = 0; i < 100 && !isNew; ++i) { // on a busy machine, they may be old by the time they are opened
        write("a", "a1");
        write("b", "b1");
        isNew = !files.open({"a", "b"}).empty();
    }
    EXPECT_TRUE(isNew) << "others may be replaced right after these";
    openAll({"a", "b"});
    // With std::ios::in the file is not truncated or replaced. The same file changes from b1 to b2
    // at an equal size, so the size cannot give the change away.
    std::ofstream writer("b", std::ios::in);
    writer << "b2" << std::flush;
    EXPECT_TRUE(files.hasChanged("b"));
    EXPECT_FALSE(files.hasChanged("a"));
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    EXPECT_EQ(files.open({"a", "b"}), "b") << "it is open for more";
    writer.close();
    EXPECT_EQ(files.open({"a", "b"}), "");
}
