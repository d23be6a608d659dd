/*
 * Tests what a process does around its real work: starting and stopping modules, detaching as a
 * daemon, reporting to systemd, loading libraries, passing messages on and reading the hardware.
 * The daemon tests fork real processes and watch them through pipes and exit codes. Several tests
 * change state of the whole process, such as hooks, the environment or the message sink, and put
 * back what later tests could trip over.
 */
#include "platform/core/process.h"

#include <gtest/gtest.h>

#include <cstddef>
#include <fcntl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

std::string steps;
bool fails = false;

TEST(Modules, StartInOrderAndStopInReverse)
{
    // The hook with the higher number is made first, so "AB" shows that the number decides and not
    // the order of construction.
    ModuleHooks engine(
        100, [] { return steps += "B", !fails; }, [] { steps += "b"; });
    ModuleHooks platform(
        1, [] { return steps += "A", true; }, [] { steps += "a"; });
    // Both functions may be null.
    ModuleHooks silent(50, nullptr, nullptr);

    InitModuleObjects();
    // A repeated start or stop runs no hook again.
    InitModuleObjects();
    ExitModuleObjects();
    ExitModuleObjects();
    EXPECT_EQ(steps, "ABba");

    steps.clear();
    // "B" is noted before its hook returns false. The start then throws, after stopping only "A",
    // and the next start begins afresh.
    fails = true;
    try {
        InitModuleObjects();
        FAIL();
    } catch (IException *e) {
        e->Release();
    }
    EXPECT_EQ(steps, "ABa"); // what failed is not undone

    steps.clear();
    fails = false;
    InitModuleObjects();
    ExitModuleObjects();
    EXPECT_EQ(steps, "ABba");
}

TEST(Daemon, DetachesAndWritesBufferedOutputOnce)
{
    int out[2], report[2];
    ASSERT_EQ(pipe(out), 0);
    ASSERT_EQ(pipe(report), 0);
    pid_t starter = fork();
    if (starter == 0) {
        dup2(out[1], STDOUT_FILENO);
        close(out[0]);
        close(out[1]);
        // Stays in the buffer of stdout, which a fork copies. It must be flushed before or dropped
        // in one process, or the pipe would receive it twice.
        printf("before");
        const char *arguments[] = {"node", "--daemon"};
        char detached = checkCreateDaemon(2, arguments) && getsid(0) == getpid() ? 'y' : 'n';
        // Never reaches the pipe, because the daemon's stdout leads elsewhere by now.
        printf("after");
        fflush(stdout);
        daemonStarted();
        sleep(1);
        _exit(write(report[1], &detached, 1) == 1 ? 3 : 4); // too late for the starter
    }
    // The test must close its own writing ends, or the reads below would wait forever instead of
    // seeing the end.
    close(out[1]);
    close(report[1]);
    int status;
    ASSERT_EQ(waitpid(starter, &status, 0), starter);
    // The starter leaves with 0 at daemonStarted, a second before the daemon itself ends with 3.
    EXPECT_EQ(status, 0);
    char detached = 0;
    EXPECT_EQ(read(report[0], &detached, 1), 1);
    EXPECT_EQ(detached, 'y');
    std::string written;
    for (char c; read(out[0], &c, 1) == 1;)
        written += c;
    EXPECT_EQ(written, "before");
    close(out[0]);
    close(report[0]);
    // This daemon ends before it calls daemonStarted, so its exit code becomes that of the
    // starter.
    if (fork() == 0) {
        const char *arguments[] = {"node", "--daemon"};
        checkCreateDaemon(2, arguments);
        _exit(7);
    }
    ASSERT_GT(wait(&status), 0);
    EXPECT_EQ(WEXITSTATUS(status), 7) << "of a daemon that never started";
    const char *plain[] = {"node", "--other"};
    EXPECT_TRUE(checkCreateDaemon(2, plain));
}

TEST(Daemon, TellsSystemdThatItHasStarted)
{
    const int manager = socket(AF_UNIX, SOCK_DGRAM, 0);
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    // Binding with the family alone makes Linux choose an abstract name.
    ASSERT_EQ(bind(manager, reinterpret_cast<sockaddr *>(&address), sizeof(address.sun_family)), 0); // chooses a name
    socklen_t length = sizeof(address);
    ASSERT_EQ(getsockname(manager, reinterpret_cast<sockaddr *>(&address), &length), 0);
    // An abstract name begins with a zero byte, which is skipped here and written as "@" in the
    // variable. With a path offset of 2, a length of 8 leaves a name of 8 - 2 - 1 = 5 bytes.
    const std::string name(address.sun_path + 1, length - offsetof(sockaddr_un, sun_path) - 1);
    setenv("NOTIFY_SOCKET", ("@" + name).c_str(), 1);
    daemonStarted();
    unsetenv("NOTIFY_SOCKET");
    char text[20] = "";
    // Does not wait, so the message must have been sent when daemonStarted returns.
    EXPECT_EQ(recv(manager, text, sizeof(text), MSG_DONTWAIT), 7);
    EXPECT_STREQ(text, "READY=1");
    close(manager);
}

TEST(SharedObject, FindsSymbolsAndTellsReasons)
{
    Owned<SharedObject> library(new SharedObject);
    StringBuffer reason;
    EXPECT_FALSE(library->load("/nonexistent/library.so", &reason));
    EXPECT_NE(strstr(reason.text(), "/nonexistent/library.so"), nullptr);
    EXPECT_FALSE(library->load(""));
    // Without a loaded library nothing is found, even if the program itself has such a symbol.
    EXPECT_EQ(library->find("cos"), nullptr);
    ASSERT_TRUE(library->load("libm.so.6"));
    EXPECT_NE(library->find("cos"), nullptr);
    EXPECT_EQ(library->find("no_such_symbol"), nullptr);
}

TEST(BaseMessages, GoToTheSink)
{
    // Static, because the sink is a lambda without captures.
    static std::string seen;
    setBaseMessageSink([](BaseMessageKind kind, const char *text) { seen = std::to_string(kind) + text; });
    // The text contains a format of its own, which must arrive as it is: formatting happens once.
    // The leading 1 in the result is the kind.
    baseMessage(baseWarning, "%s", "100%n");
    setBaseMessageSink(nullptr);
    EXPECT_EQ(seen, "1100%n");
}

TEST(Hardware, TellsWhatThisMachineHas)
{
    HardwareInfo info;
    readHardwareInfo(info, "/", "nonexistent");
    EXPECT_GT(info.cpus, 0);
    EXPECT_GT(info.memoryMB, 0);
    EXPECT_GE(info.primaryDiskGB, info.primaryFreeGB);
    // A path that does not exist counts as a disk of size 0.
    EXPECT_EQ(info.secondaryDiskGB, 0);
    StringBuffer stack;
    EXPECT_NE(strstr(appendStackReport(stack).text(), "\n"), nullptr);
}

} // namespace
