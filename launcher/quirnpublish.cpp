// Publishes query libraries in the cluster store, or a package map that says which files the queries see, for all
// engines that serve the query set. Can also remove a query or a data file. Returns when the engines serve the change,
// or says which ones do not, and why. With --createStore, a missing store is created.
#include "launcher/checklibrary.h"
#include "launcher/checkpackages.h"
#include "launcher/fileversions.h"
#include "launcher/servingnodes.h"
#include "launcher/storeclient.h"
#include "launcher/trial.h"
#include "platform/loader/publish.h"
#include "platform/observe/log.h"
#include "platform/store/publishingturn.h"
#include "platform/workunit/queryregistry.h"

#include <cstdio>
#include <cstring>
#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

static constexpr char usage[] =
    "Usage: quirnpublish [--querySet=SET] [--id=QUERY] [--servers=HOST,...] [--config=FILE] LIBRARY...\n"
    "       quirnpublish [--querySet=SET] --remove=QUERY... [--servers=HOST,...] [--config=FILE]\n"
    "       quirnpublish [--querySet=SET] --packages=FILE [--id=MAP] [--servers=HOST,...] [--config=FILE]\n"
    "       quirnpublish --removeFile=NAME... [--servers=HOST,...] [--config=FILE]\n"
    "Without --config, the configuration is etc/quirn.yaml, as for a node. Without --querySet, its first query set is "
    "used.\n"
    "  --createStore   creates the cluster store if it does not exist yet\n"
    "  --wait=false    does not wait until the nodes serve the change\n"
    "  --trial=[QUERY,...]   leaves out new versions that cannot be loaded on this machine although the published "
    "ones\n"
    "                  can, and those of these queries, whose data is still old\n";

static std::string queryIdOf(const char *library)
{
    const std::string original = findOriginalName(library);
    StringBuffer name, extension;
    splitFilename(original.empty() ? library : original.c_str(), nullptr, nullptr, &name, &extension);
    return name.text() + (strncmp(name.text(), "lib", 3) == 0 ? 3 : 0);
}

/// Leaves out the copies that earlier calls have installed next to libraries. They are not separate queries if the
/// libraries are also there.
static void leaveOutCopies(std::vector<const char *> &libraries)
{
    const std::set<std::filesystem::path> all(libraries.begin(), libraries.end());
    std::erase_if(libraries, [&](const std::filesystem::path file) {
        const std::string original = findOriginalName(file);
        return !original.empty() && all.count(file.parent_path() / original);
    });
}

/// Returns an empty text if no query set is named anywhere.
static std::string chooseQuerySet(const IPropertyTree &options)
{
    StringArray served;
    splitList(options.queryAttribute("@querySets"), ',', served, true);
    const char *chosen = options.queryAttribute("@querySet");
    if (!chosen)
        return served.length() ? served.item(0) : "";
    if (served.length() && !served.contains(chosen))
        fprintf(stderr, "Note: the configuration does not serve the query set %s\n", chosen);
    return chosen;
}

/// Refuses a name with such an ending, because in a request it refers to the query without the ending.
static void checkQueryId(const std::string &id)
{
    for (const char *ending : {"Request", "RequestArray"})
        if (endsWith(id.c_str(), ending))
            throwErrorf(MSGAUD_user, DllErrInvalidName,
                        "\"%s\" is not a valid name for a query: it cannot end in \"%s\"", id.c_str(), ending);
}

/// Refuses names that end in _data, because they belong to programs that make the data of other queries.
static void checkIsNoProgram(const std::string &id, const char *library)
{
    if (!endsWith(id.c_str(), "_data"))
        return;
    Owned<ILoadedDllEntry> entry(createDllEntry(library));
    Owned<IWorkUnit> query(createLocalWorkUnit(entry.get()));
    for (const IPropertyTree &node : eachMatch(*query->queryTree(), "Graphs//node"))
        if (const int kind = node.readInt("att[@name='_kind']/@value"); kind == VAKdiskwrite || kind == VAKindexwrite)
            throwErrorf(MSGAUD_user, DllErrInvalidName,
                        "%s writes data and does not answer requests. Run it with start_query --loadWorkunit=%s",
                        id.c_str(), library);
}

