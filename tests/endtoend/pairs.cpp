// Checks that whatever happens to a running site changes no answer, and leaves nothing behind. Two mechanisms that are
// right alone can be wrong together: the test has a table of queries, each with some property, and one of events, and
// every event happens while clients send all queries in several forms.
//
// All rows carry the version of their data. So each answer can be judged: it has to have all rows of one version that
// was in service while the request ran. An error is only right while the event lasts, and only if it has to cause some.
//
// In ./test, each event happens twice (once with sanitizers), in any order. By hand, choose with these variables:
//   PAIRS_EVENTS="new data, a node is killed"   only these events (default: all)
//   PAIRS_QUERIES="direct, once"                only these queries
//   PAIRS_TIMES=10                              how often each event, or each pair, happens
//   PAIRS_TOGETHER=1                            all pairs of events, the second 0 to 1.5 s after the first
//   PAIRS_SEED=7                                another order of the events, and other pauses

#include "platform/core/clock.h"
#include "tests/endtoend/corpus.h"
#include "tests/endtoend/node.h"
#include "tests/kit/port.h"
#include "tests/kit/postgres.h"
#include "tests/kit/soon.h"

#include <algorithm>
#include <arpa/inet.h>
#include <atomic>
#include <fstream>
#include <map>
#include <mutex>
#include <random>
#include <set>
#include <sstream>
#include <sys/wait.h>
#include <thread>

namespace fs = std::filesystem;

namespace {

using Random = std::mt19937_64;

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool isSanitized = true;
#else
constexpr bool isSanitized = false;
#endif

// ---- The first table: queries ---------------------------------------------------------------------------------------

struct Query
{
    const char *name;          // corpus/NAME.xml
    unsigned rows;             // of its answer; totals count as the rows that they are of
    unsigned optionalRows = 0; // that are missing without the optional file
};

constexpr Query corpus[] = {
    {"direct", 3000},     // reads an index
    {"once", 6000},       // and a value that all runs share
    {"lib", 6000},        // and calls a library
    {"liblib", 6000},     // ... which calls a library
    {"libonce", 6000},    // ... whose runs share a value
    {"oncecalls", 6000},  // the shared value comes from a library
    {"oncelibs", 12000},  // all of these
    {"opt", 0, 200},      // reads an optional file, and joins with it
    {"libopt", 0, 100},   // ... in a library
    {"onceopt", 0, 200},  // ... for a value that all runs share
    {"multi", 6000},      // an index of two files
    {"oncemulti", 6000},  // ... for a value that all runs share
    {"named", 3000},      // the request names the file
    {"namedfixed", 6000}, // ... and the query names the same one
    {"namedlib", 6000},   // ... or its library does
    {"namedonce", 6000},  // ... or the step that makes a shared value
    {"ids", 6000},        // 3000 keys in the request
    {"records", 3000},    // whole records of a flat file, whose places are in an index
    {"split", 6000},      // two sorts of the same rows
    {"child", 3120},      // a child query with a keyed join
    {"loop", 3020},       // keyed joins in a loop
    {"long", 3000},       // a reply of 1 MB
    {"spill", 8000},      // a sort that writes rows to the disk
};

constexpr const char *forms[] = {"URL", "JSON", "XML", "form", "array"}; // long ones, except for the URL

// ---- Answers --------------------------------------------------------------------------------------------------------

/// What an answer says, apart from its version: this has to be the same for all versions.
struct Answer
{
    explicit Answer(const std::string &text)
    {
        size_t from = 0;
        for (size_t at = 0; (at = text.find_first_of("\"<", at)) != text.npos;) {
            ++at;
            const std::string_view field(&text[at], std::min(text.find_first_of("\">", at), text.size()) - at);
            const bool isCount = field == "rows", isVersion = field == "version" || field == "latest",
                       isNumber = field == "sequence"; // members of an array are in any order
            if (!isCount && !isVersion && !isNumber)
                continue;
            at = std::min(text.find_first_not_of("\": >", at + field.size()), text.size());
            const auto value = unsigned(atoi(text.c_str() + at));
            numRows += isCount ? value - 1 : field == "version"; // which the totals have, too
            if (isVersion && value)                              // 0 stands for no row
                versions.insert(value);
            if (isNumber || (isVersion && value)) {
                content.append(text, from, at - from);
                from = at = std::min(text.find_first_not_of("0123456789", at), text.size());
            }
        }
        content.append(text, from);
    }
    unsigned numRows = 0;
    std::set<unsigned> versions;
    std::string content;
};

/// Returns an empty text if the reply is no error. An array of requests has the errors of its members in its text.
std::string errorIn(const Reply &reply)
{
    const size_t found = reply.body.find("Exception");
    return reply.status == 200 && found == reply.body.npos
               ? ""
               : std::to_string(reply.status) + " " + reply.body.substr(found == reply.body.npos ? 0 : found, 300);
}

// ---- The site -------------------------------------------------------------------------------------------------------

/// Something that may cause errors while it lasts.
class Trouble
{
public:
    class Scope
    {
    public:
        explicit Scope(Trouble *trouble) : trouble(trouble)
        {
            if (trouble)
                ++trouble->begun;
        }
        ~Scope()
        {
            if (trouble)
                ++trouble->ended;
        }
        Scope(const Scope &) = delete;
        Scope &operator=(const Scope &) = delete;

