/*
 * Starts real programs through IPipeProcess and checks how they are split, permitted, fed, read,
 * waited for and ended. A process is created with the list of allowed programs and, in some tests,
 * a check function that may throw; run() then starts the command with the pipes asked for.
 * readAll() drains the output to its end, and wait() gives the exit code, 127 where nothing could
 * be started. The tests need the usual Unix tools and signals.
 */
#include "platform/core/error.h"
#include "platform/threads/childprocess.h"
#include "tests/kit/errors.h"

#include <cerrno>
#include <chrono>
#include <csignal>
#include <functional>
#include <gtest/gtest.h>
#include <string>
#include <thread>

static std::string readAll(IPipeProcess &process)
{
    Owned<ISimpleReadStream> stream(process.getOutput());
    std::string all;
    char block[1000];
    // A read of 0 bytes marks the end; appending by length keeps zero bytes too.
    while (size_t got = stream->read(sizeof(block), block))
        all.append(block, got);
    return all;
}

TEST(ChildProcess, SplitsItsCommandLineWithoutAShell)
{
    // printf repeats its format for each argument, so every | closes one argument and an empty one
    // shows as two in a row. In the last case a shell would expand $HOME and *; here they arrive
    // as they stand.
    struct
    {
        const char *command, *output;
    } cases[] = {
        {"printf %s| a  b", "a|b|"},
        {"printf %s| 'a b' \"c 'd'\" e\\ f \"g\\\"h\" 'i\\j' '' k\"l m\"n", "a b|c 'd'|e f|g\"h|i\\j||kl mn|"},
        {"printf %s| $HOME ; *", "$HOME|;|*|"},
    };
    for (auto &[command, output] : cases) {
        Owned<IPipeProcess> process(createPipeProcess(nullptr));
        ASSERT_TRUE(process->run(nullptr, command, nullptr, false, true));
        EXPECT_EQ(readAll(*process), output);
        EXPECT_EQ(process->wait(), 0u);
    }
}

TEST(ChildProcess, RunsOnlyWhatIsAllowed)
{
    // Names have to match as written: "true" does not cover "/bin/true", nor the reverse. An empty
    // command, an open quote or an unknown program fails even where everything is allowed.
    struct
    {
        const char *allowed, *command;
        bool runs;
    } cases[] = {
        {nullptr, "true", true},
        {"*", "true", true},
        {"", "true", false},
        {"cat, true", "true", true},
        {"cat", "true", false},
        {"true", "/bin/true", false},
        {"/bin/true", "true", false},
        {"true", "tru", false},
        {"*", "", false},
        {"*", "true 'open", false},
        {"*", "no-such-program-here", false},
    };
    for (auto &[allowed, command, runs] : cases) {
        Owned<IPipeProcess> process(createPipeProcess(allowed));
        EXPECT_EQ(process->run("test", command, ".", false, false), runs) << command;
        EXPECT_EQ(process->wait(), runs ? 0u : 127u) << command;
    }
}

TEST(ChildProcess, PassesMoreThanThePipesHold)
{
    Owned<IPipeProcess> process(createPipeProcess("cat"));
    ASSERT_TRUE(process->run(nullptr, "cat", nullptr, true, true));
    std::string sent(3000000, 'x');
    // cat stops reading once its own output is full, so writing everything before reading would
    // hang. Without closeInput() cat would never end, nor would readAll(); the second call must do
    // no harm.
    std::thread writer([&] {
        process->write(sent.size(), sent.data());
        process->closeInput();
        process->closeInput();
    });
    EXPECT_EQ(readAll(*process), sent);
    writer.join();
    EXPECT_EQ(process->wait(), 0u);
}

TEST(ChildProcess, KeepsTheFirstPartOfTheErrors)
{
    Owned<IPipeProcess> process(createPipeProcess("sh"));
    ASSERT_TRUE(
        process->run(nullptr, "sh -c 'head -c 200000 /dev/zero >&2; exit 3'", nullptr, false, false, true, 100));
    // Just 100 of the 200000 bytes are kept, but the rest has to be taken from the pipe too, or
    // head would block and exit 3 never be reached.
    EXPECT_EQ(process->wait(), 3u);
    EXPECT_TRUE(process->hasError());
    char kept[512];
    EXPECT_EQ(process->readError(sizeof(kept), kept), 100u);
    EXPECT_EQ(process->readError(sizeof(kept), kept), 0u);
}