static uint64_t publishPackages(IPropertyTree &map, const char *file, const char *querySet, const char *id,
                                bool isShared, ServingNodes &nodes)
{
    checkPackageMap(map, file, querySet, id, nodes.withoutPackage);
    describeFiles(map, isShared);
    return publishPackageMap(map, querySet, id);
}

/// Files that remain are removed by a later publication.
static void tidyUp()
{
    try {
        removeUnusedLibraries();
    } catch (IPilkClient_Exception *e) {
        e->Release();
    }
}

static bool isServed(const std::string &id, const char *querySet, const ServingNodes &nodes)
{
    return Owned<IPropertyTree>(resolveQueryAlias(querySet, id.c_str())) && !nodes.haveSuspended(id);
}

/// Returns the libraries without those that nodes could not run, and reports these.
static std::vector<QueryToPublish> leaveOutFaulty(const std::vector<const char *> &libraries, const char *id,
                                                  const char *querySet, const ServingNodes &nodes,
                                                  const Trial::Result &tried)
{
    std::vector<QueryToPublish> sound;
    const Owned<IPropertyTree> published(getQueryRegistry(querySet));
    for (const char *library : libraries) {
        const std::string queryId = id ? id : queryIdOf(library);
        try {
            if (const auto found = tried.refused.find(queryId); found != tried.refused.end())
                throwError(MSGAUD_user, DllErrCannotLoad, found->second.c_str());
            checkQueryId(queryId);
            Owned<IPropertyTree> workunit;
            if (const auto found = tried.workunits.find(queryId); found != tried.workunits.end()) {
                MemoryBuffer bytes(found->second.size(), found->second.data());
                workunit.take(deserializePTree(bytes));
            } else if (!published || !isPublished(*published, queryId.c_str(), getInstalledName(library).c_str())) {
                const std::string mistake = findFailureApart(library, [library] { return checkLibrary(library); });
                if (!mistake.empty())
                    throwError(MSGAUD_user, DllErrCannotLoad, mistake.c_str());
            }
            checkIsNoProgram(queryId, library);
            sound.push_back({library, queryId, Linked<IPropertyTree>(workunit.get())});
        } catch (IException *e) {
            Owned<IException> failure(e);
            fprintf(stderr, "Not published: %s%s\n", messageOf(*e).c_str(),
                    isServed(queryId, querySet, nodes) ? ". The old version is still served" : "");
        }
    }
    return sound;
}

static Trial::Result tryLibraries(const IPropertyTree &options, const std::string &querySet,
                                  const std::vector<const char *> &libraries, const char *id)
{
    Trial::Texts versions;
    for (const char *library : libraries)
        if (std::filesystem::exists(library))
            versions[id ? id : queryIdOf(library)] = library;
    return Trial::run(options, querySet.c_str(), std::move(versions));
}

/// Returns the change that nodes have to serve, and adds the names of the queries.
static uint64_t publishQueries(std::vector<QueryToPublish> &queries, const char *querySet, const ServingNodes &nodes,
                               std::vector<std::string> &names)
{
    nodes.checkInterface();
    const uint64_t change = publishLibraries(queries, querySet, getenv("USER"));
    for (const QueryToPublish &query : queries) {
        printf("%s: %s\n", query.id.c_str(), query.installed.c_str());
        names.push_back(query.id);
    }
    return change;
}

/// Waits until the nodes serve these queries as they were changed last. The turn ends when the nodes that are there
/// have tried, so that the next process cannot be blamed for this change, and does not wait for nodes that are away.
static void awaitService(ServingNodes &nodes, uint64_t change, const std::vector<std::string> &queries,
                         std::optional<PublishingTurn> &turn)
{
    if (const std::string note = nodes.waitUntilServed(change, queries, [&] { turn.reset(); }); !note.empty())
        fprintf(stderr, "Note: %s\n", note.c_str());
    tidyUp();
}

static constexpr unsigned patienceMs = 30000;

