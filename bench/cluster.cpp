// Lookups of one row by clients, over HTTP. First one after another: through the agent in the node that is asked, and
// through that of another node. Then as many as there can be: four nodes with two cores each against one, all of which
// have all of the data, as a cluster that is to answer more clients; and again with the data spread over the four, as
// one that is to hold more data than one machine does. The index is small, but the nodes read it through agents, like
// large ones, except in one case. And a single client while others compute on all cores.
//
// What it costs to ask another node depends on the machine. So the nodes are compared with servers that only exchange
// the same messages.

#include "bench/lookupdata.h"
#include "bench/report.h"
#include "bench/servers.h"
#include "platform/udp/letothersrun.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <sched.h>

namespace fs = std::filesystem;

namespace {

constexpr unsigned numRows = 100000, numNodes = 4;
constexpr unsigned requestSize = 117, replySize = 312; // of a lookup's datagrams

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
    copied, // each node serves all
    bare    // no data: servers that only exchange the messages of `spread`
};

std::string pathOf(unsigned id) { return "/bench/lookup/json?id=" + std::to_string(id); }
std::string answerOf(unsigned id) { return "{\"id\": " + std::to_string(id) + ",\"name\": \"name\"}"; }

/// Answers a client's requests, after an exchange with the server that would have the row.
void answerClient(ISocket &client, unsigned node, unsigned count, uint16_t port)
{
    const IpAddress own(hostOf(node).c_str());
    const Owned<IUdpSocket> socket(createUdpSocket(0, &own));
    for (char data[1000];;) {
        data[client.read(1, sizeof(data) - 1, data)] = 0;
        const auto id = unsigned(atoi(strstr(data, "id=") + 3));
        if (const unsigned part = id / (numRows / count); part != node) {
            socket->write({IpAddress(hostOf(part).c_str()), port}, requestSize, data);
            letOthersRun();
            socket->read(1, replySize, data, WAIT_FOREVER);
        }
        const std::string reply = "HTTP/1.1 200 OK\r\nContent-Type: application/json\r\n\r\n" + answerOf(id);
        client.write(size32_t(reply.size()), reply.data());
    }
}

/// Runs one of the bare servers.
[[noreturn]] void serve(unsigned node, unsigned count, uint16_t port)
{
    const IpAddress own(hostOf(node).c_str());
    const Owned<IUdpSocket> agents(createUdpSocket(port, &own));
    for (int i = 0; i < 2; ++i)
        std::thread([&] {
            SocketEndpoint from;
            for (char data[1000];;) {
                agents->read(1, sizeof(data), data, WAIT_FOREVER, &from);
                agents->write(from, replySize, data);
            }
        }).detach();
    const Owned<IListenSocket> listener(createListenSocket(port, 100, &own));
    for (;;)
        std::thread([=, client = listener->accept()] {
            try {
                answerClient(*client, node, count, port);
            } catch (IException *e) { // the client has gone
                e->Release();
            }
            client->Release();
        }).detach();
}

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
        const fs::path own = fs::read_symlink("/proc/self/exe");
        const std::vector<std::string> command =
            data == bare ? std::vector<std::string>{own, std::to_string(count), std::to_string(port)}
                         : std::vector<std::string>{own.parent_path() / "quirn", publish(directory, count, data)};
        for (unsigned i = 0; i < count; ++i) {
            std::vector<std::string> arguments{"taskset", "-c",
                                               std::to_string(2 * i) + "," + std::to_string(2 * i + 1)};
            arguments.insert(arguments.end(), command.begin(), command.end());
            if (data == bare)
                arguments.push_back(std::to_string(i));
            nodes.emplace_back(homes.emplace_back(), "log", arguments,
                               std::vector<std::string>{"QUIRN_HOST=" + hostOf(i)});
        }
        for (unsigned i = 0; i < count; ++i)
            askUntilServed(port, pathOf(0), hostOf(i).c_str());
    }

    static void ask(Connection &connection, unsigned id)
    {
        if (connection.ask(pathOf(id)).find(answerOf(id)) == std::string::npos)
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
    double rate(unsigned clientsOfEach = 16) const
    {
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
    /// Returns the option that names the configuration.
    std::string publish(const Directory &directory, unsigned count, Data data) const
    {
        const fs::path build = fs::read_symlink("/proc/self/exe").parent_path().parent_path();
        const std::string name = std::to_string(count) + std::to_string(data);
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
                        {build / "bin/quirnpublish", option, "--createStore", "--wait=false", "--querySet=bench",
                         "--id=lookup", what})
                    .wait())
                throw std::runtime_error("The query could not be published");
        return option;
    }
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

