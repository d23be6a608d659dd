// A cluster of processes, each with an address of its own, whose store is in a database. They share no directory but
// that of the data.

#include "launcher/servingnodes.h"
#include "platform/core/clock.h"
#include "platform/loader/dllserver.h"
#include "platform/loader/publish.h"
#include "platform/runtime/record.h"
#include "platform/runtime/rowwriter.h"
#include "platform/store/catalogue.h"
#include "platform/store/nodegroup.h"
#include "platform/tree/config.h"
#include "platform/tree/xml.h"
#include "platform/workunit/workunit.h"
#include "tests/endtoend/debugclient.h"
#include "tests/kit/directory.h"
#include "tests/kit/errors.h"
#include "tests/kit/indexes.h"
#include "tests/kit/port.h"
#include "tests/kit/postgres.h"
#include "tests/kit/published.h"
#include "tests/kit/silentlink.h"
#include "tests/kit/soon.h"

#include <atomic>
#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <sys/wait.h>
#include <thread>

namespace fs = std::filesystem;
using testing::AllOf;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

namespace {

// Row i has key i % 50, so each key has 800 rows. Part p gets rows p, p + 8, p + 16 and so on,
// 5000 in all, which spreads the rows of one key over four parts: those of key 0 are in the parts
// with p = 0, 2, 4 and 6.
constexpr unsigned numKeys = 50, numRows = 40000, numParts = 8;
#ifdef __SANITIZE_THREAD__ // with which a node that loads queries may not answer for seconds
// The value goes into the nodes' configuration as lowTimeout. If it is shorter than a pause of a
// busy node, that node can be taken for a silent one.
constexpr unsigned silenceMs = 5000;
#else
constexpr unsigned silenceMs = 1000;
#endif

// Fixture that writes the data once, then starts nodes which listen on one port at different
// addresses and get their queries from a private database. A test calls start, asks nodes directly
// or through Load, and may end and run single nodes in between. The configuration, the package map
// and the libraries lie in one test directory, and each node has a folder of its own below it.
class Cluster : public testing::Test
{
protected:
    using Node = ClusterNode;

    Cluster()
    {
        // One port serves for all nodes, since they differ in their addresses.
        port = reservePort();
        writeData();
    }
    // Runs before the members are destroyed, so the nodes end while the database and the directory
    // still exist. Nodes that a test has ended itself are passed to end once more.
    ~Cluster() override
    {
        for (Node &node : nodes)
            end(node, SIGTERM);
    }

    void writeData()
    {
        fs::create_directory(directory + "/data");
        for (unsigned part = 0; part < numParts; ++part) {
            std::ofstream file(directory + "/data/rows." + std::to_string(part + 1));
            // File names count from 1, but the rows from 0: rows.1 holds rows 0, 8, 16 and so on.
            for (unsigned i = part; i < numRows; i += numParts) {
                // A row is two integers in the machine's own byte order without a separator, 8
                // bytes, so a part has 40000 bytes.
                const unsigned row[] = {i % numKeys, i};
                file.write(reinterpret_cast<const char *>(row), sizeof(row));
            }
        }
        const char *layout = "bigunsigned4 key; payload: string name; bigunsigned8 place @fileposition";
        Owned<IOutputMetaData> meta(createRecordMeta(layout));
        std::vector<std::string> rows;
        // Twenty names for each key. Entry 147 has key 7, name n7 and place 147, from which
        // expectedAnswer can compute the place again as 7 * 20 + 7.
        for (unsigned i = 0; i < numKeys * 20; ++i) {
            MemoryBuffer row;
            RtlBufferRowBuilder builder(row);
            builder.finish(RtlRowWriter(builder, *meta->queryTypeInfo())
                               .put(i / 20)
                               .put("n" + std::to_string(i % 20))
                               .put(i)
                               .finish());
            rows.emplace_back(reinterpret_cast<const char *>(row.toByteArray()), row.length());
        }
        // This must come before the package map is written, which needs the name and the sizes of
        // the files. The index gets one file more than numParts, which is why it is listed with
        // numParts + 1 parts below.
        Owned<IResolvedFile> index = TestIndex(layout, std::move(rows)).write(directory + "/data", numParts);
        indexName = index->queryFileName();
        std::ofstream packages(directory + "/packages.xml");
        // Writes one File element. Sizes are taken from the disk, so the parts must be complete by
        // then; file_size throws for a part that is missing.
        auto writeFile = [&](const char *id, const std::string &mask, unsigned parts, const char *more) {
            packages << "<File id='" << id << "' numparts='" << parts << "' directory='" << directory
                     << "/data' partmask='" << mask << ".%p'" << more << ">";
            for (unsigned part = 1; part <= parts; ++part)
                packages << "<Part num='" << part << "' size='"
                         << fs::file_size(directory + "/data/" + mask + "." + std::to_string(part)) << "'/>";
            packages << "</File>";
        };
        packages << "<PackageMap><Package id='data'>";
        writeFile("census::rows", "rows", numParts, "");
        writeFile("census::names", indexName, numParts + 1, " kind='key'");
        // The three queries get their files through the base package. The query "spread" is
        // published as well, but has no package here.
        packages << "</Package><Package id='census'><Base id='data'/></Package>"
                 << "<Package id='settled'><Base id='data'/></Package>"
                 << "<Package id='errands'><Base id='data'/></Package></PackageMap>";
    }