static void removeFiles(const std::vector<std::string> &names)
{
    for (const std::string &name : names)
        checkIsUnused(name.c_str());
    for (const std::string &name : names)
        if (!queryDistributedFileDirectory().removeFile(name.c_str(), patienceMs))
            throwErrorf(MSGAUD_user, DllErrNotFound, "There is no published file %s", name.c_str());
}

enum class Outcome
{
    Done,
    Partly, // some libraries are faulty
    Unclear // the arguments ask for nothing, or for too many things
};

/// What the options ask for that can be given several times.
struct Removals
{
    std::vector<std::string> queries, files;
};

/// `map` is null unless `--packages` names one.
static Outcome work(const IPropertyTree &options, std::vector<const char *> libraries, const Removals &removals,
                    IPropertyTree *map)
{
    leaveOutCopies(libraries);
    const std::string querySet = chooseQuerySet(options);
    const char *id = options.queryAttribute("@id");
    const char *packages = options.queryAttribute("@packages");
    const bool removesQueries = !removals.queries.empty(), removesFiles = !removals.files.empty();
    const int numOrders = !libraries.empty() + !!packages + removesQueries + removesFiles;
    if (numOrders != 1 || (id && (libraries.size() > 1 || removesQueries)))
        return Outcome::Unclear;
    if (removesFiles) {
        connectToStore(options);
        const PublishingTurn turn;
        removeFiles(removals.files);
        return Outcome::Done;
    }
    if (querySet.empty())
        throwError(MSGAUD_user, DllErrNotFound,
                   "Name the configuration of the nodes (--config=FILE), or the query set (--querySet=SET)");
    const Trial::Result tried =
        options.queryAttribute("@trial") ? tryLibraries(options, querySet, libraries, id) : Trial::Result();
    connectToStore(options, !removesQueries);
    std::optional<PublishingTurn> turn(std::in_place);
    ServingNodes nodes(options, querySet.c_str());
    nodes.noteFailures();
    uint64_t change = 0; // the last change that nodes have to serve
    std::vector<std::string> changed = removals.queries;
    bool areSound = true;
    if (packages)
        change = publishPackages(*map, packages, querySet.c_str(), id ? id : querySet.c_str(),
                                 sharesAgents(options) || nodes.shareAgents(), nodes);
    if (removesQueries) {
        checkAreNotCalled(querySet.c_str(), removals.queries);
        change = unpublishQueries(querySet.c_str(), removals.queries);
    }
    if (!libraries.empty()) {
        std::vector<QueryToPublish> queries = leaveOutFaulty(libraries, id, querySet.c_str(), nodes, tried);
        if (queries.empty())
            return Outcome::Partly;
        areSound = queries.size() == libraries.size();
        change = publishQueries(queries, querySet.c_str(), nodes, changed);
    }
    const bool waits = options.readBool("@wait", true);
    // It was published before, but nodes may have failed to load it, or its data has been replaced. After a trial,
    // quirnserve has its node look.
    if (!change && (waits || !options.queryAttribute("@trial")))
        change = requestReload();
    if (waits)
        awaitService(nodes, change, changed, turn);
    return areSound ? Outcome::Done : Outcome::Partly;
}

int main(int argc, char **argv)
{
    const std::vector<OwnOption> own = {{"querySet"},
                                        {"id"},
                                        {"packages"},
                                        {"remove", OwnOption::Values},
                                        {"removeFile", OwnOption::Values},
                                        {"createStore", OwnOption::Flag},
                                        {"wait"},
                                        {"trial"},
                                        {"servers"}};
    checkOptions(argv, usage, own);
    removeLog(); // the program itself says what is wrong
    const Removals removals{readValues(argv, "remove"), readValues(argv, "removeFile")};
    Owned<IPropertyTree> map;
    const auto publish = [&](const IPropertyTree &options, const std::vector<const char *> &libraries) {
        const Outcome outcome = work(options, libraries, removals, map.get());
        if (outcome == Outcome::Unclear)
            fputs(usage, stderr);
        return outcome == Outcome::Done;
    };
    return withOptions(argv, own, publish, [&](const IPropertyTree &options) {
        if (const char *packages = options.queryAttribute("@packages"))
            map.take(readPackageMap(packages));
    });
}
