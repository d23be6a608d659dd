// Lookups of one row by clients, over HTTP. First one after another: through the agent in the node that is asked, and
// through that of another node. Then as many as there can be: four nodes with two cores each against one, all of which
// have all of the data, as a cluster that is to answer more clients; and again with the data spread over the four, as
// one that is to hold more data than one machine does. The index is small, but the nodes read it through agents, like
// large ones, except in one case. And a single client while others compute on all cores.

#include "bench/lookupdata.h"
#include "bench/report.h"
#include "bench/servers.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <sched.h>

namespace fs = std::filesystem;

namespace {

constexpr unsigned numRows = 100000, numNodes = 4;

std::string hostOf(unsigned node) { return "127.78.1." + std::to_string(node + 1); }

/// For the calling thread.
void shareCoresOf(unsigned node)
{
    cpu_set_t cores;
    CPU_ZERO(&cores);
    CPU_SET(2 * node, &cores);
    CPU_SET(2 * node + 1, &cores);
    sched_setaffinity(0, sizeof(cores), &cores);
}

enum Data
{
    spread, // each node serves a part
    twice,  // each part is served by two nodes
    small,  // the same, but each node reads the index itself, because it is small and on every disk
    copied  // each node serves all
};

/// Computes on all cores while it lives.
class BusyMachine
{
public:
    BusyMachine()
    {
        for (unsigned i = 0; i < 2 * std::thread::hardware_concurrency(); ++i)
            threads.emplace_back([this] {
                while (!ending)
                    ;
            });
    }
    ~BusyMachine()
    {
        ending = true;
        for (std::thread &thread : threads)
            thread.join();
    }

private:
    std::atomic<bool> ending{false};
    std::vector<std::thread> threads;
};

/// Nodes with two cores each.
class Nodes
{
public:
    Nodes(const Directory &directory, unsigned count, Data data) : port(findPort())
    {
        const fs::path build = fs::read_symlink("/proc/self/exe").parent_path().parent_path();
        const std::string bin = build / "bin/", name = std::to_string(count) + std::to_string(data);
        std::string config =
            "version: \"1.0\"\nquirn:\n  pilkServers: 127.0.0.1\n  querySets: bench\n  queryDir: queries\n  "
            "storeDirectory: " +
            (directory.place / "store").string() + "\n  localAgent: " +
            (data == copied  ? "true\n  numDataCopies: " + std::to_string(count)
             : data == twice ? "false\n  numDataCopies: 2"
                             : "false") +
            "\n  disableLocalOptimizations: " + (data == small ? "false" : "true") +
            "\n  maxHttpConnectionRequests: 1000000000\n  QuirnFarmProcess:\n    - port: " + std::to_string(port) +
            "\n      numThreads: 64\n  QuirnServerProcess:\n";
        for (unsigned i = 0; i < count; ++i)
            config += "    - netAddress: " + hostOf(i) + "\n";
        const std::string option = "--config=" + directory.write(("node" + name + ".yaml").c_str(), config).string();
        for (const std::string &what :
             {std::string("--packages=packages.xml"), (build / "lib/libbenchlookup.so").string()})
            if (Program(directory, "publish.log",
                        {bin + "quirnpublish", option, "--createStore", "--querySet=bench", "--id=lookup", what})
                    .wait())
                throw std::runtime_error("The query could not be published");
        for (unsigned i = 0; i < count; ++i)
            nodes.emplace_back(homes.emplace_back(), "log",
                               std::vector<std::string>{"taskset", "-c",
                                                        std::to_string(2 * i) + "," + std::to_string(2 * i + 1),
                                                        bin + "quirn", option},
                               std::vector<std::string>{"QUIRN_HOST=" + hostOf(i)});
        for (unsigned i = 0; i < count; ++i)
            askUntilServed(port, pathOf(0), hostOf(i).c_str());
    }

    static std::string pathOf(unsigned id) { return "/bench/lookup/json?id=" + std::to_string(id); }
    static void ask(Connection &connection, unsigned id)
    {
        if (connection.ask(pathOf(id)).find("{\"id\": " + std::to_string(id) + ",\"name\": \"name\"}") ==
            std::string::npos)
            throw std::runtime_error("A wrong answer");
    }