    // Gives a node its own copy of the data, so that a test can damage it for this node alone.
    // Needed only with haveOwnDisks.
    void copyData(const Node &node) const
    {
        fs::create_directory(node.directory + "/data");
        for (const auto &file : fs::directory_iterator(directory + "/data")) {
            const std::string copy = node.directory + "/data/" + file.path().filename().string();
            fs::copy_file(file, copy);
            // A copy gets the current time as its time of change. Setting it back makes the copy
            // agree with the original in time as well as in size.
            fs::last_write_time(copy, fs::last_write_time(file));
        }
    }
    /// As many nodes with that many copies of each channel.
    void start(unsigned count, unsigned copies, unsigned faults = 0, const std::string &options = "")
    {
        // Names and addresses follow from the number of nodes there are: the first is "0" with
        // number 10, the next "1" with 11. A test that wants a new cluster clears the list first,
        // or the new nodes are added to the old ones.
        for (unsigned i = 0; i < count; ++i) {
            nodes.emplace_back(directory, std::to_string(nodes.size()), unsigned(nodes.size()) + 10);
            if (haveOwnDisks)
                copyData(nodes.back());
        }
        // Written when the list is complete, because it names all nodes, and before publishing,
        // because the publisher reads the same file. Settings such as storeSettings must be
        // changed before this.
        writeConfiguration(directory + "/node.yaml", port, nodes,
                           "expert: {storeBackend: postgres}\nstoreDatabase: " + storeSettings +
                               "\nqueryDir: queries\nnumDataCopies: " + std::to_string(copies) +
                               "\nlowTimeout: " + std::to_string(silenceMs) + "\n" + options);
        // A second start in the same test finds the queries in the store and publishes nothing.
        if (!std::exchange(isPublished, true))
            publish();
        ElapsedTimer timer;
        // All nodes are started before the first wait, so that none is waited for while those it
        // may need are not running yet.
        for (Node &node : nodes)
            run(node, faults);
        for (Node &node : nodes)
            waitFor(node);
        // Covers the start of the nodes without the publishing. patienceMs adds it to its limit.
        startMs = timer.elapsedMs();
    }
    // Puts the four libraries and then the package map into the store with the publisher program,
    // one call for each. It runs before there are nodes, so they find everything when they start.
    void publish()
    {
        for (const std::string query : {"census", "spread", "settled", "errands"})
            fs::copy_file(builtLibrary(query), directory + "/lib" + query + ".so");
        const std::string config = "--config=" + directory + "/node.yaml";
        for (const char *what :
             {"libcensus.so", "libspread.so", "libsettled.so", "liberrands.so", "--packages=packages.xml"})
            ASSERT_EQ(runProgram(directory, "quirnpublish", {config, "--createStore", "--querySet=examples", what}), 0)
                << readFile(directory + "/output");
        for (const auto &file : fs::directory_iterator(directory))
            if (file.path().extension() == ".so") // nodes have them from the store
                fs::remove(file);
    }
    /// The same rows as other files, which only the catalogue knows, and another build of the query. Nobody waits until
    /// the nodes have them. A store that is away makes it fail.
    bool publishRelease(unsigned number)
    {
        const std::string id = std::to_string(number), own = directory + "/release" + id;
        const std::string library = own + "/libcensus.so", packages = own + "/packages.xml";
        fs::create_directory(own);
        // Links give the files new names without copying the data, so the answers stay those of
        // expectedAnswer. Linking and copying throw if the target exists, so a test must not use a
        // number twice, not even after a failure.
        for (const auto &file : fs::directory_iterator(directory + "/data"))
            fs::create_hard_link(file, own + "/" + file.path().filename().string());
        fs::copy_file(builtLibrary("census"), library);
        // The bytes behind the end do not matter to the loader, but they make the contents differ
        // from release to release: number 3 is three bytes longer than the built library.
        std::ofstream(library, std::ios::app) << std::string(number, '\0');
        // The order counts: publishFiles creates the files in the catalogue and writes the package
        // map that is read next, and the library follows when its data can be found. An error in
        // one step skips the rest and makes the result false.
        return failureToPublish([&](const IPropertyTree &) {
                   publishFiles(own, id);
                   publishPackageMap(*Owned<IPropertyTree>(readPackageMap(packages.c_str())), "examples", "examples");
                   StringBuffer installed;
                   publishLibrary(installed, library.c_str(), "examples", "census", nullptr);
               })
            .empty();
    }
    /// Calls work(options) while this process is connected to the store. Returns why it has failed, or nothing.
    template <class Work> std::string failureToPublish(Work work)
    {
        std::vector<std::string> arguments{"publisher", "--config=" + directory + "/node.yaml"};
        // Points into the strings of arguments, which therefore must stay as they are until the
        // configuration is loaded. The null ends the list.
        std::vector<const char *> argv{arguments[0].c_str(), arguments[1].c_str(), nullptr};
        Owned<IPropertyTree> options(
            loadConfiguration("version: \"1.0\"\nquirn:\n", argv.data(), "quirn", "QUIRN", nullptr));
        Owned<IGroup> servers(createIGroup(".", 7070));
        // The text is not empty, so publishRelease reports a failure and its caller can try again
        // with another number.
        if (!initClientProcess(servers.get(), StoreRoleTool, 5000, true))
            return "no store";
        // The error of work becomes a text instead of leaving this function, so the connection is
        // closed after a failure, too, and the next call can open a new one.
        const std::string failure = errorOf([&] { work(*options); });
        clientShutdownWorkUnit();
        closedownClientProcess();
        releaseComponentConfig();
        return failure;
    }
    // Creates catalogue files for the links in the release's folder and writes a package map for
    // them. The query still asks for census::rows, which the map turns into a super file with
    // release1::census::rows as its only member. So a release changes the files and not the names
    // in the query.
    void publishFiles(const std::string &own, const std::string &id)
    {
        Owned<IPropertyTree> packages(createPTreeFromXMLFile((directory + "/packages.xml").c_str()));
        // The stream is closed when the function returns. Only then is the map complete for
        // readPackageMap.
        std::ofstream changed(own + "/packages.xml");
        changed << "<PackageMap><Package id='census'>";
        for (IPropertyTree &file : eachMatch(packages->queryChild("Package[@id='data']"), "File")) {
            const std::string name = file.queryAttribute("@id"), released = "release" + id + "::" + name;
            // The entry is that of the first data, with the same masks and sizes. Only the folder
            // has to change, because the links have the same names.
            file.setAttribute("@directory", own.c_str());
            Owned<IFileDescriptor> parts(createFileDescriptorFromQuirnXML(&file));
            Owned<IDistributedFile>(queryDistributedFileDirectory().createFile(parts.get()))
                ->publishAs(released.c_str());
            changed << "<SuperFile id='" << name << "'><SubFile value='" << released << "'/></SuperFile>";
        }
        changed << "</Package></PackageMap>";
    }
    /// `unreachable`: what the node sends to that address is lost, but not what comes from there.
    void run(Node &node, unsigned faults = 0, const std::string &unreachable = "")
    {
        std::vector<std::string> environment{"QUIRN_SECRETS=" + directory + "/secrets"};
        if (faults || !unreachable.empty()) {
            environment.push_back("LD_PRELOAD=" + builtFile("lib/libfaultynet.so"));
            environment.push_back("FAULTY_DATAGRAMS=" + std::to_string(faults));
            environment.push_back("UNREACHABLE=" + (unreachable.empty() ? "0.0.0.0" : unreachable));
        }
        node.start(directory + "/node.yaml", std::move(environment));
    }
    static void waitFor(const Node &node) { node.waitUntilServing(); }
    static void end(Node &node, int signal) { node.end(signal); }
    /// For an answer while something is missing. On a busy machine the nodes took long to start, too.
    unsigned patienceMs() const { return 10000 + startMs; }
    // A reply other than 200 becomes a text that starts with "status", so it cannot equal an
    // expected answer, and a failed comparison shows the reason.
    std::string ask(const Node &node, unsigned key) const
    {
        const Reply reply = HttpClient(port, node.host).get(pathOf(key));
        return reply.status == 200 ? reply.body : "status " + std::to_string(reply.status) + reply.body;
    }
    // The request has nested rows, among them a parent with an empty list of keys. The body is
    // returned whatever the status is, so tests compare errors as texts, too.
    std::string askErrands(const Node &node) const
    {
        return HttpClient(port, node.host)
            .post("examples", "application/json",
                  R"({"errands": {"key": 7, "wanted": [{"key": 3}, {"key": 41}],
                      "chosen": [{"text": "a", "keys": [{"key": 5}, {"key": 6}]}, {"text": "b", "keys": []}]}})")
            .body;
    }
    static std::string pathOf(unsigned key) { return "examples/census/json?key=" + std::to_string(key); }

    /// The answer to each key, computed here.
    static std::string expectedAnswer(unsigned key)
    {
        auto list = [](const char *name, const std::string &rows) {
            return "\"" + std::string(name) + "\": {\"Row\": [" + rows + "]}";
        };
        std::string rows, names;
        unsigned count = 0;
        uint64_t sum = 0;
        // The step first moves i on and then adds i - numKeys, the amount of the row just written.
        // For key 0 the first step makes i 50 and adds 0. In the end count is 800 and sum is
        // 15980000.
        for (unsigned i = key; i < numRows; i += numKeys, ++count, sum += i - numKeys)
            rows +=
                (count ? "," : "") + ("{\"key\": " + std::to_string(key)) + ",\"amount\": " + std::to_string(i) + "}";
        std::vector<std::string> sorted;
        for (unsigned i = 0; i < 20; ++i)
            sorted.push_back("n" + std::to_string(i));
        // The names are sorted as texts, so n10 comes before n2, unlike in the loop that made
        // them.
        std::sort(sorted.begin(), sorted.end());
        for (const std::string &name : sorted)
            names += (names.empty() ? "" : ",") + ("{\"key\": " + std::to_string(key)) + ",\"name\": \"" + name +
                     "\",\"place\": " + std::to_string(key * 20 + unsigned(atoi(name.c_str() + 1))) + "}";
        return "{\"censusResponse\":  {\"sequence\": 0,\"Results\":  {" + list("Rows", rows) + "," +
               list("Total", "{\"key\": " + std::to_string(count) + ",\"amount\": " + std::to_string(sum) + "}") + "," +
               list("Names", names) + "}}}";
    }

    /// Clients that ask the given nodes, without a pause, until they are told to end.
    class Load
    {
    public:
        Load(const Cluster &cluster, std::vector<unsigned> asked, unsigned clientsOfEach = 1)
        {
            // Must be filled before the first thread starts, because the threads read it without a
            // lock.
            for (unsigned key = 0; key < numKeys; ++key)
                expected.push_back(expectedAnswer(key));
            // A node may be named several times and gets clients for each mention. The host is
            // copied into the thread, which then does not depend on the list of nodes.
            for (unsigned node : asked)
                for (unsigned i = 0; i < clientsOfEach; ++i)
                    clients.emplace_back([this, host = cluster.nodes[node].host, port = cluster.port, first = i] {
                        run(host, port, first);
                    });
        }
        // Threads that are not joined would end the process. After an explicit end the list is
        // empty, and this does nothing.
        ~Load() { end(); }
        // Counts from now and over all clients together, so one quick client can supply all of
        // them. There is no time limit.
        void waitFor(unsigned more) const // each request ends, if with a failure
        {
            for (const unsigned wanted = answers + more; answers < wanted;)
                sleepMs(10);
        }
        // Each client finishes the request it is waiting for, so this can take as long as the
        // slowest answer.
        void end()
        {
            ending = true;
            for (std::thread &client : clients)
                client.join();
            clients.clear();
        }
        // Changed by all clients at once. Tests set longestMs back to 0 to measure a new period;
        // answers only grows.
        std::atomic<unsigned> answers{0}, longestMs{0};

    private:
        void run(const std::string &host, unsigned short port, unsigned first)
        {
            HttpClient client(port, host);
            // The clients of one node start at different keys: the first at 0, the second at 7.
            // After 49 comes 0 again.
            for (unsigned key = first * 7 % numKeys; !ending; key = (key + 1) % numKeys) {
                ElapsedTimer timer;
                const Reply reply = client.get(pathOf(key));
                const unsigned ms = timer.elapsedMs();
                if (reply.body != expected[key])
                    ADD_FAILURE() << host << " after " << ms << " ms: " << reply.status << " "
                                  << reply.body.substr(0, 500) << " ...";
                ++answers;
                // Keeps the maximum without a lock. If another client has stored a value in
                // between, the exchange fails and loads that value into known, and the loop goes
                // on only while ms is still larger.
                for (unsigned known = longestMs; ms > known && !longestMs.compare_exchange_weak(known, ms);) {
                }
            }
        }

        std::vector<std::string> expected;
        std::atomic<bool> ending{false};
        std::vector<std::thread> clients;
    };

    // The order of the members matters: directory refers to place, storeSettings is read from
    // database, and nodes are destroyed before the database and the directory.
    const TestDirectory place;
    const std::string &directory = place.path;
    unsigned short port;
    std::string indexName;
    PrivatePostgres database;
    std::string storeSettings = database.settings();
    std::vector<Node> nodes;
    unsigned startMs = 0;
    // isPublished stays true for the whole test. haveOwnDisks must be set before start, which then
    // copies the data to each node.
    bool isPublished = false, haveOwnDisks = false;
};

