/*
 * Tests the process-wide log by writing messages and reading back what reached its file. The
 * fixture gives each test a fresh directory and captures standard error, and a test then opens a
 * log there, logs and compares the text. With a queue set, messages go to a writing thread, so
 * those tests also have to bring about full queues, late threads and a blocked writer. The open
 * log and the queue setting outlive a test, which is why the queue is turned off after each one. A
 * replacement for pthread_mutex_lock lets a test delay one chosen thread.
 */
#include "platform/core/process.h"
#include "platform/observe/log.h"
#include "platform/observe/monitor.h"
#include "platform/threads/thread.h"
#include "tests/kit/directory.h"
#include "tests/kit/errors.h"
#include "tests/kit/soon.h"

#include <gmock/gmock.h>

#include <atomic>
#include <cstdlib>
#include <dlfcn.h>
#include <fcntl.h>
#include <fstream>
#include <poll.h>
#include <sstream>
#include <string>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

// Thread-local, so only the thread that sets it is held up; the writer and the other threads lock
// without delay.
static thread_local unsigned lockDelayMs = 0;

/// Has a thread lose the processor before it takes the next lock.
int pthread_mutex_lock(pthread_mutex_t *mutex) noexcept
{
    // This definition takes the calls meant for the system's function, so the real one has to be
    // looked up as the next symbol of that name. Calling it by name would recurse.
    static const auto systems = reinterpret_cast<decltype(&pthread_mutex_lock)>(dlsym(RTLD_NEXT, "pthread_mutex_lock"));
    // The exchange clears the delay before the sleep starts, so one setting delays one lock, and a
    // lock taken inside sleepMs is not delayed again.
    if (lockDelayMs)
        sleepMs(std::exchange(lockDelayMs, 0));
    return systems(mutex);
}

namespace {
// Each test logs into a directory of its own; the log goes back to it alone.
class LogTest : public testing::Test
{
protected:
    void SetUp() override
    {
        testing::internal::CaptureStderr(); // where every line goes, too
    }
    void TearDown() override
    {
        // The queue setting belongs to the process, not to the fixture; left on, it would change
        // how the next test's lines are written. Every test must also end with a capture running,
        // since the next line fetches it.
        setLogQueue(0, 0);
        testing::internal::GetCapturedStderr();
    }
    std::string openFile()
    {
        StringBuffer used;
        std::string path = directory + "one.txt";
        // The call reports through its last argument the directory it logs into: for a path ending
        // in "one.txt" that is the part before the file name, separator included.
        openComponentLog("quirn", path.c_str(), used);
        EXPECT_EQ(directory, used.text());
        return path;
    }
    static size_t countLines(const std::string &text) { return size_t(std::count(text.begin(), text.end(), '\n')); }

