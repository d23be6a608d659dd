// Checks that every layout of nodes gives the answers of a single node. The test sends the same requests to both.
//
// A new query takes part without any work: the test asks the query's helpers which parameters they read, and takes
// their values from earlier answers. A new layout needs one row in `layouts`.
//
// ./test compares a few random queries and those in corpus/. To compare all queries of the project for an hour, with
// new random ones in each round, run tests/endtoend/layouts/compare.

#include "kzn/kznplan/querydll.h"
#include "platform/core/clock.h"
#include "platform/loader/dllserver.h"
#include "platform/runtime/activities.h"
#include "platform/runtime/contextbases.h"
#include "platform/runtime/record.h"
#include "platform/runtime/runtime.h"
#include "platform/tree/tree.h"
#include "platform/workunit/workunit.h"
#include "tests/endtoend/corpus.h"
#include "tests/endtoend/node.h"
#include "tests/kit/port.h"

#include <csignal>
#include <map>
#include <random>
#include <regex>
#include <set>
#include <sys/wait.h>

namespace fs = std::filesystem;

namespace {

using Random = std::mt19937_64;

// ---- What queries are asked ----------------------------------------------------------------------------------------

/// Keeps values from answers, by field name. A request with such values is likely to find something.
class KnownValues
{
public:
    void note(const std::string &answer)
    {
        static const std::regex value(R"re("(\w+)": ("[^"\\]+"|-?[0-9.]+))re");
        for (std::sregex_iterator found(answer.begin(), answer.end(), value), end; found != end; ++found) {
            std::vector<std::string> &known = byName[(*found)[1]];
            if (known.size() < most)
                known.push_back((*found)[2]);
        }
    }
    /// Returns a text or a number as JSON writes it.
    std::string choose(const std::string &name, bool isText, Random &random) const
    {
        auto place = byName.find(name);
        if (place == byName.end() || random() % 8 == 0) {
            if (byName.empty() || random() % 2)
                return isText ? std::string("\"") + char('A' + random() % 26) + "\"" : std::to_string(random() % 50);
            place = std::next(byName.begin(), long(random() % byName.size()));
        }
        std::string text = place->second[random() % place->second.size()];
        std::erase(text, '"');
        if (!isText)
            return text.find_first_not_of("0123456789") == text.npos ? text : std::to_string(text.size());
        if (random() % 4 == 0) // a word or a beginning
            text = text.substr(0, random() % 2 ? text.find(' ') : 1 + random() % 4);
        while (!text.empty() && (text.back() & 0x80)) // no half letter
            text.pop_back();
        return "\"" + text + "\"";
    }

private:
    static constexpr size_t most = 2000; // of one name
    std::map<std::string, std::vector<std::string>> byName;
};

/// Finds out which parameters a query reads, by starting its helpers with a context that notes what they ask for.
class Parameters : private CRefusingCodeContext
{
public:
    explicit Parameters(const std::string &library)
    {
        allowDllPath(library.c_str());
        Owned<IQueryDll> dll(createQueryDll(library.c_str()));
        const IConstWorkUnit &workunit = *dll->queryWorkUnit();
        for (unsigned i = 0; i < workunit.numGraphs(GraphTypeActivities); ++i) {
            Owned<IPropertyTree> tree(Owned<IWorkUnitGraph>(workunit.getGraph(i, GraphTypeActivities))->getTree(false));
            for (const IPropertyTree &node : eachMatch(*tree, "//node"))
                if (const HelperFactory create =
                        dll->getFactory(("fAc" + std::string(node.queryAttribute("@id"))).c_str()))
                    ask(*Owned<IHVundArg>(create()));
        }
    }
    std::string makeValues(const KnownValues &known, Random &random) const
    {
        std::string text;
        for (const auto &[name, isText] : single)
            if (random() % 5)
                text += ", \"" + name + "\": " + known.choose(name, isText, random);
        for (const auto &[name, format] : rows) {
            text += ", \"" + name + "\": [";
            for (uint64_t i = random() % 12; i; --i)
                text += makeRow(*format->queryTypeInfo(), known, random) + (i > 1 ? "," : "");
            text += "]";
        }
        return text.empty() ? text : text.substr(2);
    }

private:
    void ask(IHVundArg &helper)
    {
        static const byte noParent[4096] = {};
        try {
            if (auto *read = dynamic_cast<IHVundWorkunitReadArg *>(&helper);
                read && read->querySequence() == ResultSequenceStored)
                rows[read->queryName()].set(helper.queryOutputMeta());
            helper.create(this, nullptr, nullptr);
        } catch (IException *e) { // the helper needs more than this context has
            e->Release();
        }
        // A helper that gets a text where it expects a number throws. The parameter is a number then.
        for (;;) {
            try {
                return helper.begin(noParent, nullptr);
            } catch (IException *e) {
                e->Release();
            }
            const bool wasText = !last.empty() && std::exchange(single[last], false);
            if (!wasText)
                return;
        }
    }
    static std::string makeRow(const RtlRecord &record, const KnownValues &known, Random &random)
    {
        std::string text;
        for (const RtlField &field : record.queryFields()) {
            const bool isText = field.type.text.find("string") != std::string::npos;
            const bool hasRows = field.type.kind == RtlTypeKind::dataset;
            text += (text.empty() ? "\"" : ", \"") + std::string(field.name) + "\": " +
                    (hasRows ? "[" + makeRow(*field.type.child->queryTypeInfo(), known, random) + "]"
                             : known.choose(field.name, isText, random));
        }
        return "{" + text + "}";
    }