// One node is compared with the computed answers, then eight nodes with two copies of each
// channel. Each node is asked, since any of them can take a request and needs the others for its
// parts.
TEST_F(Cluster, GivesTheAnswersOfOneNode)
{
    start(1, 1);
    for (unsigned key = 0; key < numKeys; key += 7)
        ASSERT_EQ(ask(nodes[0], key), expectedAnswer(key));
    end(nodes[0], SIGTERM);
    EXPECT_EQ(runProgram(directory, "quirnpublish",
                         {"--config=" + directory + "/node.yaml", "--querySet=examples", "--packages=packages.xml"}),
              0)
        << "nobody waits for a node that answered by itself and has ended\n"
        << readFile(directory + "/output");
    // Makes the numbering begin at 0 again. The data and the queries stay published.
    nodes.clear();
    start(8, 2);
    for (const Node &node : nodes)
        for (unsigned key = 0; key < numKeys; key += 7)
            ASSERT_EQ(ask(node, key), expectedAnswer(key)) << node.host;
}

/// What child queries find, values and rows of the request, datasets of a parent row, and long texts.
TEST_F(Cluster, GivesAgentsWhatTheirHelpersNeed)
{
    // The answer of one node is the model. The fragments show that it has the right contents,
    // before three nodes are compared with it as a whole.
    start(1, 1);
    const std::string expected = askErrands(nodes[0]);
    for (const char *part :
         {R"("ByNumbers": {"Row": [{"key": 0,"name": "n1"},{"key": 0,"name": "n10"})",
          R"("AmongWanted": {"Row": [{"key": 3,"name": "n7"},{"key": 41,"name": "n7"}]})",
          R"("hits": {"Row": [{"key": 5,"name": "n6"},{"key": 6,"name": "n6"}]}})",
          R"("OnAgents": {"Row": [{"key": 7,)",
          R"("WithNames": {"Row": [{"key": 0,"name": "n0"},{"key": 20,"name": "n1"},{"key": 40,"name": "n2"}]})",
          R"("AmongNumbers": {"Row": [{"key": 3,"name": "n1"},{"key": 3,"name": "n10"})"})
        EXPECT_THAT(expected, HasSubstr(part));
    end(nodes[0], SIGTERM);
    nodes.clear();
    start(3, 1);
    for (const Node &node : nodes)
        EXPECT_EQ(askErrands(node), expected) << node.host;
}

