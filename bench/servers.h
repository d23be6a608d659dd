/*
 * Starts server programs in directories of their own and asks them over plain HTTP/1.1. A
 * measurement makes a Directory first and then a Program that runs in it, so that the program has
 * ended before the directory is removed. The server gets a number from findPort, and
 * askUntilServed polls it until a first body arrives; after that, a Connection serves many
 * requests in turn. Failures travel as exceptions up to runMeasure, which turns them into an exit
 * status of 1.
 */
#pragma once

// Servers as programs of their own, and clients that ask them.

#include "bench/report.h"
#include "platform/io/socket.h"

#include <chrono>
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <spawn.h>
#include <stdexcept>
#include <string>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

struct Directory
{
    Directory()
    {
        // An array rather than a literal, because mkdtemp writes the chosen letters over the X's.
        char name[] = "/tmp/benchserve.XXXXXX";
        place = mkdtemp(name);
        // mkdtemp leaves access to the owner alone. With execute added, other users can reach a
        // file whose path they know, but cannot list the directory.
        std::filesystem::permissions(place, std::filesystem::perms::others_exec,
                                     std::filesystem::perm_options::add); // for nginx's workers
    }
    ~Directory() { std::filesystem::remove_all(place); }
    std::filesystem::path write(const char *name, const std::string &text) const
    {
        // The temporary stream closes at the end of this statement, so the text is in the file
        // before the path is returned.
        std::ofstream(place / name) << text;
        return place / name;
    }
    std::filesystem::path place;
};

/// Of all threads of a process so far.
inline double cpuSecondsOf(pid_t process)
{
    clockid_t clock;
    timespec time{};
    // If the process has no clock to offer, time stays zero and so does the result.
    if (clock_getcpuclockid(process, &clock) == 0)
        clock_gettime(clock, &time);
    return double(time.tv_sec) + double(time.tv_nsec) / 1e9;
}

/// A program with its output in a file; ended with the object.
class Program
{
public:
    Program(const Directory &directory, const char *log, std::vector<std::string> arguments,
            const std::vector<std::string> &environment = {})
    {
        // Both arrays only point into strings of the caller and of this process, which have to
        // live until the spawn below returns.
        std::vector<char *> argv, variables;
        // These go before the inherited ones, so that a variable given here overrides one of the
        // same name.
        for (const std::string &variable : environment) // the first of a name counts
            variables.push_back(const_cast<char *>(variable.c_str()));
        for (char **variable = environ; *variable; ++variable)
            variables.push_back(*variable);
        variables.push_back(nullptr);
        for (std::string &argument : arguments)
            argv.push_back(argument.data());
        argv.push_back(nullptr);
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        // The actions run in this order in the child: the log's relative name is opened inside the
        // directory, and standard error then joins the output that is already redirected.
        posix_spawn_file_actions_addchdir_np(&actions, directory.place.c_str());
        posix_spawn_file_actions_addopen(&actions, 1, log, O_WRONLY | O_CREAT | O_TRUNC, 0600);
        posix_spawn_file_actions_adddup2(&actions, 1, 2);
        // The result is itself the error number; errno is not used.
        int failure = posix_spawnp(&pid, argv[0], &actions, nullptr, argv.data(), variables.data());
        posix_spawn_file_actions_destroy(&actions);
        if (failure)
            throw std::runtime_error(arguments[0] + ": " + strerror(failure));
    }
    ~Program()
    {
        // After wait() the pid is 0, and kill with 0 would signal this process's own group.
        if (pid) {
            kill(pid, SIGTERM);
            wait();
        }
    }
    Program(const Program &) = delete;
    Program &operator=(const Program &) = delete;
    int wait()
    {
        // The result is the raw status of waitpid, so an exit code of 1 comes back as 256; -1
        // means that waiting failed. The pid is cleared because the system may reuse it once the
        // child is reaped. Call this once: waitpid with 0 would take any child of the process
        // group.
        int status = -1;
        waitpid(std::exchange(pid, 0), &status, 0);
        return status;
    }
    // Ask before wait(): a pid of 0 would give the time of the calling process.
    double cpuSeconds() const { return cpuSecondsOf(pid); }
    pid_t process() const { return pid; }

private:
    pid_t pid = 0;
};

