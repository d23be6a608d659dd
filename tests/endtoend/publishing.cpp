// Several people and a nightly program publish to the same nodes at random moments, each with the tools that the pages
// name, and some of them are killed. In the end, each query has the last data that was published successfully.

#include "platform/core/clock.h"
#include "tests/endtoend/node.h"
#include "tests/kit/port.h"

#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <mutex>
#include <random>
#include <regex>
#include <sys/wait.h>
#include <thread>

namespace fs = std::filesystem;

namespace {

/// A query, whose data program reads a number from a file.
struct Numbered
{
    // The input file consists of the heading, beforeNumber and the number. For offers and number
    // 7, its last line is "1,tea,Assam,7". The request has to select just that row.
    const char *name, *input, *heading, *beforeNumber, *request;
};
// The position here is the index into latest and all, and the value in chosen. A new query also
// needs its number field in the regular expression of check().
constexpr Numbered queries[] = {
    {"editions", "edition.csv", "", "1,", "editions/json?n=1"},
    {"offers", "queries/offers/offers.csv", "id,category,title,cents\n", "1,tea,Assam,", "offers/json?category=tea"},
    {"books", "queries/books/books.csv", "title,author,year\n", "Emma,Jane Austen,", "books/json?author=Jane"}};
constexpr size_t numQueries = std::size(queries);

/// The calls of one person or program.
struct Call
{
    std::string program;
    std::vector<std::string> arguments;
};

// Gives each delivery of a query a rising number and records when its publication began and ended.
// The number that a node serves at the end then tells whose data it has, and check() decides
// whether that publication could have been the last.
class Publishers
{
public:
    using GetCalls = std::function<std::vector<Call>(const std::vector<const Numbered *> &)>;

    // The threads call getCalls without the lock, possibly at the same time, so it must not change
    // shared state. Its calls run in the order returned.
    Publishers(const std::string &directory, GetCalls getCalls) : directory(directory), getCalls(std::move(getCalls)) {}

    // Threads that run at the same time need different values of who, because it names their
    // files. With killAfterMs 0, nothing is killed and each call has to succeed.
    void publish(unsigned who, const std::vector<size_t> &chosen, unsigned killAfterMs)
    {
        std::vector<const Numbered *> published;
        // Taken before the input is delivered, so that the recorded time covers the whole
        // publication.
        const uint64_t begun = nsTick();
        std::vector<unsigned> numbers;
        for (const size_t one : chosen) {
            published.push_back(&queries[one]);
            numbers.push_back(deliver(one, who));
        }
        bool isDone = true;
        std::string said;
        // After a failed call the rest are not started, and said keeps the output of the last one
        // that ran.
        for (const Call &call : getCalls(published))
            isDone = isDone && run(call, who, killAfterMs, said);
        // A program may finish before its kill, so a publication with killAfterMs may also count
        // as done.
        EXPECT_TRUE(isDone || killAfterMs) << said;
        std::lock_guard block(lock);
        // Killed publications are recorded too: their number may be served, either because the
        // kill came late or because another person's program read their file.
        for (size_t i = 0; i < chosen.size(); ++i)
            all[chosen[i]][numbers[i]] = {begun, nsTick(), isDone};
        (isDone ? numDone : numKilled) += 1;
    }
    /// Any publication may come last that had not ended when the last successful one began.
    void check(const std::string &host, unsigned short port) const
    {
        // Reads the records without the lock, so all publishing threads must have been joined.
        for (size_t i = 0; i < numQueries; ++i) {
            const std::string body = HttpClient(port, host).get(std::string("examples/") + queries[i].request).body;
            std::smatch found;
            const bool hasNumber = std::regex_search(body, found, std::regex("\"(edition|cents|year)\": ([0-9]+)"));
            // Numbers start at 1, so 0 is not found and a reply without a number fails below.
            const auto served = all[i].find(hasNumber ? unsigned(std::stoul(found[2])) : 0);
            ASSERT_NE(served, all[i].end()) << host << ": " << queries[i].name << ": " << body;
            // If the served publication ended at 80, a successful one begun at 90 is an error, but
            // one begun at 70 overlapped it and either may win.
            for (const auto &[number, publication] : all[i])
                EXPECT_FALSE(publication.isDone && publication.begun > served->second.ended)
                    << host << " serves " << queries[i].name << " " << served->first << ", and " << number
                    << " was published later";
        }
    }

    unsigned numDone = 0, numKilled = 0;

private:
    struct Publication
    {
        uint64_t begun, ended;
        bool isDone;
    };