/// They are computed when nodes start, with the help of agents that may be away. Both channels run the remote graph.
TEST_F(Cluster, FindsSharedValuesOnAgents)
{
    // Counts the closing braces between the name of a result and the next bracket, one for each
    // row. A result that is missing counts as 0. If the counts are not the expected ones, the
    // whole reply is returned, so that the failure shows it.
    auto rowCounts = [this](const Node &node) {
        const std::string reply = HttpClient(port, node.host).get("examples/settled/json").body;
        std::string counts;
        for (const char *result : {"\"Read\"", "\"Joined\"", "\"Remote\""}) {
            const size_t start = std::min(reply.find(result), reply.size());
            const std::string rows = reply.substr(start, reply.find(']', start) - start);
            counts += std::to_string(std::count(rows.begin(), rows.end(), '}')) + " ";
        }
        return counts == "2 2 4 " ? counts : reply;
    };
    start(2, 1);
    for (const Node &node : nodes)
        EXPECT_EQ(rowCounts(node), "2 2 4 ");

    for (Node &node : nodes)
        end(node, SIGTERM);
    // Without the second node the first one starts and serves, but the query reports that agents
    // are missing.
    run(nodes[0]);
    waitFor(nodes[0]);
    EXPECT_THAT(rowCounts(nodes[0]), HasSubstr("Failed to get response from agent(s)"));
    // The first node is not started again, so it has to find the values after its failure, as soon
    // as the other one is there.
    run(nodes[1]);
    waitFor(nodes[1]);
    for (const Node &node : nodes)
        EXPECT_EQ(rowCounts(node), "2 2 4 ");
}