    const TestDirectory place;
    // Must be declared after the directory object it is made from, since members are initialised
    // in that order. It has to end in a separator because the tests append file names directly.
    const std::string directory = place / "";
};

TEST_F(LogTest, LineHoldsTimeThreadJobPrefixAndCode)
{
    std::string path = openFile();
    JobNameScope job("job7");
    logOperatorError(1426, "no room for %s", "it");
    // The pattern is anchored at both ends, so the file must hold this one line and nothing else,
    // such as a heading.
    EXPECT_THAT(readFile(path),
                ContainsRegex("^[0-9]{4}-[0-9]{2}-[0-9]{2} [0-9]{2}:[0-9]{2}:[0-9]{2}\\.[0-9]{3} [0-9]+ "
                              "\\[job7\\] ERROR 1426: no room for it\n$"));
}

TEST_F(LogTest, TextCannotForgeLines)
{
    std::string path = openFile();
    DBGLOG("%s", "a\n2024-01-01 ERROR: forged\r\nb\x1b[2J\rc\td\n\n");
    std::string text = readFile(path);
    // Each line break inside the text starts a continuation marked with a bar, so a forged line
    // cannot pass for a real one. The carriage return before a line feed vanishes, a lone one
    // becomes \x0D, the escape character becomes \x1B, a tab stays, and the line feeds at the end
    // are dropped. That leaves three lines.
    EXPECT_THAT(text, HasSubstr(" a\n    | 2024-01-01 ERROR: forged\n    | b\\x1B[2J\\x0Dc\td\n"));
    EXPECT_EQ(countLines(text), 3u);
}

TEST_F(LogTest, LongTextIsWhole)
{
    std::string path = openFile();
    std::string text(5000, 'x');
    // The exclamation mark comes after the 5000 characters, so text cut off at a fixed buffer size
    // would miss it.
    DBGLOG("%s!", text.c_str());
    EXPECT_THAT(readFile(path), HasSubstr(text + "!\n"));
}

TEST_F(LogTest, DirectoryGetsOneFileADay)
{
    StringBuffer used;
    // A path that ends in a separator names a directory; the file in it is then called after the
    // component and the local date.
    openComponentLog("quirn", directory.c_str(), used);
    DBGLOG("hello");
    char name[64];
    time_t now = time(nullptr);
    strftime(name, sizeof(name), "quirn.%Y-%m-%d.log", localtime(&now));
    EXPECT_THAT(readFile(directory + name), HasSubstr("hello\n"));
}

TEST_F(LogTest, FileThatCannotBeOpenedLeavesTheOldOne)
{
    std::string path = openFile();
    StringBuffer used;
    // The failed open throws with the system's error code, keeps the old file in use and leaves
    // the output string empty.
    EXPECT_EQ(codeOf([&] { openComponentLog("quirn", (directory + "missing/").c_str(), used); }), ENOENT);
    DBGLOG("still here");
    EXPECT_THAT(readFile(path), HasSubstr("still here"));
    EXPECT_TRUE(used.isEmpty());
}

TEST_F(LogTest, QueueKeepsOrderAndEveryLineOfManyThreads)
{
    std::string path = openFile();
    setLogQueue(64, 10); // often full
    constexpr int numThreads = 4, lines = 2000;
    std::vector<std::thread> threads;
    for (int t = 0; t < numThreads; t++)
        threads.emplace_back([t] {
            for (int i = 0; i < lines; i++)
                DBGLOG("t%d n%d.", t, i);
        });
    for (std::thread &thread : threads)
        thread.join();
    // Joining the threads only means that their messages were handed over; some may still be
    // queued, so the file is read after the flush.
    flushLog();
    std::string text = readFile(path);
    EXPECT_EQ(countLines(text), size_t(numThreads * lines));
    for (int t = 0; t < numThreads; t++) {
        size_t place = 0;
        for (int i = 0; i < lines; i++) {
            std::string wanted = "t" + std::to_string(t) + " n" + std::to_string(i) + ".";
            // Searching on from the last find proves the order within one thread, while lines of
            // other threads may lie between. The dot ends the number, so "n1." is not found in
            // "n10.".
            place = text.find(wanted, place);
            ASSERT_NE(place, std::string::npos) << wanted;
        }
    }
}

TEST_F(LogTest, NoLineIsLostWhileTheQueueComesAndGoes)
{
    std::string path = openFile();
    constexpr int numThreads = 4, lines = 5000;
    std::atomic<int> running{numThreads};
    std::vector<std::thread> threads;
    for (int t = 0; t < numThreads; t++)
        threads.emplace_back([&running] {
            for (int i = 0; i < lines; i++)
                DBGLOG("line");
            --running;
        });
    // Switches the queue on and off for as long as any thread still logs, so messages meet both
    // ways of writing and the change between them.
    while (running) {
        setLogQueue(64, 10);
        setLogQueue(0, 0);
    }
    for (std::thread &thread : threads)
        thread.join();
    // The loop's last step leaves the queue off, so no flush is needed before counting the 20000
    // lines.
    EXPECT_EQ(countLines(readFile(path)), size_t(numThreads * lines));
}

/// Who comes late for a line that is written already wakes the writer, too, and the next line has to wake it again.
TEST_F(LogTest, ALineIsWrittenAtOnceThoughOneBeforeItWokeTheWriterTwice)
{
    openFile();
    setLogQueue(1000, 10);
    const Owned<IUserMetric> written(createUserMetric("lines", "line"));
    constexpr unsigned silenceMs = 100, lateMs = 300; // behind a silence the writer waits for no more lines
    sleepMs(silenceMs);
    std::thread late([] {
        // Delays the first lock that the next DBGLOG takes through the function above. The main
        // thread logs after about 100 ms and so overtakes this line by about 200 ms.
        lockDelayMs = lateMs;
        DBGLOG("line");
    });
    sleepMs(silenceMs);
    DBGLOG("line");
    late.join();
    EXPECT_TRUE(soon([&] { return written->getValue() == 2; }));
    sleepMs(silenceMs);
    DBGLOG("line");
    EXPECT_TRUE(soon([&] { return written->getValue() == 3; }));
}

TEST_F(LogTest, FullQueueDropsOldestButNoErrorsAndSaysSo)
{
    // A pipe that nobody reads yet holds the writing thread up.
    std::string path = directory + "pipe";
    ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
    // The reading end is opened first and without blocking: this returns at once though nobody
    // writes yet, and the log's own open then finds a reader and need not wait for one.
    int reader = open(path.c_str(), O_RDONLY | O_NONBLOCK);
    StringBuffer used;
    openComponentLog("quirn", path.c_str(), used);
    setLogQueue(10, 4);
    std::string filling(100000, 'f'); // more than the pipe holds
    DBGLOG("%s", filling.c_str());
    // Bytes in the pipe show that the long line has left the queue, so it takes none of the ten
    // places that the messages below compete for.
    pollfd filled{reader, POLLIN, 0};
    ASSERT_EQ(poll(&filled, 1, 30000), 1); // the thread is inside its write now
    logOperatorError("first error");
    for (int i = 0; i < 30; i++)
        DBGLOG("message %d.", i);

    std::string text;
    // Back to blocking reads: otherwise an empty pipe would return an error and end the loop below
    // before the log is through.
    fcntl(reader, F_SETFL, 0);
    std::thread reading([&] {
        char bytes[4096];
        for (ssize_t n; (n = ::read(reader, bytes, sizeof(bytes))) > 0;)
            text.append(bytes, size_t(n));
    });
    // The reader must be running before this, because the writer cannot get on until the pipe is
    // emptied.
    setLogQueue(0, 0);
    used.clear();
    openComponentLog("quirn", (directory + "other").c_str(), used); // closes the pipe
    // The reader sees the end of the pipe only once the log has closed it, so joining before the
    // other file is opened would hang.
    reading.join();
    close(reader);
    // The error and messages 0 to 8 fill the ten places. Message 9 pushes out the four oldest that
    // are no errors, 0 to 3, and the same happens at 13, 17, 21, 25 and 29. Six times four makes
    // 24 dropped, and 24 to 29 remain.
    EXPECT_THAT(text, ContainsRegex("first error\n[^\n]*WARNING: 24 log messages dropped\n[^\n]*message 24\\."));
    EXPECT_THAT(text, HasSubstr("message 29."));
    EXPECT_THAT(text, Not(HasSubstr("message 23.")));
}

TEST_F(LogTest, ExceptionsAreLoggedForTheirAudience)
{
    std::string path = openFile();
    // The message holds a "%s" of its own, which has to come out unchanged: text of an exception
    // must not be used as a format again.
    Owned<IException> e(makeError(MSGAUD_user, 17, "bad %s key"));
    logException(e.get(), "while %s", "reading");
    logException(nullptr);
    EXPECT_THAT(readFile(path), HasSubstr("ERROR: while reading: 17: bad %s key\n"));
    EXPECT_THAT(readFile(path), HasSubstr("ERROR: Unknown exception\n"));
}

TEST_F(LogTest, LowerLibrariesLogHere)
{
    std::string path = openFile();
    baseMessage(baseWarning, "from below %d", 1);
    EXPECT_THAT(readFile(path), HasSubstr("WARNING: from below 1\n"));
}

TEST_F(LogTest, UserMetricCountsMatchingMessages)
{
    std::string path = openFile();
    Owned<IUserMetric> metric(createUserMetric("slow", "took [0-9]{4,}ms"));
    // The pattern asks for four digits or more, so 999 does not count and 1999 does.
    DBGLOG("query took %dms", 999);
    DBGLOG("query took %dms", 1999);
    EXPECT_EQ(metric->getValue(), 1);
    metric->reset();
    EXPECT_EQ(metric->getValue(), 0);
    // An unclosed group is no valid pattern; it is refused on creation.
    EXPECT_EQ(codeOf([] { createUserMetric("bad", "("); }), 3003);
}

TEST_F(LogTest, QueueIsWrittenWhenTheProcessEnds)
{
    // Only one capture of standard error can run at a time, and EXPECT_EXIT needs its own. A new
    // one is started at the end because TearDown fetches it.
    testing::internal::GetCapturedStderr(); // the child's is looked at instead
    std::string path = directory + "end.txt";
    // Runs in a child process that calls exit without flushing, so the line must be written on the
    // way out. Removing the log to standard error twice is allowed, and the empty pattern checks
    // that nothing was printed there.
    EXPECT_EXIT(
        {
            StringBuffer used;
            openComponentLog("quirn", path.c_str(), used);
            removeLog();
            removeLog();
            setLogQueue(512, 32);
            DBGLOG("last words");
            exit(isLoggingToStdErr() ? 1 : 0);
        },
        testing::ExitedWithCode(0), "^$");
    EXPECT_THAT(readFile(path), HasSubstr("last words\n"));
    testing::internal::CaptureStderr();
}

TEST(LogCategory, MapsSeverityAndAudience)
{
    // The last case has a severity and an audience outside the known values, which map to an
    // internal error.
    const struct
    {
        unsigned severity, audience;
        LogMsgCategory expected;
    } cases[] = {{SeverityInformation, MSGAUD_user, MCuserProgress},
                 {SeverityWarning, MSGAUD_operator, MCoperatorWarning},
                 {SeverityError, MSGAUD_user, MCuserError},
                 {SeverityIgnore, MSGAUD_programmer, MCdebug},
                 {77, 5, MCinternalError}};
    for (const auto &c : cases) {
        LogMsgCategory category = mapToLogMsgCategory(c.severity, c.audience);
        EXPECT_EQ(category.audience, c.expected.audience) << c.severity;
        EXPECT_EQ(category.msgClass, c.expected.msgClass) << c.severity;
    }
}
} // namespace