    /// Replaces the input file of the query, and returns its number.
    unsigned deliver(size_t query, unsigned who)
    {
        const Numbered &one = queries[query];
        // Being in the same directory lets the rename replace the input in one step, so a reader
        // gets the old or the new file, not half of one.
        const std::string path = directory + "/" + one.input, unfinished = path + std::to_string(who);
        fs::create_directories(fs::path(path).parent_path());
        // Held until the rename is done. Otherwise number 7 could replace 8 in the file, and the
        // highest number would be lost.
        std::lock_guard block(lock);
        const unsigned number = ++latest[query];
        std::ofstream(unfinished) << one.heading << one.beforeNumber << number << "\n";
        fs::rename(unfinished, path);
        return number;
    }
    bool run(const Call &call, unsigned who, unsigned killAfterMs, std::string &said) const
    {
        const std::string output = directory + "/said" + std::to_string(who);
        int status = -1;
        do { // a data program that was overtaken has to start again
            const int process = startProgram(directory, call.program, call.arguments, output);
            if (killAfterMs) {
                // Sleeps the full time even if the program ends sooner. Its process number stays
                // reserved until waitpid, so the kill cannot hit another process.
                sleepMs(killAfterMs);
                kill(process, SIGKILL);
            }
            waitpid(process, &status, 0);
            said = call.program + ": " + readFile(output);
        } while (status && said.find("Start this program again") != said.npos);
        // A killed program has its signal in the status, which is therefore not 0.
        return status == 0;
    }

    const std::string directory;
    const GetCalls getCalls;
    // Guards latest, all and the two counters. It is not held while programs run, so that
    // publications can overlap.
    std::mutex lock;
    unsigned latest[numQueries] = {};
    std::map<unsigned, Publication> all[numQueries]; // by the number
};

void publishTogether(Publishers &publishers)
{
    constexpr unsigned numPeople = 4, numTimes = 5;
    // One complete publication without a kill gives every query data, even if all later ones are
    // killed. The threads start only afterwards, so person 0 can be used here.
    publishers.publish(0, {0, 1, 2}, 0);
    std::vector<std::thread> people;
    for (unsigned who = 0; who < numPeople; ++who)
        people.emplace_back([&publishers, who] {
            // A fixed seed repeats each person's choices in every run; only the timing differs.
            std::mt19937 random(who);
            for (unsigned i = 0; i < numTimes; ++i) {
                std::vector<size_t> chosen;
                for (size_t query = 0; query < numQueries; ++query)
                    if (random() % 2)
                        chosen.push_back(query);
                if (chosen.empty())
                    chosen.push_back(who % numQueries);
                // About one publication in three is killed, after 1 to 1500 ms for each program it
                // starts.
                publishers.publish(who, chosen, random() % 3 ? 0 : 1 + random() % 1500);
                sleepMs(random() % 300);
            }
        });
    // The counters below and the caller's check() need all threads to have ended.
    for (std::thread &one : people)
        one.join();
    printf("%u publications, and %u that were killed\n", publishers.numDone, publishers.numKilled);
}

} // namespace

TEST_F(NodeTest, PublishedByManyPeople)
{
    for (const Numbered &query : queries)
        for (const std::string &library : {std::string(query.name), query.name + std::string("_data")})
            copyLibrary(library);
    // A single call does everything here, with each data library listed before the query that
    // reads its data.
    Publishers publishers(directory, [this](const std::vector<const Numbered *> &published) {
        Call call{"quirnserve", {"--config=node.yaml", "--service=unit"}};
        for (const Numbered *query : published)
            for (const char *kind : {"_data", ""})
                call.arguments.push_back(libraryPath(query->name + std::string(kind)));
        return std::vector<Call>{call};
    });
    publishTogether(publishers);
    publishers.check("127.0.0.1", port);
}

TEST(ClusterOfThree, PublishedByManyPeople)
{
    const TestDirectory place;
    const unsigned short port = reservePort();
    std::vector<ClusterNode> nodes;
    for (unsigned i = 0; i < 3; ++i)
        nodes.emplace_back(place.path, "node" + std::to_string(i), 10 + i);
    const std::string config = place.path + "/node.yaml";
    writeConfiguration(config, port, nodes,
                       "agentConfig: simple\nnumDataCopies: 3\nlocalAgent: true\nstoreDirectory: " + place.path +
                           "/store\nDirectories: {data: " + place.path + "/data}");
    for (const Numbered &query : queries)
        for (const std::string &library : {std::string(query.name), query.name + std::string("_data")})
            fs::copy_file(builtLibrary(library), place.path + "/lib" + library + ".so");
    // The store is created before any node starts.
    ASSERT_EQ(runProgram(place.path, "quirnpublish", {"--config=node.yaml", "--createStore", "libeditions.so"}), 0)
        << readFile(place.path + "/output");
    for (ClusterNode &node : nodes)
        node.start(config);
    // A loop of its own, so that waiting for one node does not delay the start of the next.
    for (ClusterNode &node : nodes)
        node.waitUntilServing();
    // For editions and books, this gives two runs of start_query and then one quirnpublish with
    // both libraries. If a data program is killed, the publishing call is not reached.
    Publishers publishers(place.path, [](const std::vector<const Numbered *> &published) {
        std::vector<Call> calls;
        Call last{"quirnpublish", {"--config=node.yaml"}};
        for (const Numbered *query : published) {
            const std::string library = "lib" + std::string(query->name);
            calls.push_back(
                {"start_query",
                 {"--config=node.yaml", "--resolveLocally=true", "--loadWorkunit=" + library + "_data.so"}});
            last.arguments.push_back(library + ".so");
        }
        calls.push_back(last);
        return calls;
    });
    publishTogether(publishers);
    // Every node has to pass the check itself, since the clients could reach any of them. Each is
    // ended right after its own check, so the later ones answer without the earlier.
    for (ClusterNode &node : nodes) {
        publishers.check(node.host, port);
        node.end();
    }
}