    private:
        Trouble *const trouble;
    };
    unsigned countEnded() const { return ended; }
    /// Whether it lasted at some moment since `ended` was counted.
    bool wasThereSince(unsigned endedThen) const { return begun != endedThen; }

private:
    std::atomic<unsigned> begun{0}, ended{0};
};

struct Release // what is in service
{
    unsigned version;
    bool hasOptionalFile;
};

/// One node or several, whose store is in a database, with clients that ask all the time.
class LiveSite
{
public:
    explicit LiveSite(unsigned numNodes) : troubles(numNodes)
    {
        for (unsigned i = 0; i < numNodes; ++i)
            nodes.emplace_back(directory, std::to_string(i), i + 10);
        writeConfiguration(configPath, port, nodes,
                           "expert: {storeBackend: postgres}\nstoreDatabase: " + database.settings() +
                               "\nquerySets: corpus\nqueryDir: queries\ntotalMemoryLimit: 256M"
                               "\nagentQueryReleaseDelaySeconds: 1\nlowTimeout: " +
                               (isSanitized ? "5000" : "1000") +
                               (numNodes > 1 ? "\nagentConfig: cyclic\nnumDataCopies: 2" : "\nlocalAgent: true"));
    }
    ~LiveSite()
    {
        areEnding = true;
        for (std::thread &client : clients)
            client.join();
        for (ClusterNode &node : nodes)
            node.end();
    }
    void start(const std::vector<const Query *> &wanted)
    {
        asked = wanted;
        publishData();
        for (const fs::path library : listCorpusLibraries()) {
            const std::string name = library.stem().string().substr(3);
            auto isIt = [&](const Query &query) { return query.name == name; };
            const Query *query = std::find_if(std::begin(corpus), std::end(corpus), isIt);
            if (query == std::end(corpus))
                called.push_back(library);
            else if (std::find(asked.begin(), asked.end(), query) != asked.end())
                own.push_back(library);
        }
        publishAgain(called);
        publishAgain(own);
        for (ClusterNode &node : nodes)
            node.start(configPath);
        for (ClusterNode &node : nodes)
            node.waitUntilServing();
        awaitAnswers();
        for (unsigned i = 0; i < numClients; ++i)
            clients.emplace_back([this, i] { askAll(i); });
    }

    // ---- What events do