/// Each machine has all parts, and a damaged index on the first one cannot be read there. If the others can answer for
/// this node, it serves. If not, it says so, unless they are no better.
TEST_F(Cluster, ReplacesFaultyCopies)
{
    haveOwnDisks = true;
    // The folder is relative here, so each node reads its own copy and not the common one. Written
    // before start, which publishes the map.
    std::ofstream(directory + "/packages.xml")
        << "<PackageMap><Package id='data' queries='*'>"
        << "<File id='census::rows' numparts='8' directory='data' partmask='rows.%p'/>"
        << "<File id='census::names' numparts='9' directory='data' partmask='" << indexName << ".%p' kind='key'/>"
        << "</Package></PackageMap>";
    // Without these caches a node has to read the pages again, and so meets a damage that comes
    // while it runs.
    const std::string noCaches = "nodeCacheMem: 0\nleafCacheMem: 0\nmaxLocalFilesOpen: 100\n";
    // Overwrites the second 4096 bytes of parts 1 to 8, or writes the good bytes back. The last
    // part is left alone. Size and time stay the same, so only reading the contents can show the
    // damage.
    auto changeIndex = [this](unsigned node, bool isDamage) {
        for (unsigned part = 1; part <= numParts; ++part) {
            const std::string name = "/data/" + indexName + "." + std::to_string(part),
                              path = nodes[node].directory + name, bytes = readFile(directory + name);
            const auto time = fs::last_write_time(path);
            std::ofstream(path) << (isDamage ? std::string(bytes).replace(4096, 4096, 4096, 'x') : bytes);
            fs::last_write_time(path, time);
        }
    };
    auto get = [this](unsigned node, const char *path) { return HttpClient(port, nodes[node].host).get(path).body; };
    auto soonHas = [&](unsigned node, const char *path, const char *text) {
        return soon([&] { return get(node, path).find(text) != std::string::npos; });
    };
    // In the first round the other node can read for the damaged one. In the second each node
    // works with its own copies, so the first node's answers must be wrong and its state must say
    // so.
    for (const bool isAlone : {false, true}) {
        start(2, 2, 0, noCaches + (isAlone ? "localAgent: true\nagentConfig: simple" : "agentConfig: cyclic"));
        changeIndex(0, true);
        for (unsigned key = 0; key < numKeys; key += 7) {
            EXPECT_EQ(ask(nodes[1], key), expectedAnswer(key));
            EXPECT_EQ(ask(nodes[0], key) == expectedAnswer(key), !isAlone);
        }
        EXPECT_THAT(get(0, "control/listFileOpenErrors/json"), HasSubstr(indexName));
        EXPECT_TRUE(soonHas(0, "", isAlone ? "is damaged" : "OK")) << get(0, "");
        EXPECT_EQ(get(1, ""), "OK");
        if (isAlone) {
            // Now both copies are bad. The second node fails, and the first one no longer reports
            // a damage, because sending its requests elsewhere would not help.
            changeIndex(1, true);
            EXPECT_NE(ask(nodes[1], 0), expectedAnswer(0));
            EXPECT_TRUE(soonHas(0, "", "OK"));
            EXPECT_EQ(get(1, ""), "OK");
        }
        // Once the files are good again, the entry must vanish from the list of errors and the
        // node must answer, both without a restart.
        for (unsigned node = 0; node < 2; ++node)
            changeIndex(node, false);
        EXPECT_TRUE(
            soon([&] { return get(0, "control/listFileOpenErrors/json").find(indexName) == std::string::npos; }));
        EXPECT_EQ(ask(nodes[0], 0), expectedAnswer(0));
        for (Node &node : nodes)
            end(node, SIGTERM);
        nodes.clear();
        // The nodes of the next round have the same names, and copyData would throw on files that
        // exist already.
        fs::remove_all(directory + "/0");
        fs::remove_all(directory + "/1");
    }
}