    /// Median of lookups through the agent that serves that part.
    double microseconds(unsigned part) const
    {
        constexpr unsigned count = 3000;
        Connection connection(port, hostOf(0).c_str());
        std::vector<double> times;
        for (unsigned i = 0; i < count; ++i) {
            const auto start = std::chrono::steady_clock::now();
            ask(connection, numRows / numNodes * part + i * 7);
            times.push_back(
                std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start).count());
        }
        std::sort(times.begin(), times.end());
        return times[count / 2];
    }
    /// Processor time of all nodes for such a lookup.
    double processorMicroseconds(unsigned part) const
    {
        constexpr unsigned count = 3000;
        Connection connection(port, hostOf(0).c_str());
        const double began = cpuSeconds();
        for (unsigned i = 0; i < count; ++i)
            ask(connection, numRows / numNodes * part + i * 7);
        return (cpuSeconds() - began) / count * 1e6;
    }
    /// Lookups a second, of rows in all parts. A node's clients work on its cores, so that all that a lookup costs is
    /// counted, and the same with any number of nodes.
    double rate() const
    {
        constexpr unsigned clientsOfEach = 16;
        constexpr std::chrono::seconds duration(2);
        std::atomic<unsigned> answers{0};
        std::atomic<bool> ending{false};
        std::vector<std::thread> clients;
        for (unsigned i = 0; i < clientsOfEach * nodes.size(); ++i)
            clients.emplace_back([&, i] {
                const unsigned node = i % unsigned(nodes.size());
                shareCoresOf(node);
                Connection connection(port, hostOf(node).c_str());
                for (unsigned id = i * 977; !ending; id += 48611, ++answers)
                    ask(connection, id % numRows);
            });
        std::this_thread::sleep_for(duration);
        ending = true;
        const unsigned counted = answers;
        for (std::thread &client : clients)
            client.join();
        return counted / double(duration.count());
    }

private:
    double cpuSeconds() const
    {
        double sum = 0;
        for (const Program &node : nodes)
            sum += node.cpuSeconds();
        return sum;
    }

    const uint16_t port;
    std::deque<Directory> homes;
    std::deque<Program> nodes;
};

/// Returns the processor time of two threads that exchange the datagrams of a lookup through another node, and do
/// nothing else.
double datagramMicroseconds()
{
    constexpr unsigned count = 3000, requestSize = 117, replySize = 312;
    const IpAddress own("127.0.0.1");
    const Owned<IUdpSocket> sockets[] = {Owned<IUdpSocket>(createUdpSocket(0, &own)),
                                         Owned<IUdpSocket>(createUdpSocket(0, &own))};
    double seconds[2];
    auto run = [&](unsigned node) {
        shareCoresOf(node);
        char data[replySize]{};
        const SocketEndpoint other(own, sockets[1 - node]->queryPort());
        for (unsigned i = 0; i < count; ++i) {
            if (node == 0)
                sockets[0]->write(other, requestSize, data);
            sockets[node]->read(1, sizeof(data), data, WAIT_FOREVER);
            if (node == 1)
                sockets[1]->write(other, replySize, data);
        }
        timespec time{};
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        seconds[node] = double(time.tv_sec) + double(time.tv_nsec) / 1e9;
    };
    std::thread agent(run, 1);
    std::thread(run, 0).join();
    agent.join();
    return (seconds[0] + seconds[1]) / count * 1e6;
}

void measure()
{
    Directory directory;
    (void)writeLookupData(directory, numRows, numNodes, [](unsigned) { return "name"; });
    double local = 1e9, remote = 1e9, beside = 1e9, localTime = 1e9, remoteTime = 1e9, datagrams = 1e9, ofOne = 0,
           ofCopied = 0, ofSmall = 0, ofSpread = 0;
    for (int round = 0; round < 3; ++round) {
        {
            Nodes one(directory, 1, copied);
            local = std::min(local, one.microseconds(1));
            localTime = std::min(localTime, one.processorMicroseconds(1));
            ofOne = std::max(ofOne, one.rate());
        }
        ofCopied = std::max(ofCopied, Nodes(directory, numNodes, copied).rate());
        ofSmall = std::max(ofSmall, Nodes(directory, numNodes, small).rate());
        remoteTime = std::min(remoteTime, Nodes(directory, numNodes, twice).processorMicroseconds(1));
        datagrams = std::min(datagrams, datagramMicroseconds());
        Nodes four(directory, numNodes, spread);
        remote = std::min(remote, four.microseconds(1));
        ofSpread = std::max(ofSpread, four.rate());
        const BusyMachine busy; // last: the nodes remember for a while that others compute
        beside = std::min(beside, four.microseconds(1));
    }
    printf(
        "# A lookup takes %.0f us, through another node %.0f us, and %.0f us while others compute; one node makes %.0f "
        "a second, four make %.0f, %.0f with their data spread, and %.0f if the index counts as small\n",
        local, remote, beside, ofOne, ofCopied, ofSpread, ofSmall);
    report("cluster.remote_lookup_by_local", remote / local, atMost, 3);
    printf("# Of all nodes together, a lookup takes %.0f us of processor time, and %.0f us through another node; two "
           "threads that only exchange its datagrams take %.0f us\n",
           localTime, remoteTime, datagrams);
    report("cluster.processor_time_of_remote_lookup_by_local", remoteTime / localTime, atMost, 3);
    report("cluster.remote_lookup_on_a_busy_machine", beside / remote, atMost, 5);
    report("cluster.lookups_of_4_nodes_by_1", ofCopied / ofOne, atLeast, 3);
    report("cluster.small_index_lookups_of_4_nodes_by_1", ofSmall / ofOne, atLeast, 2.5);
    report("cluster.lookups_of_4_nodes_with_a_part_each_by_1", ofSpread / ofOne, atLeast, 2);
}

} // namespace

int main() { return runMeasure(measure); }