    /// Writes new data. Each node has a copy of its own. In that of the first node, those files are damaged whose names
    /// have this text.
    void publishData(const std::string &damaged = "/")
    {
        std::lock_guard lock(publishing);
        const unsigned version = releases.empty() ? 1 : releases.back().version + 1;
        const std::string folder = folderOf(version);
        files = writeCorpusData(directory + folder, folder.substr(1), version, nodes.size() > 1 ? 3 : 1);
        for (const ClusterNode &node : nodes)
            copyFiles(node, version);
        damageFiles(version, damaged);
        publishMap({version, releases.empty() || releases.back().hasOptionalFile});
        if (version < 3)
            return;
        fs::remove_all(directory + folderOf(version - 2));
        for (const ClusterNode &node : nodes)
            fs::remove_all(node.directory + folderOf(version - 2));
    }
    /// The files of the first node are damaged for a while. Clients notice nothing.
    void damageServedData(const std::string &damaged)
    {
        std::lock_guard lock(publishing);
        const unsigned version = releases.back().version;
        damageFiles(version, damaged);
        control("clearIndexCache");
        askWith("", false);
        copyFiles(nodes[0], version);
    }
    void changeMap(bool switchesOptionalFile)
    {
        std::lock_guard lock(publishing);
        publishMap({releases.back().version, releases.back().hasOptionalFile != switchesOptionalFile});
    }
    /// Publishes libraries with other bytes, so that they are new.
    void publishAgain(const std::vector<std::string> &libraries)
    {
        std::lock_guard lock(publishing);
        const std::string folder = directory + "/libraries";
        fs::create_directory(folder);
        std::vector<std::string> copies;
        ++numChanges;
        for (const std::string &library : libraries) {
            copies.push_back(folder + "/" + fs::path(library).filename().string());
            fs::copy_file(library, copies.back());
            std::ofstream(copies.back(), std::ios::app) << std::string(numChanges, '\0');
        }
        publish(copies);
        fs::remove_all(folder);
    }
    void restart(unsigned node, int signal)
    {
        std::lock_guard lock(starting);
        const Trouble::Scope trouble(&troubles[node]);
        nodes[node].end(signal);
        nodes[node].start(configPath);
        nodes[node].waitUntilServing();
    }
    void holdUp(unsigned node)
    {
        std::lock_guard lock(starting);
        kill(nodes[node].process, SIGSTOP);
        sleepMs(1000);
        kill(nodes[node].process, SIGCONT);
    }
    void stopStore(bool isSilent)
    {
        std::lock_guard lock(stopping); // a server that is gone has no process to pause
        const Trouble::Scope trouble(&storeTrouble);
        isSilent ? database.pause(true) : database.stop();
        sleepMs(1000);
        isSilent ? database.pause(false) : database.start();
    }
    void control(const std::string &command)
    {
        for (const ClusterNode &node : nodes)
            HttpClient(port, node.host).get("control/" + command);
    }
    /// Sends all queries with this option.
    void askWith(const std::string &option, bool mayFail)
    {
        for (size_t node = 0; node < nodes.size(); ++node) {
            HttpClient client(port, nodes[node].host);
            for (const Query *query : asked)
                judgeAnswer(*query, "JSON", node, mayFail,
                            [&] { return client.post("corpus", "application/json", makeRequest(*query, option)); });
        }
    }
    static std::string makeRequest(const Query &query, const std::string &option = "")
    {
        static const std::string pad(70000, 'p'), ids = ", \"ids\": [" + listKeys("{\"id\": %}", ", ") + "]";
        return "{\"" + std::string(query.name) + "\": {\"file\": \"corpus::stock\", \"pad\": \"" + pad + "\"" + option +
               (takesKeys(query) ? ids : "") + "}}";
    }

    // ---- What is right afterwards

    /// Waits until each node answers each query with what was published last. From then on, older releases are wrong.
    void awaitAnswers()
    {
        const size_t due = releases.size() - 1;
        std::map<std::string, std::string> wrong;
        ElapsedTimer timer;
        do {
            wrong.clear();
            for (const ClusterNode &node : nodes) {
                HttpClient client(port, node.host);
                for (const Query *query : asked)
                    if (std::string found = judge(*query, "URL", ask(client, *query, "URL"), due); !found.empty())
                        wrong[describe(*query, "URL", node)] = std::move(found);
            }
        } while (!wrong.empty() && timer.elapsedMs() < patienceMs);
        std::lock_guard lock(looking);
        for (const auto &[where, what] : wrong)
            wrongAnswers["for " + std::to_string(timer.elapsedMs() / 1000) + " s " + where] = what;
        oldest = due;
    }
    /// Returns what was found since the last call: each kind of wrong answer, with an example.
    std::map<std::string, std::string> takeWrong()
    {
        std::lock_guard lock(looking);
        return std::exchange(wrongAnswers, {});
    }