/// The index consists of two files. One node has a damaged copy of the part that tells where the keys of one of them
/// are.
TEST_F(Cluster, ReadsSeveralFilesOfWhichACopyIsFaulty)
{
    haveOwnDisks = true;
    const std::string lastPart = "." + std::to_string(numParts + 1);
    // The second file of the super file is a copy of the first under another name, so each entry
    // is found twice. The check for two rows with n0 below shows that both are read.
    for (unsigned part = 1; part <= numParts + 1; ++part) {
        const std::string number = "." + std::to_string(part), folder = directory + "/data/";
        fs::copy_file(folder + indexName + number, folder + "more" + number);
    }
    std::ofstream(directory + "/packages.xml")
        << "<PackageMap><Package id='data' queries='*'>"
        << "<File id='census::rows' numparts='8' directory='data' partmask='rows.%p'/>"
        << "<File id='census::first' numparts='9' directory='data' partmask='" << indexName << ".%p' kind='key'/>"
        << "<File id='census::more' numparts='9' directory='data' partmask='more.%p' kind='key'/>"
        << "<SuperFile id='census::names'><SubFile value='census::first'/><SubFile value='census::more'/></SuperFile>"
        << "</Package></PackageMap>";
    start(3, 2, 0, "agentConfig: cyclic");
    const std::string expected = askErrands(nodes[1]);
    EXPECT_THAT(expected, HasSubstr(R"("WithNames": {"Row": [{"key": 0,"name": "n0"},{"key": 0,"name": "n0"},)"));
    // The first damage is not repaired, so in the second round both last parts are bad on this
    // node.
    for (const std::string &file : {"more" + lastPart, indexName + lastPart}) { // one of them, then both
        // The node is down while the file changes, so that it meets the damaged part when it opens
        // its files at the start.
        end(nodes[0], SIGTERM);
        const std::string path = nodes[0].directory + "/data/" + file;
        const auto time = fs::last_write_time(path);
        const std::string bytes = readFile(path);
        std::ofstream(path) << std::string(bytes).replace(4096, 4096, 4096, 'x');
        fs::last_write_time(path, time);
        run(nodes[0]);
        waitFor(nodes[0]);
        for (const Node &node : nodes)
            EXPECT_EQ(askErrands(node), expected) << node.host << " without " << file;
    }
    EXPECT_THAT(HttpClient(port, nodes[0].host).get("control/listFileOpenErrors/json").body, HasSubstr(indexName));
}

// The clients ask nodes 0 and 1, while nodes 2 and 3 and the database fail in turn. With two
// copies of each channel another node can take over, so no reply may be wrong or come too late.
TEST_F(Cluster, AnswersWhileNodesAndTheStoreDie)
{
    start(4, 2);
    Load load(*this, {0, 1});
    // Measures one period: it clears the slowest time and waits for 20 more answers. A request
    // that was already on its way counts for the new period.
    auto phase = [&](const char *name) {
        const unsigned before = load.answers;
        load.longestMs = 0;
        load.waitFor(20);
        EXPECT_LT(load.longestMs, patienceMs()) << name;
        RecordProperty(name, int(load.longestMs));
        printf("%s: %u answers, the slowest after %u ms\n", name, load.answers - before, unsigned(load.longestMs));
    };
    phase("all");
    end(nodes[2], SIGKILL);
    phase("killed");
    run(nodes[2]);
    waitFor(nodes[2]);
    phase("restarted");
    // A stopped process keeps its sockets but says nothing, unlike a killed one. The wait makes
    // sure that it has really stopped before the measurement begins.
    kill(nodes[3].process, SIGSTOP);
    waitpid(nodes[3].process, nullptr, WUNTRACED);
    phase("stopped");
    kill(nodes[3].process, SIGCONT);
    phase("continued");
    database.stop();
    phase("withoutStore");
    database.start();
    phase("withStore");
}

/// Requests look up their files in the store, because these are named at run time.
/// They may serve the old version, although they cannot reach the store.
TEST_F(Cluster, NamesNodesThatAreNotConnected)
{
    start(2, 2, 0, "localAgent: true\nagentConfig: simple");
    // Killed nodes have no chance to sign off. The wait for them gives up after 100 ms, and its
    // error must name each node with address and port.
    for (Node &node : nodes)
        end(node, SIGKILL);
    const std::string failure = failureToPublish([](const IPropertyTree &options) {
        constexpr unsigned patienceMs = 100;
        ServingNodes(options, "examples")
            .waitUntilServed(
                requestReload(), {}, [] {}, patienceMs);
    });
    for (const Node &node : nodes)
        EXPECT_THAT(failure, HasSubstr("node " + node.host + ":" + std::to_string(port) + ": is not connected"));
}