TEST(ChildProcess, NeedNotReadItsInput)
{
    const std::string more(1000000, 'x');
    // One program closes its input, the other is never started; in both cases the writes have to
    // return without throwing.
    for (const char *command : {"sh -c 'exec <&-; sleep 0.1; exit 2'", "not-allowed"}) {
        Owned<IPipeProcess> process(createPipeProcess("sh"));
        process->run(nullptr, command, nullptr, true, false);
        process->write(more.size(), more.data());
        process->write(more.size(), more.data());
        process->closeInput();
        EXPECT_EQ(process->wait(), *command == 's' ? 2u : 127u);
    }
}

TEST(ChildProcess, ChecksWhetherItIsStillWanted)
{
    unsigned checks = 0;
    auto check = [&] {
        // Throws at the second check, so each wait has to check more than once while it is
        // blocked.
        if (++checks == 2)
            throwError(5, "no");
    };
    Owned<IPipeProcess> process(createPipeProcess("sleep", check));
    ASSERT_TRUE(process->run(nullptr, "sleep 30", nullptr, true, true));
    const std::string more(1000000, 'x');
    // sleep neither reads nor writes: a million bytes overfill the pipe, no output comes and the
    // end is 30 seconds off, so the check has to break off each of these.
    const std::function<void()> waits[] = {[&] { process->write(more.size(), more.data()); },
                                           [&] { readAll(*process); }, [&] { process->wait(); }};
    for (auto &wait : waits) {
        checks = 0;
        try {
            wait();
            ADD_FAILURE();
        } catch (IException *e) {
            EXPECT_EQ(e->errorCode(), 5);
            e->Release();
        }
    }
}

TEST(ChildProcess, GetsTimeToEnd)
{
    Owned<IPipeProcess> talker(createPipeProcess("head"));
    ASSERT_TRUE(talker->run(nullptr, "head -c 1000000 /dev/zero", nullptr, false, true));
    // The test reads none of the million bytes, so the pipe has to be emptied meanwhile for head
    // to end.
    EXPECT_TRUE(talker->endsWithin(10000));
    EXPECT_EQ(talker->wait(), 0u);
    Owned<IPipeProcess> sleeper(createPipeProcess("sleep"));
    ASSERT_TRUE(sleeper->run(nullptr, "sleep 30", nullptr, false, true));
    EXPECT_FALSE(sleeper->endsWithin(20));
}

TEST(ChildProcess, AbortWakesTheReader)
{
    Owned<IPipeProcess> process(createPipeProcess("sh"));
    ASSERT_TRUE(process->run(nullptr, "sh -c 'trap : TERM; echo; while :; do sleep 0.05; done'", nullptr, false, true));
    char ready;
    // The empty line tells that the trap is set; an abort before that could end the shell by TERM
    // and change the exit code.
    ASSERT_EQ(Owned<ISimpleReadStream>(process->getOutput())->read(1, &ready), 1u);
    std::thread aborter([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        process->abort();
    });
    try {
        readAll(*process);
        ADD_FAILURE();
    } catch (IException *e) {
        e->Release();
    }
    aborter.join();
    EXPECT_EQ(process->wait(), 128u + 9u); // it does not listen to a request
}

TEST(ChildProcess, ReleaseDoesNotWaitForTheProgram)
{
    auto before = std::chrono::steady_clock::now();
    {
        Owned<IPipeProcess> process(createPipeProcess("sleep"));
        ASSERT_TRUE(process->run(nullptr, "sleep 30", nullptr, true, true));
    }
    // Half of what sleep would take, so a release that waited for it would fail here.
    EXPECT_LT(std::chrono::steady_clock::now() - before, std::chrono::seconds(15));
}

TEST(ChildProcess, InterruptsTheReaderOfAProgramThatNeverStopsWriting)
{
    unsigned checks = 0;
    Owned<IPipeProcess> process(createPipeProcess(nullptr, [&] {
        // yes always has more to give, so the check also has to run when reads find data at once.
        if (++checks == 100)
            throwError(7, "enough");
    }));
    ASSERT_TRUE(process->run(nullptr, "yes", nullptr, false, true));
    EXPECT_EQ(errorOf([&] { readAll(*process); }), "7: enough");
}

TEST(ChildProcess, CountsAsFailedWhereItsEndIsIgnored)
{
    // With SIGCHLD ignored the system discards the exit status of children, so the 3 is lost and
    // the result just must not look like success. The setting holds for the whole process, hence
    // it is put back below.
    const auto before = signal(SIGCHLD, SIG_IGN);
    Owned<IPipeProcess> process(createPipeProcess(nullptr));
    ASSERT_TRUE(process->run(nullptr, "sh -c 'exit 3'", nullptr, false, true));
    EXPECT_NE(process->wait(), 0u);
    signal(SIGCHLD, before);
}