void measure()
{
    constexpr unsigned manyClients = 60;
    Directory directory;
    writeLookupData(directory, numRows, numNodes, [](unsigned) { return "name"; });
    double local = 1e9, remote = 1e9, beside = 1e9, localTime = 1e9, remoteTime = 1e9, bareLocalTime = 1e9,
           bareRemoteTime = 1e9, ofOne = 0, ofCopied = 0, ofSmall = 0, ofSpread = 0, ofMany = 0, ofBareOne = 0,
           ofBareSpread = 0;
    for (int round = 0; round < 3; ++round) {
        {
            Nodes one(directory, 1, copied);
            local = std::min(local, one.microseconds(1));
            localTime = std::min(localTime, one.processorMicroseconds(1));
            ofOne = std::max(ofOne, one.rate());
        }
        {
            Nodes one(directory, 1, bare);
            bareLocalTime = std::min(bareLocalTime, one.processorMicroseconds(1));
            ofBareOne = std::max(ofBareOne, one.rate());
        }
        {
            Nodes four(directory, numNodes, bare);
            bareRemoteTime = std::min(bareRemoteTime, four.processorMicroseconds(1));
            ofBareSpread = std::max(ofBareSpread, four.rate());
        }
        ofCopied = std::max(ofCopied, Nodes(directory, numNodes, copied).rate());
        ofSmall = std::max(ofSmall, Nodes(directory, numNodes, small).rate());
        remoteTime = std::min(remoteTime, Nodes(directory, numNodes, twice).processorMicroseconds(1));
        Nodes four(directory, numNodes, spread);
        remote = std::min(remote, four.microseconds(1));
        ofSpread = std::max(ofSpread, four.rate());
        ofMany = std::max(ofMany, four.rate(manyClients));
        const BusyMachine busy; // last: the nodes remember for a while that others compute
        beside = std::min(beside, four.microseconds(1));
    }
    printf("# A lookup takes %.0f us, through another node %.0f us, and %.0f us while others compute\n", local, remote,
           beside);
    report("cluster.remote_lookup_by_local", remote / local, atMost, 3);
    report("cluster.remote_lookup_on_a_busy_machine", beside / remote, atMost, 5);
    printf(
        "# Of all nodes together, a lookup takes %.0f us of processor time, and %.0f us through another node. Servers "
        "without other work take %.0f and %.0f us\n",
        localTime, remoteTime, bareLocalTime, bareRemoteTime);
    report("cluster.processor_time_for_another_node_by_bare_servers",
           (remoteTime - localTime) / (bareRemoteTime - bareLocalTime), atMost, 2);
    printf("# One node makes %.0f lookups a second, four make %.0f, and %.0f if the index counts as small. With a part "
           "of the data each, four make %.0f, and %.0f with %u clients each. Of servers without other work, one makes "
           "%.0f, and four make %.0f\n",
           ofOne, ofCopied, ofSmall, ofSpread, ofMany, manyClients, ofBareOne, ofBareSpread);
    report("cluster.lookups_of_4_nodes_by_1", ofCopied / ofOne, atLeast, 3);
    report("cluster.small_index_lookups_of_4_nodes_by_1", ofSmall / ofOne, atLeast, 2.5);
    report("cluster.lookups_with_a_part_each_by_bare_servers", ofSpread / ofOne / (ofBareSpread / ofBareOne), atLeast,
           0.9);
    report("cluster.lookups_with_a_part_each_and_many_clients_by_few", ofMany / ofSpread, atLeast, 0.75);
}

} // namespace

int main(int argc, char **argv)
{
    if (argc == 4) // as one of the bare servers
        serve(unsigned(atoi(argv[3])), unsigned(atoi(argv[1])), uint16_t(atoi(argv[2])));
    return runMeasure(measure);
}