// The database is reached through a link that can fall silent. Nodes and publisher both use it,
// because both read the store's settings from the same configuration.
TEST_F(Cluster, DoesNotWaitForASilentDatabase)
{
    const uint16_t databasePort = reservePort();
    database.stop();
    database.listenOn(databasePort);
    database.start();
    SilentLink link(databasePort);
    storeSettings = "host=127.0.0.1 port=" + std::to_string(link.port) + " user=quirn dbname=postgres";
    start(1, 1, 0, "allFilesDynamic: true");
    ASSERT_TRUE(publishRelease(1));
    // The load may start only when the node has the release, whose files are known through the
    // store alone.
    ASSERT_TRUE(soon([&] {
        return HttpClient(port, nodes[0].host).get("control/getQueryXrefInfo/json").body.find("release1::") !=
               std::string::npos;
    }));
    Load load(*this, {0, 0, 0, 0});
    load.waitFor(20);
    // The slowest answer under normal conditions. If it is 40 ms, the limit below is 3040 ms, so a
    // request that sat through the silence of 5000 ms fails the test.
    const unsigned usualMs = load.longestMs.exchange(0);
    // Its machine says nothing any more, or still confirms what it gets.
    for (const std::function<void(bool)> &setSilent : std::initializer_list<std::function<void(bool)>>{
             [&](bool on) { link.setSilent(on); }, [&](bool on) { database.pause(on); }}) {
        setSilent(true);
        sleepMs(5000);
        setSilent(false);
        EXPECT_LT(load.longestMs.exchange(0), 3000 + usualMs);
        // Answers after the silence show that the node goes on, before the next kind of silence
        // begins.
        load.waitFor(20);
    }
    EXPECT_THAT(readFile(nodes[0].directory + "/log"), Not(HasSubstr("Lost the connection to pilk")))
        << "the session goes on";

    link.setSilent(true);
    load.waitFor(20);
    // The clients end first, since requests to a node that is shutting down would count as wrong
    // answers. The link stays silent, so the node has to stop without the database.
    load.end();
    const ElapsedTimer ending;
    end(nodes[0], SIGTERM);
    EXPECT_LT(ending.elapsedMs(), 5000u);
    printf("stopped after %u ms\n", ending.elapsedMs());
}

/// Publications follow each other so closely that no node sees all of them, and each node misses others.
TEST_F(Cluster, TakesNewDataAndQueriesWhileTheStoreRestarts)
{
    start(4, 2);
    Load load(*this, {0, 1, 2, 3});
    constexpr unsigned releases = 12, pauseMs = 500;
    unsigned tried = 0;
    std::atomic<unsigned> published{0};
    std::thread publisher([&] {
        // Runs until 12 releases have succeeded. A failure while the store is away adds nothing to
        // published, but tried grows, so the next attempt has a new number and an unused folder.
        for (; published < releases; sleepMs(pauseMs))
            published += publishRelease(++tried);
    });
    for (unsigned restartAt : {4, 8}) { // by this thread: the database ends with the one that started it
        while (published < restartAt)
            sleepMs(10);
        database.stop();
        sleepMs(300);
        database.start();
    }
    publisher.join();
    for (const Node &node : nodes) {
        auto files = [&] { return HttpClient(port, node.host).get("control/getQueryXrefInfo/json").body; };
        // The loop of the publisher ends with a success, so the last number tried is one that was
        // published. The colons keep release1 from matching release12.
        const std::string wanted = "release" + std::to_string(tried) + "::";
        // Up to 400 pauses of 100 ms, 40 seconds, for each node.
        for (int i = 0; i < 400 && files().find(wanted) == std::string::npos; ++i)
            sleepMs(100);
        EXPECT_THAT(files(), HasSubstr(wanted)) << node.host;
    }
    load.end();
    EXPECT_LT(load.longestMs, patienceMs());
    printf("%u of %u releases, %u answers, the slowest after %u ms\n", unsigned(published), releases,
           unsigned(load.answers), unsigned(load.longestMs));
}

/// The last node cannot store the new query, and then the other one goes that has the same channel.
TEST_F(Cluster, GoesBackToTheVersionThatIsLeft)
{
    start(3, 2, 0, "agentConfig: cyclic");
    const std::string libraries = nodes[2].directory + "/queries";
    std::ofstream(libraries + ".away") << "no directory";
    // In one step: the node makes a folder that is missing.
    ASSERT_EQ(renameat2(AT_FDCWD, (libraries + ".away").c_str(), AT_FDCWD, libraries.c_str(), RENAME_EXCHANGE), 0);
    auto countLibraries = [&] {
        return std::distance(fs::directory_iterator(nodes[0].directory + "/queries"), fs::directory_iterator());
    };
    const auto before = countLibraries();
    ASSERT_TRUE(publishRelease(1));
    // Waits up to 30 seconds until the first node has stored the new library. Otherwise the node
    // below could be killed before the release has arrived.
    for (int i = 0; i < 300 && countLibraries() == before; ++i)
        sleepMs(100);
    EXPECT_GT(countLibraries(), before);
    end(nodes[1], SIGKILL);
    // Both versions of the query give the same rows, so the load accepts either and only sees
    // failures and delays.
    Load load(*this, {0, 2}, 2);
    load.waitFor(20);
    load.end();
    EXPECT_LT(load.longestMs, patienceMs());
    printf("%u answers, the slowest after %u ms\n", unsigned(load.answers), unsigned(load.longestMs));
}

