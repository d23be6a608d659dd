// A node with the query "hello" against nginx with one worker a core, both asked by wrk on 64 connections that stay
// open and answering the same bytes. Then the node alone at half of its load, by a client that keeps its rate: how much
// longer than usual one request in a hundred takes. And the node with its log against the node without, and beside
// 10,000 more connections that say nothing against the node without those.
//
// Both servers share the machine with their client and perhaps with others, so they take turns. Others only ever
// lengthen a wait, so the best round counts for the waits.

#include "bench/report.h"
#include "bench/servers.h"
#include "bench/steadyclient.h"

#include <algorithm>
#include <cstdlib>
#include <sys/resource.h>

namespace fs = std::filesystem;

namespace {

constexpr unsigned rounds = 5, roundSeconds = 2, steadyRounds = 20;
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

class SilentClients
{
public:
    explicit SilentClients(uint16_t port)
    {
        constexpr unsigned count = 10000;
        rlimit files;
        getrlimit(RLIMIT_NOFILE, &files);
        files.rlim_cur = std::min<rlim_t>(files.rlim_max, 2 * count);
        setrlimit(RLIMIT_NOFILE, &files);
        while (connections.size() < count)
            connections.emplace_back(port);
    }

private:
    std::deque<Connection> connections;
};

/// Requests a second.
double load(uint16_t port) { return loadWithWrk(port, roundSeconds, std::string("'") + path + "'"); }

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

    std::vector<double> besideSilent;
    for (unsigned round = 0; round < rounds; round++) {
        const double without = load(port);
        const SilentClients silent(port);
        besideSilent.push_back(load(port) / without);
    }
    std::sort(besideSilent.begin(), besideSilent.end());

    const double rate = rates[rounds / 2] / 2;
    auto pathOfAll = [] { return std::string(path); };
    Waits ofNode, ofNginx;
    for (unsigned round = 0; round < steadyRounds; round++) {
        ofNode = std::min(ofNode, waitSteadily(port, rate, pathOfAll));
        ofNginx = std::min(ofNginx, waitSteadily(nginxPort, rate, pathOfAll));
    }
    printf("At %.0f requests a second, median and 99th percentile: %.0f and %.0f us, nginx %.0f and %.0f us\n", rate,
           ofNode.median, ofNode.slowest, ofNginx.median, ofNginx.slowest);
    report("serve.requests_of_nginx", ratios[rounds / 2], atLeast, 0.3);
    report("serve.requests_with_log_of_without", logged[rounds / 2], atLeast, 0.85);
    report("serve.requests_beside_silent_of_without", besideSilent[rounds / 2], atLeast, 0.95);
    report("serve.slowest_hundredth_of_median", ofNode.slowest / ofNode.median, atMost, 10);
}

} // namespace

int main() { return runMeasure(measure); }