    int64_t getResultInt(const char *name, unsigned) override { return single[name] = false; }
    double getResultReal(const char *name, unsigned) override { return single[name] = false; }
    bool getResultBool(const char *name, unsigned) override { return single[name] = false; }
    void getResultString(unsigned &length, char *&text, const char *name, unsigned) override
    {
        last = name;
        text = rtlCopyText(single.try_emplace(name, true).first->second ? "text" : "0");
        length = unsigned(strlen(text));
    }
    IVundChildGraph *resolveChildQuery(int64_t, IHVundArg *) override { return nullptr; }

    std::map<std::string, bool> single; // whether it is a text
    std::string last;
    std::map<std::string, Linked<IOutputMetaData>> rows;
};

// ---- Nodes ---------------------------------------------------------------------------------------------------------

struct Layout
{
    const char *name;
    unsigned numNodes;
    const char *options;
    unsigned numParts = 1;  // of each file
    const char *asked = ""; // beside the values of each request
    bool isOneDown = false;
    bool areSmallReadHere = false; // otherwise agents read all indexes, as if they were large
    bool isDiskFaulty = false;     // that of the first node, where indexes are
};
void PrintTo(const Layout &layout, std::ostream *out) { *out << layout.name; }

/// The nodes of one layout. They share a store and a disk.
class Site
{
public:
    Site(const Layout &layout, const std::string &directory, unsigned number) : layout(layout), directory(directory)
    {
        fs::create_directory(directory);
        for (unsigned i = 0; i < layout.numNodes; ++i)
            nodes.emplace_back(directory, std::to_string(i), 10 * number + i + 1);
        const bool areAgentsAsked = layout.numParts > 1 && !layout.areSmallReadHere;
        writeConfiguration(directory + "/node.yaml", port, nodes,
                           layout.options + std::string("\nstoreDirectory: ") + directory +
                               "/store\nqueryDir: queries" +
                               (areAgentsAsked ? "\ndisableLocalOptimizations: true" : ""));
    }
    ~Site()
    {
        for (ClusterNode &node : nodes)
            node.end();
    }
    /// Runs a data program. Returns false if a file is missing that it reads.
    bool write(const std::string &library)
    {
        if (run("start_query", {"--resolveLocally=true", "--loadWorkunit=" + library}))
            return false;
        std::ifstream said(directory + "/output");
        static const std::regex wrote("Wrote (\\S+::\\S+) to ");
        for (std::string line; std::getline(said, line);)
            if (std::smatch found; layout.numParts > 1 && std::regex_search(line, found, wrote))
                files.push_back(found[1]);
        bool areSplit = true;
        for (const std::string &file : std::exchange(files, {}))
            areSplit &= !run("quirnsplit", {"--parts=" + std::to_string(layout.numParts), file});
        return areSplit;
    }
    void serve(const std::vector<std::string> &libraries)
    {
        std::ofstream(directory + "/map.xml")
            << "<PackageMap><Package id='made' queries='*'><SuperFile id='made::by_id_twice'>"
            << "<SubFile value='made::by_id'/><SubFile value='made::by_id'/></SuperFile>"
            << writeCorpusData(directory + "/corpus", directory + "/corpus", 1, layout.numParts)
            << "</Package></PackageMap>";
        ASSERT_EQ(run("quirnpublish", {"--createStore", "--querySet=examples", "--packages=map.xml"}), 0) << output();
        std::vector<std::string> arguments{"--querySet=examples"};
        for (const std::string &library : libraries) { // publishing leaves a copy next to each library
            arguments.push_back(directory + "/" + fs::path(library).filename().string());
            fs::copy_file(library, arguments.back());
        }
        ASSERT_EQ(run("quirnpublish", arguments), 0) << output();
        for (ClusterNode &node : nodes) {
            std::vector<std::string> environment;
            if (layout.isDiskFaulty && &node == nodes.data()) {
                environment.push_back("LD_PRELOAD=" + builtFile("lib/libfaultydisk.so"));
                environment.push_back("FAULTY_DISK=made/by_");
            }
            node.start(directory + "/node.yaml", std::move(environment));
        }
        const bool isDebugged = strstr(layout.asked, "debug"); // which only operators may ask for
        for (const ClusterNode &node : nodes) {
            ASSERT_NO_FATAL_FAILURE(node.waitUntilServing());
            clients.push_back(std::make_unique<HttpClient>(port + 10 * isDebugged, node.host));
        }
        if (layout.isOneDown) {
            nodes.back().end(SIGKILL);
            nodes.pop_back();
            clients.pop_back();
        }
    }
    Reply ask(const std::string &query, const std::string &values)
    {
        const char *asked = layout.asked;
        const std::string more = std::string(values.empty() || !*asked ? "" : ", ") + asked;
        HttpClient &client = *clients[next++ % clients.size()];
        return client.post("examples", "application/json", "{\"" + query + "\": {" + values + more + "}}");
    }
    bool areAllUp() const
    {
        return std::none_of(nodes.begin(), nodes.end(),
                            [](const ClusterNode &node) { return waitpid(node.process, nullptr, WNOHANG); });
    }
    std::string output() const { return readFile(directory + "/output"); } // of the last program

private:
    int run(const char *program, std::vector<std::string> arguments)
    {
        arguments.insert(arguments.begin(), "--config=" + directory + "/node.yaml");
        return runProgram(directory, program, std::move(arguments), "output", {"QUIRN_HOST=" + nodes[0].host});
    }

