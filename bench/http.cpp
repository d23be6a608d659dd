// What most users try first: rows by a random key out of ten million, for 64 clients over HTTP in JSON. Against
// PostgreSQL with prepared statements and its best number of clients, and Redis with GET of values of the same size and
// as many threads for its sockets as are best. All is in memory, and all share the machine with their clients.
//
// http [million rows]

#include "bench/databases.h"
#include "bench/lookupdata.h"
#include "bench/lookupnode.h"
#include "bench/steadyclient.h"

#include <algorithm>
#include <atomic>

namespace {

unsigned numRows = 10000000;
constexpr unsigned rounds = 3, roundSeconds = 2, steadyRounds = 15, clientThreads = 4;

uint64_t keyAt(uint64_t i) { return i; }
std::string textOf(uint64_t key) // as redis-benchmark writes it
{
    char text[16];
    return {text, size_t(snprintf(text, sizeof(text), "%012u", unsigned(key)))};
}

std::string pathOf(unsigned id) { return "/bench/lookup/json?id=" + std::to_string(id); }
std::string randomPath()
{
    static std::atomic<uint64_t> number{0};
    return pathOf(unsigned(mix(number++) % numRows));
}

// ---- Servers -----------------------------------------------------------------------------------------------------

/// The highest figure that the program prints behind that mark.
double figureOf(const std::string &command, const std::string &mark)
{
    FILE *output = popen(command.c_str(), "r");
    double figure = 0;
    for (char line[1024]; output && fgets(line, sizeof(line), output);)
        if (const char *found = strstr(line, mark.c_str()))
            figure = std::max(figure, atof(found + mark.size()));
    if (!output || pclose(output) || figure <= 0)
        throw std::runtime_error("Failed: " + command);
    return figure;
}

class Postgres
{
public:
    explicit Postgres(const Directory &directory)
        : script(directory.write("find.sql", "\\set id random(0, " + std::to_string(numRows - 1) +
                                                 ")\nSELECT p FROM r WHERE k = :id;\n"))
    {
        keepInMemory(server);
    }
    void load(const MadeRows &rows) { Database(server.settings()).load(rows, "text"); }
    /// Those of its best second. Each connection is a process that first has to map the server's large buffers, which
    /// takes some ten seconds.
    double lookups(unsigned clients)
    {
        return figureOf("pgbench -n -P 1 -T 15 -M prepared -f " + script + " -c " + std::to_string(clients) + " -j " +
                            std::to_string(clientThreads) + " '" + server.settings() + "' 2>&1",
                        " s, ");
    }

private:
    PrivatePostgres server;
    const std::string script;
};

double lookupsOfRedis(uint16_t port)
{
    return figureOf("redis-benchmark -p " + std::to_string(port) + " -c " + std::to_string(numConnections) +
                        " --threads " + std::to_string(clientThreads) + " -n 100000 -r " + std::to_string(numRows) +
                        " --csv GET __rand_int__",
                    "\"GET __rand_int__\",\"");
}

// ---- Measuring ---------------------------------------------------------------------------------------------------

/// Asks again and again for the rows with a name that there is not, which reads the whole file.
class Scanner
{
public:
    explicit Scanner(uint16_t port)
        : thread([this, port] {
              for (Connection connection(port); !ending; ++scans)
                  connection.ask("/bench/lookup/json?name=none");
          })
    {
    }
    ~Scanner()
    {
        ending = true;
        thread.join();
    }

private:
    std::atomic<unsigned> scans{0};
    std::atomic<bool> ending{false};
    std::thread thread;
};

struct SteadyWaits
{
    Waits alone, besideScan;
};

/// Of the best rounds, by turns: others on this machine can disturb it for many seconds.
SteadyWaits waitsAt(uint16_t port, double rate)
{
    SteadyWaits best;
    for (unsigned round = 0; round < steadyRounds; ++round) {
        best.alone = std::min(best.alone, waitSteadily(port, rate, randomPath));
        Scanner scanner(port);
        best.besideScan = std::min(best.besideScan, waitSteadily(port, rate, randomPath));
    }
    return best;
}

void measure()
{
    Directory directory;
    const MadeRows rows{numRows, keyAt, nameAt, textOf};
    const uint16_t redisPort = findPort();
    PrivateRedis redis(directory.place, redisPort);
    Postgres postgres(directory);
    {
        std::jthread first([&] { Redis(redis.path).load(rows); }), second([&] { postgres.load(rows); });
        writeLookupData(directory, numRows, 1, [](unsigned i) { return std::string(viewOf(nameAt(i))); });
    }
    LookupNode node(directory, "benchlookup", numConnections);
    askUntilServed(node.port, pathOf(0));
    const unsigned last = numRows - 1;
    const std::string expected =
        "{\"id\": " + std::to_string(last) + ",\"name\": \"" + std::string(viewOf(nameAt(last))) + "\"}";
    if (Connection(node.port).ask(pathOf(last)).find(expected) == std::string::npos)
        throw std::runtime_error("The node answers something else");
    const std::string script = directory.write(
        "random.lua", "function setup(thread) seed = (seed or 0) + 1; thread:set('seed', seed) end\n"
                      "function init() math.randomseed(seed) end\n"
                      "function request() return 'GET /bench/lookup/json?id=' .. math.random(0, " +
                          std::to_string(numRows - 1) + ") .. ' HTTP/1.1\\r\\nHost: bench\\r\\n\\r\\n' end\n");
    // wrk makes each request in a script, and would be the slower side with fewer threads.
    auto load = [&] { return loadWithWrk(node.port, roundSeconds, "/ -s " + script, 2 * clientThreads); };

    load(); // fills the caches
    double ofNode = 0, ofPostgres = 0, ofRedis = 0;
    for (unsigned round = 0; round < rounds; ++round) {
        ofNode = std::max(ofNode, load());
        ofRedis = std::max(ofRedis, lookupsOfRedis(redisPort));
    }
    for (unsigned clients : {8, 16}) // more take longer to warm up than they gain
        ofPostgres = std::max(ofPostgres, postgres.lookups(clients));
    const auto [alone, besideScan] = waitsAt(node.port, ofNode / 2);

    printf("# Lookups a second: %.0f; PostgreSQL %.0f, Redis %.0f\n", ofNode, ofPostgres, ofRedis);
    printf("# At half of that, median and 99th percentile: %.0f and %.0f us, beside a scan %.0f and %.0f us\n",
           alone.median, alone.slowest, besideScan.median, besideScan.slowest);
    report("http.lookups_by_postgresql", ofNode / ofPostgres, atLeast, 0.9);
    report("http.lookups_by_redis", ofNode / ofRedis, atLeast, 1.2);
    report("http.slowest_hundredth_of_median", alone.slowest / alone.median, atMost, 10);
    report("http.slowest_hundredth_beside_scan", besideScan.slowest / besideScan.median, atMost, 10);
}

} // namespace

int main(int argc, char **argv)
{
    if (argc > 1)
        numRows = unsigned(std::atof(argv[1]) * 1e6);
    return runMeasure(measure);
}