    using Figures = std::map<std::string, long>;
    /// Returns what may be left behind. The store keeps replaced libraries for a day.
    Figures measure()
    {
        // Nodes keep this until the next reload, for ten minutes, or until something else needs the memory.
        for (const char *command :
             {"reload", "resetcache", "nodeCacheMem?@val=0", "leafCacheMem?@val=0", "nodeCacheMem", "leafCacheMem"})
            control(command);
        Figures figures;
        figures["entries in the store"] = atol(database
                                                   .ask("SELECT count(*) FROM quirn.entry WHERE path NOT LIKE "
                                                        "'Dll%'::bytea AND path NOT LIKE 'WorkUnits/%'::bytea")
                                                   .c_str());
        for (const ClusterNode &node : nodes) {
            const std::string process = "/proc/" + std::to_string(node.process), status = readFile(process + "/status"),
                              of = " of node " + fs::path(node.directory).filename().string();
            auto read = [&](const char *name) { return atol(status.c_str() + status.find(name) + strlen(name)); };
            if (!isSanitized)
                figures["MB" + of] = read("RssAnon:") / 1024;
            figures["threads" + of] = read("Threads:");
            for (const auto &file : fs::directory_iterator(process + "/fd")) {
                std::error_code closed; // meanwhile
                const std::string target = fs::read_symlink(file.path(), closed);
                ++figures["open files" + of];
                figures["deleted files" + of] += target.ends_with(" (deleted)");
            }
            for (const auto &file : fs::recursive_directory_iterator(node.directory))
                figures["files on the disk" + of] += file.is_regular_file();
        }
        return figures;
    }
    /// While they are paused, clients have no connections.
    void pauseClients(bool isPaused)
    {
        arePaused = isPaused;
        while (isPaused && numConnected)
            sleepMs(10);
    }

    const TestDirectory place;
    const std::string &directory = place.path, configPath = directory + "/node.yaml";
    const unsigned short port = reservePort();
    PrivatePostgres database;
    std::vector<ClusterNode> nodes;
    std::vector<std::string> called, own; // libraries that queries call, and those of the queries
    Trouble everywhere;
    std::atomic<unsigned> numAnswers{0}, longestMs{0};

private:
    static constexpr unsigned numClients = 3, numKeys = 3000, patienceMs = isSanitized ? 200000 : 60000;

    static bool takesKeys(const Query &query) { return query.name == std::string_view("ids"); }
    static std::string listKeys(const std::string &pattern, const char *between)
    {
        std::string text;
        for (unsigned id = 1; id <= numKeys; ++id)
            text += (id > 1 ? between : "") + std::string(pattern).replace(pattern.find('%'), 1, std::to_string(id));
        return text;
    }
    static std::string folderOf(unsigned version) { return "/data/" + std::to_string(version); }
    void copyFiles(const ClusterNode &node, unsigned version) const
    {
        fs::create_directories(node.directory + folderOf(version));
        for (const auto &file : fs::directory_iterator(directory + folderOf(version))) {
            const std::string copy = node.directory + folderOf(version) + "/" + file.path().filename().string();
            const std::string bytes = readFile(file);
            std::ofstream(copy, std::ios::app); // a file that is there keeps its bytes until they are replaced
            std::fstream(copy, std::ios::in | std::ios::out | std::ios::binary).write(bytes.data(), long(bytes.size()));
            fs::last_write_time(copy, fs::last_write_time(file));
        }
    }
    /// Sizes and times stay the same.
    void damageFiles(unsigned version, const std::string &damaged) const
    {
        for (const auto &entry : fs::directory_iterator(nodes[0].directory + folderOf(version))) {
            if (entry.path().filename().string().find(damaged) == std::string::npos)
                continue;
            const auto time = fs::last_write_time(entry);
            std::fstream file(entry.path(), std::ios::in | std::ios::out | std::ios::binary);
            const auto size = long(fs::file_size(entry));
            for (long place = size / 10; place < size * 9 / 10; place += 2000)
                file.seekp(place).write("damaged damaged damaged damaged damaged ", 40);
            file.close();
            fs::last_write_time(entry, time);
        }
    }