    const Layout &layout;
    const std::string directory;
    const unsigned short port = reservePort();
    std::vector<std::string> files;
    std::vector<ClusterNode> nodes;
    std::vector<std::unique_ptr<HttpClient>> clients;
    unsigned next = 0;
};

// ---- The comparison ------------------------------------------------------------------------------------------------

/// Returns the whole answer, or only the code of an error: if several rows fail, chance decides which one is reported.
std::string essenceOf(const Reply &reply)
{
    static const std::regex code("\"Code\": ([0-9]+)");
    std::smatch found;
    if (reply.status == 200 || !std::regex_search(reply.body, found, code))
        return std::to_string(reply.status) + " " + reply.body;
    return std::to_string(reply.status) + " error " + found[1].str();
}

/// A request can choose a row that fails with code 77. If something else fails, too, chance decides which error is
/// reported. Agents work ahead, so they may also reach this row when nobody needs its result.
bool canDiffer(const std::string &wanted, const std::string &found)
{
    constexpr std::string_view badRow = "error 77", error = " error ";
    return found.ends_with(badRow) || (wanted.ends_with(badRow) && found.find(error) != found.npos);
}

class Layouts : public testing::TestWithParam<Layout>
{
protected:
    const TestDirectory place;
};

TEST_P(Layouts, GiveTheAnswersOfOneNode)
{
    static const Layout alone{"Alone", 1, "localAgent: true"};
    const char *listed = getenv("LAYOUTS_QUERIES"), *seconds = getenv("LAYOUTS_SECONDS");
    std::vector<std::string> readers, writers;
    if (listed) {
        std::istringstream names(listed);
        for (std::string library; names >> library;)
            (fs::path(library).stem().string().ends_with("_data") ? writers : readers).push_back(library);
    } else {
        writers.push_back(builtLibrary("made_data"));
        for (const auto &file : fs::directory_iterator(builtFile("lib/random")))
            readers.push_back(file.path());
        for (const std::string &library : listCorpusLibraries())
            readers.push_back(library);
    }
    std::sort(readers.begin(), readers.end());

    Site one(alone, place / "alone", 1), other(GetParam(), place / "other", 2);
    for (Site *site : {&one, &other}) {
        for (const std::string &library : writers)
            ASSERT_TRUE(site->write(library) || listed) << site->output();
        ASSERT_NO_FATAL_FAILURE(site->serve(readers));
    }
    std::vector<std::pair<std::string, Parameters>> queries;
    for (const std::string &library : readers)
        queries.emplace_back(fs::path(library).stem().string().substr(3), library);

    KnownValues known;
    Random random(seconds ? std::random_device()() : 1);
    std::map<std::string, unsigned> errors, different;
    unsigned numAsked = 0, longestMs = 0;
    ElapsedTimer timer;
    for (const unsigned endMs = seconds ? unsigned(atoi(seconds)) * 1000 : 0;
         endMs ? timer.elapsedMs() < endMs : numAsked < 10 * queries.size(); ++numAsked) {
        const auto &[query, parameters] = queries[numAsked % queries.size()];
        const std::string values = parameters.makeValues(known, random);
        const Reply expected = one.ask(query, values);
        if (expected.status == 200)
            known.note(expected.body);
        ElapsedTimer wait;
        const Reply reply = other.ask(query, values);
        longestMs = std::max(longestMs, wait.elapsedMs());
        const std::string wanted = essenceOf(expected), found = essenceOf(reply);
        if (expected.status != 200)
            ++errors[wanted];
        ASSERT_TRUE(other.areAllUp() && one.areAllUp()) << query << " {" << values << "} ended a node";
        const bool wasTooLong = *GetParam().asked && found.ends_with("error 1407");
        if (wanted != found && !canDiffer(wanted, found) && !wasTooLong && !different[query]++)
            ADD_FAILURE() << query << " {" << values << "}\n" << difference(wanted, found);
    }
    printf("%u requests to %zu queries, the slowest after %u ms\n", numAsked, queries.size(), longestMs);
    for (const auto &[query, count] : different)
        printf("  %s: %u answers differ\n", query.c_str(), count);
    for (const auto &[error, count] : errors)
        printf("  %u times %s\n", count, error.c_str());
}

const Layout layouts[] = {
    {"OverSockets", 1, "localAgent: false"},
    {"ThreeNodesWithShortReplies", 3, "agentConfig: cyclic\nnumDataCopies: 2\nindexReadChunkSize: 2000", 3},
    {"SmallIndexesOnEachNode", 3, "agentConfig: cyclic\nnumDataCopies: 2", 3, "", false, true},
    {"OneFaultyDisk", 3,
     "agentConfig: cyclic\nnumDataCopies: 2\nnodeCacheMem: 0\nleafCacheMem: 0\nuseMemoryMappedIndexes: false", 3, "",
     false, true, true},
    {"OneDown", 3, "agentConfig: cyclic\nnumDataCopies: 2\nlowTimeout: 5000", 3, "", true},
    {"EachAlone", 3, "localAgent: true\nagentConfig: simple\nnumDataCopies: 3", 3},
    {"Debugged", 3, "agentConfig: cyclic\nnumDataCopies: 2", 3, "\"@debug\": 1, \"@break\": 0"},
    {"WithLittleTime", 3, "agentConfig: cyclic\nnumDataCopies: 2", 3, "\"@timeLimit\": 20"},
};
INSTANTIATE_TEST_SUITE_P(All, Layouts, testing::ValuesIn(layouts),
                         [](const auto &one) { return std::string(one.param.name); });

} // namespace
