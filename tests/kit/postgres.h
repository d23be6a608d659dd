#pragma once

// A separate database server, with its own directory, that runs as long as the object exists. It only listens on a
// socket in that directory, unless it is given a port of this machine.

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <grp.h>
#include <pwd.h>
#include <string>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

class PrivatePostgres
{
public:
    PrivatePostgres()
    {
        char name[] = "/tmp/postgres.XXXXXX";
        directory = mkdtemp(name);
        if (geteuid() == 0) { // the server refuses to run as root
            user = getpwnam("postgres");
            if (!user)
                user = getpwnam("nobody");
            if (chown(directory.c_str(), user->pw_uid, user->pw_gid) != 0)
                abort();
        }
        waitFor(run({"initdb", "--auth=trust", "--username=quirn", "--no-sync", "--encoding=UTF8", "--locale=C",
                     "--pgdata=" + directory + "/data"}));
        start();
    }
    ~PrivatePostgres()
    {
        stop();
        std::filesystem::remove_all(directory);
    }
    PrivatePostgres(const PrivatePostgres &) = delete;
    PrivatePostgres &operator=(const PrivatePostgres &) = delete;

    std::string settings() const { return "host=" + host() + " port=" + port + " user=quirn dbname=postgres"; }
    void start()
    {
        server = run({"postgres", "-D", directory + "/data", "-c", "listen_addresses=" + address, "-c", "port=" + port,
                      "-c", "unix_socket_directories=" + directory, "-c", "fsync=off"});
        while (waitFor(run({"pg_isready", "--quiet", "--host=" + host(), "--port=" + port})) != 0) {
            if (waitpid(server, nullptr, WNOHANG) != 0) {
                fprintf(stderr, "PostgreSQL does not start. Its log is %s/log\n", directory.c_str());
                abort();
            }
            usleep(20000);
        }
    }
    void listenOn(uint16_t newPort) // applies from the next start on
    {
        address = "127.0.0.1";
        port = std::to_string(newPort);
    }
    /// Stops at once: connections end without a message.
    void stop()
    {
        if (server > 0) {
            ::kill(server, SIGQUIT);
            waitFor(server);
        }
        server = 0;
    }
    /// The server keeps its connections, but says nothing until it continues.
    void pause(bool isPaused) const
    {
        const std::string process = std::to_string(server);
        std::ifstream children("/proc/" + process + "/task/" + process + "/children");
        ::kill(server, isPaused ? SIGSTOP : SIGCONT); // first, so that it starts no more children
        for (pid_t child; children >> child;)
            ::kill(child, isPaused ? SIGSTOP : SIGCONT);
    }
    /// Returns the answer to a query with one value.
    std::string ask(const std::string &query) const
    {
        const std::string answer = directory + "/answer";
        waitFor(run({"psql", "--host=" + host(), "--port=" + port, "--username=quirn", "--dbname=postgres",
                     "--tuples-only", "--no-align", "--output=" + answer, "--command=" + query}));
        std::string text;
        std::ifstream(answer) >> text;
        return text;
    }

private:
    const std::string &host() const { return address.empty() ? directory : address; }
    static int waitFor(pid_t process)
    {
        int status = -1;
        return waitpid(process, &status, 0) == process ? status : -1;
    }
    static std::string find(const std::string &program)
    {
        for (int version = 30; version > 9; --version) {
            std::string path = "/usr/lib/postgresql/" + std::to_string(version) + "/bin/" + program;
            if (access(path.c_str(), X_OK) == 0)
                return path;
        }
        return program; // found in the PATH
    }
    pid_t run(std::vector<std::string> words) const
    {
        words[0] = find(words[0]); // the server looks for its other files beside this path
        const std::string log = directory + "/log";
        pid_t process = fork();
        if (process != 0)
            return process;
        if (user && (setgroups(0, nullptr) != 0 || setgid(user->pw_gid) != 0 || setuid(user->pw_uid) != 0))
            _exit(1);
        prctl(PR_SET_PDEATHSIG, SIGQUIT); // so that it ends if the test is killed
        if (chdir(directory.c_str()) != 0)
            _exit(1);
        int output = open(log.c_str(), O_WRONLY | O_CREAT | O_APPEND, 0600);
        dup2(output, 1);
        dup2(output, 2);
        std::vector<char *> arguments;
        for (std::string &word : words)
            arguments.push_back(word.data());
        arguments.push_back(nullptr);
        execvp(arguments[0], arguments.data());
        _exit(127);
    }

    std::string directory, address, port = "5432";
    const passwd *user = nullptr;
    pid_t server = 0;
};