    void publish(std::vector<std::string> arguments)
    {
        arguments.insert(arguments.begin(), {"--config=" + configPath, "--createStore", "--querySet=corpus"});
        unsigned before;
        do {
            before = storeTrouble.countEnded();
            if (!runProgram(directory, "quirnpublish", arguments))
                return;
        } while (storeTrouble.wasThereSince(before)); // it says so, and one tries again
        std::lock_guard lock(looking);
        wrongAnswers["Publication"] = readFile(directory + "/output");
    }
    void publishMap(const Release &release)
    {
        std::ofstream(directory + "/map.xml")
            << "<PackageMap><Package id='corpus' queries='*'><Environment id='change' value='" << ++numChanges << "'/>"
            << (release.hasOptionalFile ? files : files.substr(0, files.find("<File id='corpus::small'")))
            << "</Package></PackageMap>";
        {
            std::lock_guard lock(looking);
            releases.push_back(release);
        }
        publish({"--packages=map.xml"});
    }

    // ---- Clients

    static Reply ask(HttpClient &client, const Query &query, const std::string &form)
    {
        static const std::string pad(70000, 'p'), ids = "<ids>" + listKeys("<Row><id>%</id></Row>", "") + "</ids>";
        const std::string name = query.name, path = "corpus/" + name + "/json", json = makeRequest(query);
        if (form == "URL" && !takesKeys(query))
            return client.get(path + "?file=corpus::stock");
        if (form == "form" && !takesKeys(query))
            return client.post(path, "application/x-www-form-urlencoded", "file=corpus::stock&pad=" + pad);
        if (form == "XML")
            return client.post("corpus", "text/xml",
                               "<" + name + "><file>corpus::stock</file><pad>" + pad + "</pad>" +
                                   (takesKeys(query) ? ids : "") + "</" + name + ">");
        if (form != "array")
            return client.post("corpus", "application/json", json);
        const std::string one = json.substr(name.size() + 5, json.size() - name.size() - 6);
        return client.post("corpus", "application/json",
                           "{\"" + name + "RequestArray\": {\"" + name + "Request\": [" + one + ", " + one + ", " +
                               one + "]}}");
    }
    /// Returns an empty text if the reply is right for a release since `from`.
    std::string judge(const Query &query, const std::string &form, const Reply &reply, size_t from)
    {
        if (std::string error = errorIn(reply); !error.empty())
            return error;
        const Answer answer(reply.body);
        std::lock_guard lock(looking);
        for (size_t i = from; i < releases.size(); ++i) {
            const unsigned numRows = query.rows + (releases[i].hasOptionalFile ? query.optionalRows : 0);
            if (answer.numRows != numRows * (form == "array" ? 3 : 1) ||
                answer.versions != (numRows ? std::set{releases[i].version} : std::set<unsigned>{}))
                continue;
            const std::string &first = contents.try_emplace({query.name, form, numRows}, answer.content).first->second;
            return first == answer.content ? "" : "WRONG: not as before\n" + difference(first, answer.content);
        }
        std::string text = "WRONG: " + std::to_string(answer.numRows) + " rows of versions";
        for (const unsigned version : answer.versions)
            text += " " + std::to_string(version);
        return text + ", in service were " + std::to_string(releases[from].version) + " to " +
               std::to_string(releases.back().version);
    }
    static std::string describe(const Query &query, const char *form, const ClusterNode &node)
    {
        return std::string(query.name) + " as " + form + " at node " + fs::path(node.directory).filename().string();
    }
    /// An error is only right while there is a reason for it.
    template <class Ask> void judgeAnswer(const Query &query, const char *form, size_t node, bool mayFail, Ask ask)
    {
        const unsigned before = everywhere.countEnded(), beforeHere = troubles[node].countEnded();
        const size_t from = oldest;
        const Reply reply = ask();
        mayFail |= everywhere.wasThereSince(before) || troubles[node].wasThereSince(beforeHere);
        if (mayFail && !errorIn(reply).empty())
            return;
        if (std::string wrong = judge(query, form, reply, from); !wrong.empty()) {
            std::lock_guard lock(looking);
            wrongAnswers.try_emplace(describe(query, form, nodes[node]), std::move(wrong));
        }
    }
    void askAll(unsigned number)
    {
        Random random(number);
        while (!areEnding) {
            if (arePaused) {
                sleepMs(10);
                continue;
            }
            ++numConnected;
            std::vector<std::unique_ptr<HttpClient>> connections;
            for (const ClusterNode &node : nodes)
                connections.push_back(std::make_unique<HttpClient>(port, node.host));
            while (!areEnding && !arePaused) {
                const size_t node = random() % nodes.size();
                askOne(*connections[node], node, *asked[random() % asked.size()], forms[random() % std::size(forms)]);
            }
            connections.clear();
            --numConnected;
        }
    }
    void askOne(HttpClient &client, size_t node, const Query &query, const char *form)
    {
        ElapsedTimer timer;
        judgeAnswer(query, form, node, false, [&] { return ask(client, query, form); });
        const unsigned ms = timer.elapsedMs();
        ++numAnswers;
        for (unsigned known = longestMs; ms > known && !longestMs.compare_exchange_weak(known, ms);) {
        }
    }

