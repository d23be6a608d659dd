// A node with the query "hello" against nginx with one worker a core, both asked by wrk on 64 connections that stay
// open and answering the same bytes. Then the node alone at half of its load, by a client that keeps its rate: how much
// longer than usual one request in a hundred takes. And the node with its log against the node without.
//
// Both servers share the machine with their client and perhaps with others, so they take turns. Others only ever
// lengthen a wait, so the best round counts for the waits.

#include "bench/report.h"
#include "bench/servers.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <deque>
#include <sys/epoll.h>

namespace fs = std::filesystem;
using Clock = std::chrono::steady_clock;

namespace {

constexpr unsigned numConnections = 64, rounds = 5, roundSeconds = 2, steadyRounds = 20;
constexpr std::chrono::milliseconds steadyRound(400);
const char path[] = "/examples/hello/json?name=Ada";

/// How much the node logs; 0: nothing.
void setTraceLevel(uint16_t port, int level)
{
    Owned<ISocket> socket(connectSocket(SocketEndpoint(IpAddress("127.0.0.1"), port), 1000));
    const std::string request = "GET /control/trace?@level=" + std::to_string(level) + " HTTP/1.0\r\n\r\n";
    socket->write(size32_t(request.size()), request.data());
    char reply[4096];
    const std::string text(reply, socket->read(1, sizeof(reply), reply, 10000));
    if (text.find(" 200 ") == text.npos)
        throw std::runtime_error("The trace level cannot be set");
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

/// Asks at a steady rate on many connections. A request that finds none free has begun to wait, too.
class SteadyClient
{
public:
    SteadyClient(uint16_t port, unsigned count, std::chrono::nanoseconds interval) : interval(interval)
    {
        for (unsigned i = 0; i < count; i++) {
            connections.emplace_back(port);
            epoll_event event{EPOLLIN, {.u32 = i}};
            epoll_ctl(events, EPOLL_CTL_ADD, connections.back().handle(), &event);
            idle.push_back(i);
        }
        begun.resize(count);
    }
    ~SteadyClient() { close(events); }
    SteadyClient(const SteadyClient &) = delete;
    SteadyClient &operator=(const SteadyClient &) = delete;

    void run()
    {
        const auto end = Clock::now() + steadyRound;
        due = Clock::now();
        while (due < end || idle.size() < connections.size()) {
            sendWhatIsDue(end);
            takeReplies();
        }
        keptItsRate = Clock::now() < end + steadyRound / 10;
    }

    std::vector<double> waits; // us
    bool keptItsRate = false;

private:
    void sendWhatIsDue(Clock::time_point end)
    {
        for (auto now = Clock::now(); due <= now && due < end && !idle.empty(); due += interval) {
            begun[idle.back()] = hadToWait ? due : now; // the client's own delay is not the server's
            connections[idle.back()].send(path);
            idle.pop_back();
        }
        hadToWait = idle.empty();
    }
    void takeReplies()
    {
        epoll_event ready[numConnections];
        auto left = std::max(std::chrono::nanoseconds(due - Clock::now()), std::chrono::nanoseconds(0)).count();
        timespec pause{time_t(left / 1000000000), long(left % 1000000000)};
        const bool mayPause = !idle.empty();
        int count = epoll_pwait2(events, ready, numConnections, mayPause ? &pause : nullptr, nullptr);
        for (int i = 0; i < count; i++) {
            const unsigned connection = ready[i].data.u32;
            if (connections[connection].receive().empty())
                throw std::runtime_error("A request failed");
            waits.push_back(std::chrono::duration<double, std::micro>(Clock::now() - begun[connection]).count());
            idle.push_back(connection);
        }
    }

    const std::chrono::nanoseconds interval;
    const int events = epoll_create1(EPOLL_CLOEXEC);
    std::deque<Connection> connections;
    std::vector<Clock::time_point> begun; // by connection
    std::vector<unsigned> idle;
    Clock::time_point due;
    bool hadToWait = false;
};

struct Waits // us
{
    double median = 1, slowest = INFINITY; // hundredth
};

/// Endless when the rate could not be kept: then the waits say nothing about the server.
Waits waitSteadily(uint16_t port, double rate)
{
    constexpr unsigned numThreads = 2;
    const std::chrono::nanoseconds interval(int64_t(1e9 * numThreads / rate));
    std::deque<SteadyClient> clients;
    for (unsigned i = 0; i < numThreads; i++)
        clients.emplace_back(port, numConnections / numThreads, interval);
    std::vector<std::thread> threads;
    for (SteadyClient &client : clients)
        threads.emplace_back([&client] { client.run(); });
    for (std::thread &thread : threads)
        thread.join();
    std::vector<double> all;
    for (SteadyClient &client : clients) {
        if (!client.keptItsRate)
            return {};
        all.insert(all.end(), client.waits.begin(), client.waits.end());
    }
    std::sort(all.begin(), all.end());
    return {all[all.size() / 2], all[all.size() * 99 / 100]};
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
                {bin + "quirnpublish", "--config=node.yaml", "--createStore", "--querySet=examples",
                 build / "lib/libhello.so"})
            .wait())
        throw std::runtime_error("The query could not be published");
    Program node(directory, "node.log", {bin + "quirn", "--config=node.yaml"});
    const std::string body = askUntilServed(port, path);

    const uint16_t nginxPort = findPort();
    const std::string file = directory.write("nginx.conf", nginxConfiguration(directory.place, nginxPort, body));
    Program nginx(directory, "nginx.log", {"nginx", "-e", "stderr", "-p", directory.place, "-c", file});
    if (askUntilServed(nginxPort, path) != body)
        throw std::runtime_error("nginx answers something else");

    std::vector<double> ratios, rates;
    load(port);
    for (unsigned round = 0; round < rounds; round++) {
        rates.push_back(load(port));
        ratios.push_back(rates.back() / load(nginxPort));
    }
    std::sort(ratios.begin(), ratios.end());
    std::sort(rates.begin(), rates.end());

    std::vector<double> logged;
    for (unsigned round = 0; round < rounds; round++) {
        const double withLog = load(port);
        setTraceLevel(port, 0);
        logged.push_back(withLog / load(port));
        setTraceLevel(port, 1);
    }
    std::sort(logged.begin(), logged.end());

    const double rate = rates[rounds / 2] / 2;
    Waits ofNode, ofNginx;
    for (unsigned round = 0; round < steadyRounds; round++) {
        auto isBetter = [](const Waits &a, const Waits &b) { return a.slowest < b.slowest; };
        ofNode = std::min(ofNode, waitSteadily(port, rate), isBetter);
        ofNginx = std::min(ofNginx, waitSteadily(nginxPort, rate), isBetter);
    }
    printf("At %.0f requests a second, median and 99th percentile: %.0f and %.0f us, nginx %.0f and %.0f us\n", rate,
           ofNode.median, ofNode.slowest, ofNginx.median, ofNginx.slowest);
    report("serve.requests_of_nginx", ratios[rounds / 2], atLeast, 0.3);
    report("serve.requests_with_log_of_without", logged[rounds / 2], atLeast, 0.85);
    report("serve.slowest_hundredth_of_median", ofNode.slowest / ofNode.median, atMost, 10);
}

} // namespace

int main() { return runMeasure(measure); }
