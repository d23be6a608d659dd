// A node with the query "hello" against nginx with one worker a core, both asked by wrk on 64 connections that stay
// open and answering the same bytes. Then the node alone at half of its load, by a client that keeps its rate: how much
// longer than usual one request in a hundred takes.
//
// Both servers share the machine with their client and perhaps with others, so they take turns. Others only ever
// lengthen a wait, so the best round counts for the waits.

#include "bench/report.h"
#include "platform/io/socket.h"

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <spawn.h>
#include <stdexcept>
#include <string>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace fs = std::filesystem;
using Clock = std::chrono::steady_clock;

namespace {

constexpr unsigned numConnections = 64, rounds = 5, roundSeconds = 2, steadyRounds = 20;
constexpr std::chrono::milliseconds steadyRound(400);
const char path[] = "/examples/hello/json?name=Ada";

struct Directory
{
    Directory()
    {
        char name[] = "/tmp/benchserve.XXXXXX";
        place = mkdtemp(name);
        fs::permissions(place, fs::perms::others_exec, fs::perm_options::add); // for nginx's workers
    }
    ~Directory() { fs::remove_all(place); }
    fs::path write(const char *name, const std::string &text) const
    {
        std::ofstream(place / name) << text;
        return place / name;
    }
    fs::path place;
};

/// A program with its output in a file; ended with the object.
class Program
{
public:
    Program(const Directory &directory, const char *log, std::vector<std::string> arguments)
    {
        std::vector<char *> argv;
        for (std::string &argument : arguments)
            argv.push_back(argument.data());
        argv.push_back(nullptr);
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_addchdir_np(&actions, directory.place.c_str());
        posix_spawn_file_actions_addopen(&actions, 1, log, O_WRONLY | O_CREAT | O_TRUNC, 0600);
        posix_spawn_file_actions_adddup2(&actions, 1, 2);
        int failure = posix_spawnp(&pid, argv[0], &actions, nullptr, argv.data(), environ);
        posix_spawn_file_actions_destroy(&actions);
        if (failure)
            throw std::runtime_error(arguments[0] + ": " + strerror(failure));
    }
    ~Program()
    {
        if (pid) {
            kill(pid, SIGTERM);
            wait();
        }
    }
    Program(const Program &) = delete;
    Program &operator=(const Program &) = delete;
    int wait()
    {
        int status = -1;
        waitpid(std::exchange(pid, 0), &status, 0);
        return status;
    }

private:
    pid_t pid = 0;
};

uint16_t findPort() { return Owned<IListenSocket>(createListenSocket(0, 1))->queryPort(); }

class Connection
{
public:
    explicit Connection(uint16_t port) : socket(connectSocket(SocketEndpoint(IpAddress("127.0.0.1"), port), 1000)) {}
    /// The body, which is short enough to come in one piece.
    std::string ask()
    {
        static const std::string request = "GET " + std::string(path) + " HTTP/1.1\r\nHost: bench\r\n\r\n";
        socket->write(size32_t(request.size()), request.data());
        char reply[4096];
        std::string text(reply, socket->read(1, sizeof(reply), reply, 10000));
        size_t end = text.find("\r\n\r\n");
        return text.starts_with("HTTP/1.1 200") && end != text.npos ? text.substr(end + 4) : "";
    }

private:
    Owned<ISocket> socket;
};

std::string askUntilServed(uint16_t port)
{
    for (int i = 0; i < 600; i++) {
        try {
            std::string body = Connection(port).ask();
            if (!body.empty())
                return body;
        } catch (IException *e) {
            e->Release(); // not there yet
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    throw std::runtime_error("A server does not answer");
}

/// Requests a second.
double load(uint16_t port)
{
    std::string command = "wrk -t2 -c" + std::to_string(numConnections) + " -d" + std::to_string(roundSeconds) +
                          "s 'http://127.0.0.1:" + std::to_string(port) + path + "'";
    FILE *output = popen(command.c_str(), "r");
    double rate = 0;
    bool hasErrors = false;
    for (char line[256]; output && fgets(line, sizeof(line), output);) {
        sscanf(line, "Requests/sec: %lf", &rate);
        hasErrors |= strstr(line, "Non-2xx") || strstr(line, "Socket errors");
    }
    if (!output || pclose(output) || hasErrors || rate <= 0)
        throw std::runtime_error("wrk failed, or had errors from a server");
    return rate;
}

/// One connection's waits in ns. A request that is due while the one before it waits has begun to wait, too.
std::vector<int64_t> askSteadily(uint16_t port, Clock::time_point first, std::chrono::nanoseconds interval)
{
    prctl(PR_SET_TIMERSLACK, 1);
    std::vector<int64_t> waits;
    Connection connection(port);
    const auto end = first + steadyRound;
    for (auto due = first; due < end; due += interval) {
        auto begun = due;
        if (Clock::now() < due) {
            std::this_thread::sleep_until(due);
            begun = Clock::now(); // the client's own delay is not the server's
        }
        if (connection.ask().empty())
            throw std::runtime_error("A request failed");
        waits.push_back((Clock::now() - begun).count());
    }
    return waits;
}

struct Waits // us
{
    double median = 0, slowest = 1e9; // hundredth
    double ratio() const { return slowest / median; }
};

Waits waitSteadily(uint16_t port, double rate)
{
    const std::chrono::nanoseconds interval(int64_t(1e9 * numConnections / rate));
    const auto start = Clock::now() + std::chrono::milliseconds(100);
    std::vector<std::vector<int64_t>> waits(numConnections);
    std::vector<std::thread> clients;
    for (unsigned i = 0; i < numConnections; i++)
        clients.emplace_back([&, i] { waits[i] = askSteadily(port, start + interval * i / numConnections, interval); });
    for (std::thread &client : clients)
        client.join();
    std::vector<int64_t> all;
    for (auto &some : waits)
        all.insert(all.end(), some.begin(), some.end());
    std::sort(all.begin(), all.end());
    return {double(all[all.size() / 2]) / 1000, double(all[all.size() * 99 / 100]) / 1000};
}

std::string nodeConfiguration(uint16_t port)
{
    return "version: \"1.0\"\nquirn:\n  pilkServers: \".\"\n  querySets: examples\n  queryDir: queries\n"
           "  QuirnServerProcess:\n    - netAddress: \".\"\n  localAgent: true\n  numChannels: 1\n"
           "  maxHttpConnectionRequests: 1000000000\n  QuirnFarmProcess:\n    - port: " +
           std::to_string(port) + "\n      numThreads: " + std::to_string(numConnections) + "\n";
}

std::string nginxConfiguration(const fs::path &directory, uint16_t port, const std::string &body)
{
    std::string temporary;
    for (const char *kind : {"client_body", "proxy", "fastcgi", "uwsgi", "scgi"})
        temporary += std::string(kind) + "_temp_path " + directory.string() + "/" + kind + ";\n";
    return "daemon off;\nworker_processes auto;\npid nginx.pid;\nevents { worker_connections 1024; }\nhttp {\n" +
           temporary +
           "access_log off;\nkeepalive_requests 1000000000;\nserver { listen 127.0.0.1:" + std::to_string(port) +
           "; location / { default_type application/json; return 200 '" + body + "'; } }\n}\n";
}

void measure()
{
    const fs::path build = fs::read_symlink("/proc/self/exe").parent_path().parent_path();
    const std::string bin = build / "bin/";
    Directory directory;
    const uint16_t port = findPort();
    directory.write("node.yaml", nodeConfiguration(port));
    if (Program(directory, "publish.log",
                {bin + "quirnpublish", "--config=node.yaml", "--querySet=examples", build / "lib/libhello.so"})
            .wait())
        throw std::runtime_error("The query could not be published");
    Program node(directory, "node.log", {bin + "quirn", "--config=node.yaml"});
    const std::string body = askUntilServed(port);

    const uint16_t nginxPort = findPort();
    const std::string file = directory.write("nginx.conf", nginxConfiguration(directory.place, nginxPort, body));
    Program nginx(directory, "nginx.log", {"nginx", "-e", "stderr", "-p", directory.place, "-c", file});
    if (askUntilServed(nginxPort) != body)
        throw std::runtime_error("nginx answers something else");

    std::vector<double> ratios, rates;
    load(port);
    for (unsigned round = 0; round < rounds; round++) {
        rates.push_back(load(port));
        ratios.push_back(rates.back() / load(nginxPort));
    }
    std::sort(ratios.begin(), ratios.end());
    std::sort(rates.begin(), rates.end());

    const double rate = rates[rounds / 2] / 2;
    Waits ofNode{1}, ofNginx{1};
    for (unsigned round = 0; round < steadyRounds; round++) {
        auto lessTail = [](const Waits &a, const Waits &b) { return a.ratio() < b.ratio(); };
        ofNode = std::min(ofNode, waitSteadily(port, rate), lessTail);
        ofNginx = std::min(ofNginx, waitSteadily(nginxPort, rate), lessTail);
    }
    printf("At %.0f requests a second, median and 99th percentile: %.0f and %.0f us, nginx %.0f and %.0f us\n", rate,
           ofNode.median, ofNode.slowest, ofNginx.median, ofNginx.slowest);
    report("serve.requests_of_nginx", ratios[rounds / 2], atLeast, 0.3);
    report("serve.slowest_hundredth_of_median", ofNode.ratio(), atMost, 10);
}

} // namespace

int main()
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