    std::vector<const Query *> asked;
    std::vector<Trouble> troubles; // of each node
    Trouble storeTrouble;
    std::mutex publishing, starting, stopping;
    std::string files; // as elements of the package map
    unsigned numChanges = 0;

    std::mutex looking;            // guards these three
    std::vector<Release> releases; // only a publication adds one
    std::map<std::tuple<std::string, std::string, unsigned>, std::string> contents;
    std::map<std::string, std::string> wrongAnswers;

    std::atomic<size_t> oldest{0}; // the release that may still be in service
    std::atomic<bool> areEnding{false}, arePaused{false};
    std::atomic<unsigned> numConnected{0};
    std::vector<std::thread> clients;
};

// ---- The second table: events ---------------------------------------------------------------------------------------

void useUpMemory(LiveSite &site, unsigned)
{
    std::vector<std::thread> greedy;
    for (const char *count : {"400000", "700000", "400000"})
        for (const ClusterNode &node : site.nodes)
            greedy.emplace_back([&site, &node, count] {
                HttpClient(site.port, node.host).get("corpus/hog/json?count=" + std::string(count));
            });
    for (std::thread &client : greedy)
        client.join();
}

/// In the middle of their request, or before its reply.
void leaveEarly(LiveSite &site, unsigned seed)
{
    Random random(seed);
    for (unsigned i = 0; i < 60; ++i) {
        const std::string body = LiveSite::makeRequest(corpus[random() % std::size(corpus)]);
        const std::string request = "POST /corpus HTTP/1.1\r\nHost: a\r\nContent-Type: application/json\r\n"
                                    "Content-Length: " +
                                    std::to_string(body.size()) + "\r\n\r\n" + body;
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(site.port);
        inet_pton(AF_INET, site.nodes[i % site.nodes.size()].host.c_str(), &address.sin_addr);
        const int client = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        if (!connect(client, reinterpret_cast<sockaddr *>(&address), sizeof(address))) {
            send(client, request.data(), random() % 3 ? request.size() : random() % request.size(), MSG_NOSIGNAL);
            sleepMs(unsigned(random() % 10));
        }
        close(client);
    }
}

void changeSettings(LiveSite &site, unsigned)
{
    for (const char *command :
         {"nodeCacheMem?@val=0", "leafCacheMem?@val=0", "defaultConcatPreload?@val=5", "parallelAggregate?@val=2",
          "simpleLocalKeyedJoins?@val=0", "inMemoryKeysEnabled?@val=0", "clearIndexCache", "closeExpired",
          "reload?@forceRetry=1", "nodeCacheMem", "leafCacheMem", "defaultConcatPreload", "parallelAggregate",
          "simpleLocalKeyedJoins", "inMemoryKeysEnabled", "reload?@forceRetry=1"})
        site.control(command);
}

void rotateLogs(LiveSite &site, unsigned) // as logrotate does with copytruncate
{
    for (const ClusterNode &node : site.nodes) {
        fs::copy_file(node.directory + "/log", node.directory + "/log.1", fs::copy_options::overwrite_existing);
        fs::resize_file(node.directory + "/log", 0);
    }
}

/// Other parts of the first node's copy each time. The fourth file of an index is its top-level key.
const char *partsAt(unsigned count)
{
    static constexpr const char *parts[] = {"odd.4", "stock.", "even.1", "small.", "."};
    return parts[count % std::size(parts)];
}

void traceMemory(LiveSite &site, unsigned)
{
    site.control("memtrace?@level=2");
    site.askWith("", false);
    site.control("memtrace?@level=1");
}

struct Event
{
    const char *name;
    void (*happen)(LiveSite &site, unsigned count); // how often it has happened before
    bool causesErrors = false;                      // while it lasts
    unsigned minNodes = 1;
};

unsigned nodeAt(const LiveSite &site, unsigned count) { return count % unsigned(site.nodes.size()); }

/// Begins with another one each time.
std::vector<std::string> eachThird(const std::vector<std::string> &all, unsigned count)
{
    std::vector<std::string> chosen;
    for (size_t i = count % 3; i < all.size(); i += 3)
        chosen.push_back(all[i]);
    return chosen.empty() ? all : chosen;
}

const Event events[] = {
    // It is the first, so that the test's own thread starts the database, which ends with that thread.
    {"the store is away", [](LiveSite &site, unsigned) { site.stopStore(false); }},
    {"new data", [](LiveSite &site, unsigned) { site.publishData(); }},
    {"new data twice", [](LiveSite &site, unsigned) { site.publishData(), site.publishData(); }},
    {"new data with a damaged copy", [](LiveSite &site, unsigned i) { site.publishData(partsAt(i)); }, false, 2},
    {"a copy is damaged for a while", [](LiveSite &site, unsigned i) { site.damageServedData(partsAt(i)); }, false, 2},
    {"new queries", [](LiveSite &site, unsigned i) { site.publishAgain(eachThird(site.own, i)); }},
    {"new libraries", [](LiveSite &site, unsigned) { site.publishAgain(site.called); }},
    {"one new library", [](LiveSite &site, unsigned i) { site.publishAgain({site.called[i % site.called.size()]}); }},
    {"another package map", [](LiveSite &site, unsigned) { site.changeMap(false); }},
    {"an optional file comes or goes", [](LiveSite &site, unsigned) { site.changeMap(true); }},
    {"a reload", [](LiveSite &site, unsigned) { site.control("reload"); }},
    {"a reload with forceRetry", [](LiveSite &site, unsigned) { site.control("reload?@forceRetry=1"); }},
    {"a node restarts", [](LiveSite &site, unsigned i) { site.restart(nodeAt(site, i), SIGTERM); }},
    {"a node is killed", [](LiveSite &site, unsigned i) { site.restart(nodeAt(site, i), SIGKILL); }},
    {"a node stands still", [](LiveSite &site, unsigned i) { site.holdUp(nodeAt(site, i)); }},
    {"the store is silent", [](LiveSite &site, unsigned) { site.stopStore(true); }},
    {"memory is short", useUpMemory, true},
    {"clients leave", leaveEarly},
    {"requests have little time",
     [](LiveSite &site, unsigned i) { site.askWith(", \"@timeLimit\": " + std::to_string(1 + i % 4 * 3), true); }},
    {"settings change and change back", changeSettings},
    {"logs are rotated", rotateLogs},
    {"memory is traced", traceMemory},
};

// ---- The test -------------------------------------------------------------------------------------------------------

/// Returns what the environment variable lists, or everything.
template <class T, size_t count> std::vector<const T *> choose(const T (&all)[count], const char *variable)
{
    std::vector<const T *> chosen;
    const char *text = getenv(variable);
    std::istringstream names(text ? text : "");
    for (std::string name; std::getline(names >> std::ws, name, ',');) {
        const T *found = std::find_if(std::begin(all), std::end(all), [&](const T &one) { return one.name == name; });
        if (found == std::end(all))
            ADD_FAILURE() << variable << ": there is no \"" << name << "\"";
        else
            chosen.push_back(found);
    }
    for (const T &one : all)
        if (!text)
            chosen.push_back(&one);
    return chosen;
}

class Pairs : public testing::TestWithParam<unsigned> // the number of nodes
{
protected:
    Pairs() : site(GetParam()) {}

