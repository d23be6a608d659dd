#include "platform/threads/childprocess.h"
#include "platform/core/caught.h"
#include "platform/core/clock.h"
#include "platform/core/containers.h"
#include "platform/core/descriptor.h"
#include "platform/core/error.h"
#include "platform/core/process.h"
#include "platform/core/text.h"
#include "platform/threads/carry.h"
#include "platform/threads/lock.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <memory>
#include <poll.h>
#include <spawn.h>
#include <string>
#include <sys/eventfd.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

extern char **environ;

static constexpr int checkEveryMs = 500;
static constexpr int unknownExit = 255; // not 0, because the program may have failed

namespace {

[[noreturn]] void throwSystemError(int error, const char *what) { throwErrorf(error, "%s: %s", what, strerror(error)); }

struct Pipe
{
    Descriptor out, in; // the ends to read from and to write to
};

/// Moves a descriptor to a number above those of the standard streams, because the streams of the child replace these.
void moveAboveStandard(Descriptor &descriptor)
{
    if (descriptor.query() > STDERR_FILENO)
        return;
    int high = fcntl(descriptor.query(), F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
    if (high < 0)
        throwSystemError(errno, "Could not open a pipe");
    descriptor = Descriptor(high);
}

Pipe openPipe()
{
    int ends[2];
    if (pipe2(ends, O_CLOEXEC))
        throwSystemError(errno, "Could not open a pipe");
    Pipe pipe{Descriptor(ends[0]), Descriptor(ends[1])};
    moveAboveStandard(pipe.out);
    moveAboveStandard(pipe.in);
    return pipe;
}

/// Splits a command line into words. Returns false if a quote is not closed.
bool splitCommand(const char *line, std::vector<std::string> &words)
{
    char quote = 0;
    bool inWord = false;
    for (const char *at = line; *at; at++) {
        char c = *at;
        if (!quote && strchr(" \t\r\n", c)) {
            inWord = false;
            continue;
        }
        if (!inWord)
            words.emplace_back();
        inWord = true;
        if (c == quote) {
            quote = 0;
        } else if (!quote && (c == '"' || c == '\'')) {
            quote = c;
        } else if (c == '\\' && quote != '\'' && at[1]) {
            words.back() += *++at;
        } else {
            words.back() += c;
        }
    }
    return !quote;
}

/// A started program. Several threads may end it or wait for its end.
class Child
{
public:
    Child(pid_t pid, bool ownGroup)
        : pid(pid), ownGroup(ownGroup), abortEvent(eventfd(0, EFD_CLOEXEC)), end(int(syscall(SYS_pidfd_open, pid, 0)))
    {
    }

    unsigned wait(const std::function<void()> &check = {})
    {
        while (check && !hasEnded()) {
            check();
            pollfd polled{end.query(), POLLIN, 0};
            constexpr int withoutDescriptorMs = 10; // used if the system has no process descriptors
            poll(&polled, 1, end.query() >= 0 ? checkEveryMs : withoutDescriptorMs);
        }
        siginfo_t info;
        while (waitid(P_PID, id_t(pid), &info, WEXITED | WNOWAIT) < 0 && errno == EINTR) {
        }
        hasEnded(); // only one thread reaps it, so that no signal goes to a later process with the same number
        LockScope block(lock);
        return WIFSIGNALED(status) ? 128 + unsigned(WTERMSIG(status)) : unsigned(WEXITSTATUS(status));
    }
    bool hasEnded()
    {
        LockScope block(lock);
        if (reaped)
            return true;
        const pid_t ended = waitpid(pid, &status, WNOHANG);
        if (ended < 0) // the exit code is lost, because the system does not keep it if SIGCHLD is ignored
            status = W_EXITCODE(unknownExit, 0);
        return reaped = ended != 0;
    }
    void signal(int number)
    {
        LockScope block(lock);
        if (!reaped)
            kill(ownGroup ? -pid : pid, number);
    }
    /// Wakes all threads that wait for one of the pipes.
    void wakePipes()
    {
        uint64_t one = 1;
        if (write(abortEvent.query(), &one, sizeof(one)) < 0) {
            // The count is full, so they are awake already.
        }
    }
    /// Waits until the pipe is ready. Returns false if the program was aborted and its pipes must no longer be used.
    bool waitForPipe(int fd, short events, const std::function<void()> &check = {})
    {
        pollfd polled[2] = {{fd, events, 0}, {abortEvent.query(), POLLIN, 0}};
        for (;;) {
            if (check)
                check(); // called at least once, even if there is no need to wait
            int found = poll(polled, 2, check ? checkEveryMs : -1);
            if (found > 0)
                return !polled[1].revents;
            if (found < 0 && errno != EINTR)
                throwSystemError(errno, "Could not wait for a program");
        }
    }

private:
    const pid_t pid;
    const bool ownGroup;
    const Descriptor abortEvent;
    const Descriptor end; // readable after the program has ended
    Mutex lock;
    bool reaped GUARDED_BY(lock) = false;
    int status GUARDED_BY(lock) = 0;
};

/// Asks the program to end, kills it after a second, and does not wait for either.
void endInBackground(const std::shared_ptr<Child> &child)
{
    if (child->hasEnded())
        return;
    child->signal(SIGTERM);
    auto reap = [child] {
        for (unsigned waited = 0; waited < 1000; waited += 10) {
            if (child->hasEnded())
                return;
            poll(nullptr, 0, 10);
        }
        child->signal(SIGKILL);
        child->wait();
    };
    try {
        pthread_detach(startSystemThread("endprogram", 0, reap));
    } catch (...) {
        dropCaught();
        child->signal(SIGKILL);
        child->wait();
    }
}

/// Reads the program's error output all the time, because the program would stop if the pipe were full. Keeps only the
/// first part.
class ErrorOutput
{
public:
    explicit ErrorOutput(size_t limit) : limit(limit) {}

    void drain(int fd, Child &child)
    {
        char block[4096];
        while (child.waitForPipe(fd, POLLIN)) {
            ssize_t got = ::read(fd, block, sizeof(block));
            if (got < 0 && errno == EINTR)
                continue;
            if (got <= 0)
                break;
            LockScope guard(lock);
            kept.append(block, std::min(size_t(got), limit - kept.size()));
        }
        LockScope guard(lock);
        ended = true;
        changed.notify_all();
    }
    /// Call this after the program has ended. The wait is limited, because a child of the program may still be running
    /// and have the pipe open.
    void waitForEnd()
    {
        LockScope guard(lock);
        changed.wait(lock, 1000, [this]() NEEDS_LOCK(lock) { return ended; });
    }
    bool isEmpty()
    {
        LockScope guard(lock);
        return kept.empty();
    }
    size_t read(size_t length, void *data)
    {
        LockScope guard(lock);
        length = std::min(length, kept.size() - position);
        memcpy(data, kept.data() + position, length);
        position += length;
        return length;
    }

private:
    Mutex lock;
    Condition changed;
    const size_t limit;
    std::string kept GUARDED_BY(lock);
    size_t position GUARDED_BY(lock) = 0;
    bool ended GUARDED_BY(lock) = false;
};

class OutputStream : public CInterfaceOf<ISimpleReadStream>
{
public:
    OutputStream(std::shared_ptr<Child> child, std::shared_ptr<Descriptor> pipe, std::function<void()> check)
        : child(std::move(child)), pipe(std::move(pipe)), check(std::move(check))
    {
    }
    size_t read(size_t length, void *data) override
    {
        if (!pipe || !length)
            return 0;
        for (;;) {
            if (!child->waitForPipe(pipe->query(), POLLIN, check))
                throwSystemError(ECANCELED, "Could not read from a program");
            ssize_t got = ::read(pipe->query(), data, length);
            if (got >= 0)
                return size_t(got);
            if (errno != EINTR)
                throwSystemError(errno, "Could not read from a program");
        }
    }

private:
    std::shared_ptr<Child> child;
    std::shared_ptr<Descriptor> pipe;
    const std::function<void()> check;
};

/// Keeps the signal of a closed pipe away from the calling thread.
class NoPipeSignal
{
public:
    NoPipeSignal()
    {
        sigemptyset(&pipeSignal);
        sigaddset(&pipeSignal, SIGPIPE);
        pthread_sigmask(SIG_BLOCK, &pipeSignal, &before);
    }
    ~NoPipeSignal()
    {
        if (sigismember(&before, SIGPIPE))
            return;
        int saved = errno;
        timespec now{};
        while (raised && sigtimedwait(&pipeSignal, nullptr, &now) < 0 && errno == EINTR) {
        }
        pthread_sigmask(SIG_SETMASK, &before, nullptr);
        errno = saved;
    }
    bool raised = false;

private:
    sigset_t pipeSignal, before;
};

/// The settings for starting a child. All signals are set as in a new program, whatever this process does with them.
class SpawnSettings
{
public:
    explicit SpawnSettings(bool newProcessGroup)
    {
        posix_spawn_file_actions_init(&actions);
        posix_spawnattr_init(&attributes);
        sigset_t signals;
        sigemptyset(&signals);
        posix_spawnattr_setsigmask(&attributes, &signals);
        sigfillset(&signals);
        posix_spawnattr_setsigdefault(&attributes, &signals);
        short flags = POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF;
        if (newProcessGroup)
            flags |= POSIX_SPAWN_SETPGROUP;
        posix_spawnattr_setflags(&attributes, flags);
    }
    ~SpawnSettings()
    {
        posix_spawn_file_actions_destroy(&actions);
        posix_spawnattr_destroy(&attributes);
    }
    /// Connects a standard stream to the pipe, or to the null device if there is no pipe.
    void connect(int standard, const Descriptor &pipe, int openFlags)
    {
        if (pipe.query() >= 0)
            posix_spawn_file_actions_adddup2(&actions, pipe.query(), standard);
        else
            posix_spawn_file_actions_addopen(&actions, standard, "/dev/null", openFlags, 0);
    }

    posix_spawn_file_actions_t actions;
    posix_spawnattr_t attributes;
};

class PipeProcess : public CInterfaceOf<IPipeProcess>
{
public:
    PipeProcess(const char *allowedPrograms, std::function<void()> check)
        : anyProgram(!allowedPrograms), check(std::move(check))
    {
        if (allowedPrograms)
            splitList(allowedPrograms, ',', allowed);
    }
    ~PipeProcess() override
    {
        if (!child)
            return;
        toChild.close();
        child->wakePipes();
        endInBackground(child);
    }

    bool run(const char *title, const char *commandLine, const char *directory, bool input, bool output, bool error,
             unsigned errorBufferSize, bool newProcessGroup) override
    {
        REQUIRE_AS(!child, "a pipe process runs one program");
        std::vector<std::string> words;
        if (!commandLine || !splitCommand(commandLine, words) || words.empty() || !isAllowed(words[0].c_str()))
            return false;

        Pipe in, out, err;
        if (input)
            in = openPipe();
        if (output)
            out = openPipe();
        if (error)
            err = openPipe();
        SpawnSettings settings(newProcessGroup);
        settings.connect(STDIN_FILENO, in.out, O_RDONLY);
        settings.connect(STDOUT_FILENO, out.in, O_WRONLY);
        if (error)
            settings.connect(STDERR_FILENO, err.in, O_WRONLY);
        posix_spawn_file_actions_addclosefrom_np(&settings.actions, STDERR_FILENO + 1);
        if (directory && *directory)
            posix_spawn_file_actions_addchdir_np(&settings.actions, directory);

        std::vector<char *> arguments;
        for (std::string &word : words)
            arguments.push_back(word.data());
        arguments.push_back(nullptr);
        pid_t pid;
        if (int refused =
                posix_spawnp(&pid, arguments[0], &settings.actions, &settings.attributes, arguments.data(), environ)) {
            baseMessage(baseWarning, "Could not start %s: %s", title ? title : arguments[0], strerror(refused));
            return false;
        }
        try {
            LockScope block(startLock);
            child = std::make_shared<Child>(pid, newProcessGroup);
        } catch (...) { // there is no memory, and nobody else would end the program
            kill(newProcessGroup ? -pid : pid, SIGKILL);
            waitpid(pid, nullptr, 0);
            throw;
        }
        toChild = std::move(in.in);
        if (input)
            fcntl(toChild.query(), F_SETFL, O_NONBLOCK);
        if (output)
            fromChild = std::make_shared<Descriptor>(std::move(out.out));
        if (error)
            drainErrors(std::move(err.out), errorBufferSize);
        return true;
    }

    void write(size_t length, const void *data) override
    {
        auto from = static_cast<const char *>(data);
        while (length && toChild.query() >= 0) {
            if (!child->waitForPipe(toChild.query(), POLLOUT, check))
                throwSystemError(ECANCELED, "Could not write to a program");
            NoPipeSignal quiet;
            ssize_t written = ::write(toChild.query(), from, length);
            if (written >= 0) {
                from += written;
                length -= size_t(written);
                continue;
            }
            int error = errno;
            quiet.raised = error == EPIPE;
            if (error == EPIPE)
                closeInput();
            else if (error != EINTR && error != EAGAIN)
                throwSystemError(error, "Could not write to a program");
        }
    }
    void closeInput() override { toChild.close(); }
    ISimpleReadStream *getOutput() override { return new OutputStream(child, fromChild, check); }

    unsigned wait() override
    {
        if (!child)
            return 127;
        unsigned code = child->wait(check);
        if (errors)
            errors->waitForEnd();
        return code;
    }
    bool endsWithin(unsigned ms) override
    {
        const ElapsedTimer timer;
        while (child && !child->hasEnded()) {
            if (check)
                check();
            if (timer.elapsedMs() >= ms)
                return false;
            constexpr int stepMs = 10;
            pollfd polled{fromChild ? fromChild->query() : -1, POLLIN, 0};
            char dropped[0x10000];
            if (poll(&polled, 1, stepMs) <= 0)
                continue;
            if (::read(polled.fd, dropped, sizeof(dropped)) <= 0)
                fromChild.reset();
        }
        return true;
    }
    bool hasError() override { return errors && !errors->isEmpty(); }
    size_t readError(size_t length, void *data) override { return errors ? errors->read(length, data) : 0; }

    void abort() override
    {
        LockScope block(startLock);
        if (!child)
            return;
        child->wakePipes();
        endInBackground(child);
    }

private:
    bool isAllowed(const char *program) const
    {
        return anyProgram || allowed.contains("*") || allowed.contains(program);
    }
    void drainErrors(Descriptor pipe, unsigned limit)
    {
        errors = std::make_shared<ErrorOutput>(limit);
        auto shared = std::make_shared<Descriptor>(std::move(pipe));
        pthread_detach(startSystemThread("programerrors", 0, [errors = errors, child = child, shared] {
            try {
                errors->drain(shared->query(), *child);
            } catch (...) {
                reportFailure("programerrors");
            }
        }));
    }

    const bool anyProgram;
    const std::function<void()> check;
    StringArray allowed;
    Mutex startLock;              // needed because `abort` may be called while a program is being started
    std::shared_ptr<Child> child; // null until the program is started
    Descriptor toChild;
    std::shared_ptr<Descriptor> fromChild;
    std::shared_ptr<ErrorOutput> errors;
};

} // namespace

IPipeProcess *createPipeProcess(const char *allowedPrograms, std::function<void()> check)
{
    return new PipeProcess(allowedPrograms, std::move(check));
}