/// Each channel's graph runs on another node, and questions and answers get lost.
TEST_F(Cluster, DebugsGraphsOnAllNodes)
{
    constexpr unsigned numChannels = 2;
    start(2 * numChannels, 2, 5);
    DebugClient client(port, nodes[0].host);
    // The query is held at its first stop, so its reply is fetched in the background while this
    // thread sends commands.
    std::future<std::string> reply = client.start("spread");
    client.waitForStop();
    // The first breakpoint drops the row with 5 without stopping. The second has no action and
    // stops at the row with 7, once in each channel.
    client.command("addBreakpoint edgeId='6_0' field='n' value='5' action='skip'");
    client.command("addBreakpoint edgeId='7_0' field='n' value='7'");
    for (unsigned stops = 0; stops < numChannels; ++stops) {
        const std::string status = client.runUntilStop();
        const size_t place = status.find("edgeId=\"7_0#");
        ASSERT_NE(place, status.npos) << status;
        // The text searched for has 12 characters, so the next one is the channel. One character
        // is enough for channels up to 9.
        const std::string channel = status.substr(place + 12, 1);
        const std::string rows = client.command("edge edgeId='6_0#" + channel + "'");
        // The row with 5 is still listed on its edge although it is skipped, and must be missing
        // only from the final answer.
        EXPECT_THAT(rows, AllOf(HasSubstr("<n>5</n>"), HasSubstr("<n>7</n>"))) << channel;
        // Asked twice, because a question must not change the count. The count is for all channels
        // together: 3 at the first stop, 6 at the second.
        for (int i = 0; i < 2; ++i)
            EXPECT_THAT(client.command("counts"),
                        HasSubstr("edgeId=\"7_0\" count=\"" + std::to_string(stops ? 6 : 3) + "\""));
        if (stops) { // the breakpoint came after the request for this channel was made
            EXPECT_THAT(rows, ContainsRegex("skip=\"true\"[^>]*>[^<]*<n>1</n>"));
        }
        client.command("addBreakpoint edgeId='6_0' field='n' value='1' action='skip'");
    }
    client.command("run");
    // Blocks until the query has ended, which the command before makes possible.
    const std::string answer = reply.get();
    for (const char *row : {"<n>3</n>", "<n>7</n>", "<n>9</n>"})
        EXPECT_THAT(answer, HasSubstr(row));
    EXPECT_THAT(answer, Not(HasSubstr("<n>5</n>")));
    client.waitForEndOfSession();
}

/// The first node serves requests of the second one, and cannot answer them.
TEST_F(Cluster, LosesNoAnswerWhereALinkWorksInOneDirection)
{
    start(4, 2);
    // The library that drops datagrams is loaded when a process starts, so the node has to be
    // started again to get it.
    end(nodes[0], SIGTERM);
    run(nodes[0], 0, nodes[1].host);
    waitFor(nodes[0]);
    Load load(*this, {0, 1}, 2);
    load.waitFor(100);
    load.end();
    EXPECT_LT(load.longestMs, patienceMs());
}

struct BadNetworkCase
{
    unsigned copies, faults; // in a hundred datagrams
    const char *options;
};
// Found by the test framework, which shows this text for the parameter instead of its bytes.
void PrintTo(const BadNetworkCase &value, std::ostream *out) { *out << value.copies << " copies"; }

class BadNetwork : public Cluster, public testing::WithParamInterface<BadNetworkCase>
{
};

// Clients ask two of four nodes while datagrams get lost. A lost datagram may delay an answer up
// to patienceMs, but must not change it or make it fail.
TEST_P(BadNetwork, LosesNoAnswer)
{
    // The folder is the one that run hands to the nodes, so the key must be there before start. It
    // is written in both cases, though only the second one turns encryption on.
    const std::string secret = directory + "/secrets/system/udp";
    fs::create_directories(secret);
    std::ofstream(secret + "/aes") << std::string(32, 'k');
    fs::permissions(secret + "/aes", fs::perms::owner_read);
    start(4, GetParam().copies, GetParam().faults, GetParam().options);
    Load load(*this, {0, 3}, 2);
    load.waitFor(100);
    load.end();
    EXPECT_LT(load.longestMs, patienceMs());
    printf("%u answers, the slowest after %u ms\n", unsigned(load.answers), unsigned(load.longestMs));
}
// With one copy no other node can step in, so whatever is lost of the 20 in a hundred has to be
// sent again. The second case loses fewer, but adds encryption and files that are looked up at run
// time.
INSTANTIATE_TEST_SUITE_P(
    Copies, BadNetwork,
    testing::Values(BadNetworkCase{1, 20, ""}, // each node alone serves its channel
                    BadNetworkCase{2, 5, "encryptInTransit: true\nallFilesDynamic: true"})); // agents ask for files

} // namespace