    void check(const std::string &event)
    {
        site.awaitAnswers();
        for (const auto &[where, what] : site.takeWrong())
            ADD_FAILURE() << event << ", " << where << ": " << what;
    }
    void play(const Event &event, unsigned count)
    {
        const Trouble::Scope trouble(event.causesErrors ? &site.everywhere : nullptr);
        event.happen(site, count);
    }
    /// Each event happens as often. What the second time leaves behind may stay, but no more. If there are only two, it
    /// is the first.
    void repeat(std::vector<const Event *> events, unsigned times, Random &random)
    {
        LiveSite::Figures second;
        for (unsigned i = 0; i < times; ++i) {
            std::shuffle(events.begin(), events.end(), random);
            for (const Event *event : events) {
                ElapsedTimer timer;
                play(*event, i);
                const unsigned ms = timer.elapsedMs();
                check(event->name);
                printf("%s: %u ms, served %u ms later\n", event->name, ms, timer.elapsedMs() - ms);
            }
            if (i == (times > 2 ? 1 : 0)) {
                site.pauseClients(true);
                sleepMs(4000); // for what is released later
                second = site.measure();
                site.pauseClients(false);
            }
        }
        site.pauseClients(true);
        std::string left;
        for (ElapsedTimer timer;
             !(left = compare(second, site.measure(), events.size() == 1)).empty() && timer.elapsedMs() < soonMs;)
            sleepMs(500);
        if (!left.empty())
            ADD_FAILURE() << (events.size() > 1 ? "all events" : events[0]->name) << ", " << times << " times:" << left;
        site.pauseClients(false);
    }
    /// Memory, threads and connections depend on the events since the node's start, so they only say something if these
    /// were all the same.
    static std::string compare(const LiveSite::Figures &before, const LiveSite::Figures &now, bool isSameEvent)
    {
        std::string text;
        for (const auto &[what, count] : now) {
            const long usual = what.starts_with("MB") || what.starts_with("open") ? 15
                               : what.starts_with("threads")                      ? 8
                                                                                  : 0;
            const auto was = before.find(what);
            if (was != before.end() && (isSameEvent || !usual) && count > was->second + usual)
                text += "\n  " + what + ": " + std::to_string(was->second) + " before, then " + std::to_string(count);
        }
        return text;
    }

