/*
 * StoreTest loads a configuration that leads to an empty store but does not connect. A test calls
 * connectStore when it wants a session, which leaves it time to start its OtherProcess children
 * first. Each child inherits the configuration, connects by itself and runs the function it was
 * given. Parent and child keep in step with single bytes over two pipes: tell writes one, and hear
 * blocks until one comes or the other side has ended.
 */
#pragma once

// A store of its own for each test, and other processes that use it. With QUIRN_TEST_STORE=postgres in the environment
// the stores are in a database.

#include "platform/core/clock.h"
#include "platform/core/containers.h"
#include "platform/store/client.h"
#include "platform/store/postgresdb.h"
#include "platform/tree/config.h"
#include "tests/kit/directory.h"
#include "tests/kit/errors.h"
#include "tests/kit/postgres.h"

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <string>
#include <sys/wait.h>
#include <unistd.h>

inline bool connectStore()
{
    Owned<IGroup> servers(createIGroup("127.0.0.1:7070", 7070));
    return initClientProcess(servers.get(), StoreRoleTool, 5000, false);
}

/// The server of the tests of this process; null: they use the embedded store.
inline PrivatePostgres *queryPostgres()
{
    static const char *wanted = getenv("QUIRN_TEST_STORE");
    static std::unique_ptr<PrivatePostgres> server =
        wanted && strcmp(wanted, "postgres") == 0 ? std::make_unique<PrivatePostgres>() : nullptr;
    return server.get();
}

class StoreTest : public testing::Test
{
protected:
    explicit StoreTest(const char *moreOptions = "")
    {
        std::string yaml = "quirn:\n  name: mycluster\n  Directories:\n    data: " + directory +
                           "/data\n    store: " + directory + "/store\n";
        if (PrivatePostgres *server = queryPostgres()) {
            // One database server serves all tests of the process, so what the previous test left
            // has to go. The embedded store needs no such step, as its directory is new.
            PostgresDb(server->settings().c_str()).execute("DROP SCHEMA IF EXISTS quirn CASCADE");
            yaml += "  expert:\n    storeBackend: postgres\n  storeDatabase: " + server->settings() + "\n";
        }
        yaml += moreOptions;
        const char *argv[] = {"test", nullptr};
        config.take(loadConfiguration(yaml.c_str(), argv, "quirn", "QUIRN_TEST", "/nonexistent.xml"));
    }
    ~StoreTest() override
    {
        // The session is closed while its configuration and directory still exist; place is
        // destroyed after this body.
        closedownClientProcess();
        releaseComponentConfig();
    }

    const TestDirectory place;
    // Refers into place and is used by the constructor to write the configuration, so place must
    // be declared before it.
    const std::string &directory = place.path;
    Owned<IPropertyTree> config;
};

/// Another process with a session of its own. Start it before this one connects: a session does not survive a fork.
class OtherProcess
{
public:
    explicit OtherProcess(const std::function<void(OtherProcess &)> &body)
    {
        if (pipe(toChild) != 0 || pipe(toParent) != 0)
            abort();
        pid = fork();
        if (pid == 0) {
            inChild = true;
            keepOwnEnds();
            // Stays 1 if connecting fails or the body throws an IException, so that join() tells
            // the parent.
            int code = 1;
            try {
                if (connectStore()) {
                    body(*this);
                    closedownClientProcess();
                    code = 0;
                }
            } catch (IException *e) {
                StringBuffer text;
                fprintf(stderr, "other process: %s\n", describeError(e, text).text());
            }
            // Leaves without running static destructors, which would work on the child's copies of
            // the parent's objects, such as the server in queryPostgres.
            _exit(code);
        }
        keepOwnEnds();
    }
    ~OtherProcess()
    {
        // join() sets pid to -1, and ::kill with -1 would signal every process this user may
        // signal.
        if (pid > 0)
            kill();
        close(toChild[1]);
        close(toParent[0]);
    }
    void tell(char word = '.') { ASSERT_EQ(write((inChild ? toParent : toChild)[1], &word, 1), 1); }
    // Gives 0 when the other side has ended, so it can serve as the condition of a loop.
    char hear()
    {
        char word = 0;
        return read((inChild ? toChild : toParent)[0], &word, 1) == 1 ? word : 0;
    }
    int queryId() const { return pid; }
    void kill()
    {
        ::kill(pid, SIGKILL);
        join();
    }
    int join()
    {
        int status = 0;
        waitpid(pid, &status, 0);
        pid = -1;
        // A process that was ended by a signal has no exit code and gives -1.
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }

private:
    /// Only so does one hear of the end of the other.
    void keepOwnEnds()
    {
        // read() reports the end of a pipe when no write end is open any more, and a process's own
        // copy counts too. The child keeps toChild[0] and toParent[1], the parent the other two.
        close((inChild ? toChild : toParent)[1]);
        close((inChild ? toParent : toChild)[0]);
    }

    int toChild[2], toParent[2];
    pid_t pid;
    bool inChild = false;
};

// Gives null if the entry does not exist and the mode does not create it, but throws if the lock
// is not free in time. With the default of 0 it does not wait.
inline Owned<IRemoteConnection> connectTo(const char *path, unsigned mode, unsigned timeoutMs = 0)
{
    return Owned<IRemoteConnection>(querySDS().connect(path, 0, mode, timeoutMs));
}
