// A node with the query "hello" against nginx with one worker a core, both asked by wrk on 64 connections that stay
// open and answering the same bytes. Both servers share the machine with their client and perhaps with others, so they
// take turns.

#include "bench/lookupnode.h"
#include "bench/report.h"
#include "bench/steadyclient.h"

#include <algorithm>

namespace {

constexpr unsigned rounds = 5, roundSeconds = 2;
const char path[] = "/bench/hello/json?name=Ada";

/// Requests a second.
double load(uint16_t port) { return loadWithWrk(port, roundSeconds, std::string("'") + path + "'"); }

std::string nginxConfiguration(const std::filesystem::path &directory, uint16_t port, const std::string &body)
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
    Directory directory;
    NodeProgram node(directory, numConnections);
    node.prepare("quirnpublish", {"--createStore", "--querySet=bench", NodeProgram::library("hello")});
    node.start();
    const std::string body = askUntilServed(node.port, path);

    const uint16_t nginxPort = findPort();
    const std::string file = directory.write("nginx.conf", nginxConfiguration(directory.place, nginxPort, body));
    Program nginx(directory, "nginx.log", {"nginx", "-e", "stderr", "-p", directory.place, "-c", file});
    if (askUntilServed(nginxPort, path) != body)
        throw std::runtime_error("nginx answers something else");

    std::vector<double> ratios;
    load(node.port);
    for (unsigned round = 0; round < rounds; round++) {
        const double ofNode = load(node.port);
        ratios.push_back(ofNode / load(nginxPort));
    }
    std::sort(ratios.begin(), ratios.end());
    report("serve.requests_of_nginx", ratios[rounds / 2], atLeast, 0.3);
}

} // namespace

int main() { return runMeasure(measure); }