    LiveSite site;
};

TEST_P(Pairs, AreRightTogether)
{
    const char *times = getenv("PAIRS_TIMES"), *seed = getenv("PAIRS_SEED");
    Random random(seed ? unsigned(atoi(seed)) : 1);
    std::vector<const Event *> chosen = choose(events, "PAIRS_EVENTS");
    std::erase_if(chosen, [](const Event *event) { return event->minNodes > GetParam(); });
    site.start(choose(corpus, "PAIRS_QUERIES"));
    check("the start");
    if (getenv("PAIRS_TOGETHER")) {
        std::vector<std::pair<const Event *, const Event *>> pairs;
        for (auto one = chosen.begin(); one != chosen.end(); ++one)
            for (auto other = std::next(one); other != chosen.end(); ++other)
                pairs.insert(pairs.end(), times ? size_t(atoi(times)) : 1, {*one, *other});
        std::shuffle(pairs.begin(), pairs.end(), random);
        for (const auto &[one, other] : pairs) {
            unsigned pausesMs[] = {0, unsigned(random() % 1500)};
            std::shuffle(std::begin(pausesMs), std::end(pausesMs), random);
            const std::string name = std::string(one->name) + " after " + std::to_string(pausesMs[0]) + " ms and " +
                                     other->name + " after " + std::to_string(pausesMs[1]) + " ms";
            std::thread second([&] { sleepMs(pausesMs[1]), play(*other, 0); });
            sleepMs(pausesMs[0]);
            play(*one, 0);
            second.join();
            check(name);
        }
    } else if (times) {
        for (const Event *event : chosen)
            repeat({event}, unsigned(atoi(times)), random);
    } else {
        repeat(chosen, isSanitized ? 1 : 2, random);
    }
    printf("%u answers, the slowest after %u ms\n", unsigned(site.numAnswers), unsigned(site.longestMs));
}
INSTANTIATE_TEST_SUITE_P(Nodes, Pairs, testing::Values(1, 3), testing::PrintToStringParamName());

} // namespace