// Port 0 lets the system choose. The socket is let go at the end of the statement, so that a
// server can take the number.
inline uint16_t findPort() { return Owned<IListenSocket>(createListenSocket(0, 1))->queryPort(); }

// One request may be under way at a time, since receive() takes whatever has arrived to be a
// single reply.
class Connection
{
public:
    explicit Connection(uint16_t port, const char *host = "127.0.0.1")
        : socket(connectSocket(SocketEndpoint(IpAddress(host), port), 1000))
    {
    }
    std::string ask(const std::string &path)
    {
        send(path);
        return receive();
    }
    void send(const std::string &path)
    {
        const std::string request = "GET " + path + " HTTP/1.1\r\nHost: bench\r\n\r\n";
        socket->write(size32_t(request.size()), request.data());
    }
    /// The body, which is short enough to come in one piece.
    std::string receive()
    {
        char reply[4096];
        std::string text(reply, socket->read(1, sizeof(reply), reply, 10000));
        size_t end = text.find("\r\n\r\n");
        // Another status, a head without its end and an empty body all give an empty string, which
        // callers take as failure.
        return text.starts_with("HTTP/1.1 200") && end != text.npos ? text.substr(end + 4) : "";
    }

    // Sends head and body in one write and leaves the reply to be fetched by a receiving method.
    void post(const std::string &path, const std::string &type, const std::string &body)
    {
        const std::string head = "POST " + path + " HTTP/1.1\r\nHost: bench\r\nContent-Type: " + type +
                                 "\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n";
        const std::string request = head + body;
        socket->write(size32_t(request.size()), request.data());
    }
    /// The body, of any length and with a zero behind it, until the next one.
    char *receiveLong()
    {
        // One byte stays free for the zero behind the body.
        const size_t got = socket->read(1, size32_t(room.size() - 1), room.data(), 10000);
        const std::string_view reply(room.data(), got);
        // If the blank line is missing, npos + 4 wraps around to 3, which the test for less than 4
        // catches. A missing length is npos and thus greater than bodyAt, as is one found only in
        // the body.
        const size_t bodyAt = reply.find("\r\n\r\n") + 4, lengthAt = reply.find("\r\nContent-Length: ");
        if (!reply.starts_with("HTTP/1.1 200") || bodyAt < 4 || lengthAt > bodyAt)
            throw std::runtime_error("A server answers " + std::string(reply.substr(0, 1000)));
        // 18 is the length of the text searched for, including its line break. With a body at 120
        // and a length of 70000, end is 70120 and the room grows to 70121 bytes.
        const size_t end = bodyAt + strtoull(room.data() + lengthAt + 18, nullptr, 10);
        // Growing may move the bytes, so from here on only offsets are used, not the view.
        if (end >= room.size())
            room.resize(end + 1);
        if (end > got)
            socket->read(size32_t(end - got), size32_t(end - got), room.data() + got, 10000);
        room[end] = 0;
        return room.data() + bodyAt;
    }

    int handle() const { return socket->queryHandle(); }

private:
    Owned<ISocket> socket;
    std::vector<char> room = std::vector<char>(0x10000); // as it was: to clear it costs as much as a small request
};

inline std::string askUntilServed(uint16_t port, const std::string &path, const char *host = "127.0.0.1")
{
    // 600 pauses of 50 ms make 30 seconds, besides the time of the attempts. Each attempt connects
    // anew, and an empty body counts as not ready.
    for (int i = 0; i < 600; i++) {
        try {
            std::string body = Connection(port, host).ask(path);
            if (!body.empty())
                return body;
        } catch (IException *e) {
            e->Release(); // not there yet
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    throw std::runtime_error("A server does not answer");
}

/// The body of main: what a failure says goes to standard error.
inline int runMeasure(void (*measure)())
{
    try {
        measure();
    } catch (IException *e) {
        Owned<IException> failure(e);
        StringBuffer text;
        fprintf(stderr, "%s\n", e->errorMessage(text).text());
        return 1;
    } catch (const std::exception &e) {
        fprintf(stderr, "%s\n", e.what());
        return 1;
    }
    return exitStatus();
}
