// Publishes query libraries, or a package map that tells which files they see, in the cluster store, for all engines
// that serve the query set; or removes a query, or a file of data. Returns when they serve that, or says which ones
// don't, and why. With --createStore a store that is missing is made.
#include "launcher/checklibrary.h"
#include "launcher/checkpackages.h"
#include "launcher/fileversions.h"
#include "launcher/servingnodes.h"
#include "launcher/storeclient.h"
#include "platform/loader/publish.h"
#include "platform/workunit/queryregistry.h"

#include <cstdio>
#include <cstring>
#include <filesystem>
#include <set>
#include <string>
#include <vector>

static constexpr char usage[] =
    "Usage: quirnpublish [--querySet=SET] [--id=QUERY] [--servers=HOST,...] [--config=FILE] LIBRARY...\n"
    "       quirnpublish [--querySet=SET] --remove=QUERY [--servers=HOST,...] [--config=FILE]\n"
    "       quirnpublish [--querySet=SET] --packages=FILE [--id=MAP] [--servers=HOST,...] [--config=FILE]\n"
    "       quirnpublish --removeFile=NAME [--servers=HOST,...] [--config=FILE]\n"
    "Without --querySet it is the first that the configuration serves.\n"
    "  --createStore makes the cluster store when there is none yet\n"
    "  --wait=false leaves it to the caller to ask the nodes (control/reload)\n";

static std::string queryIdOf(const char *library)
{
    const std::string original = findOriginalName(library);
    StringBuffer name, extension;
    splitFilename(original.empty() ? library : original.c_str(), nullptr, nullptr, &name, &extension);
    return name.text() + (strncmp(name.text(), "lib", 3) == 0 ? 3 : 0);
}

/// What earlier calls have installed beside libraries is no query of its own, as long as these are there, too.
static void leaveOutCopies(std::vector<const char *> &libraries)
{
    const std::set<std::filesystem::path> all(libraries.begin(), libraries.end());
    std::erase_if(libraries, [&](const std::filesystem::path file) {
        const std::string original = findOriginalName(file);
        return !original.empty() && all.count(file.parent_path() / original);
    });
}

/// Empty: none is named anywhere.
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

/// A name with such an ending is what a request calls the query before it.
static void checkQueryId(const std::string &id)
{
    for (const char *ending : {"Request", "RequestArray"})
        if (endsWith(id.c_str(), ending))
            throwErrorf(MSGAUD_user, DllErrInvalidName, "No query can be called %s: names do not end in %s", id.c_str(),
                        ending);
}

/// A name that ends in _data is that of a program which makes the data of others.
static void checkIsNoProgram(const std::string &id, const char *library)
{
    if (!endsWith(id.c_str(), "_data"))
        return;
    Owned<ILoadedDllEntry> entry(createDllEntry(library, false, nullptr, false));
    Owned<IWorkUnit> query(createLocalWorkUnit(entry.get()));
    for (const IPropertyTree &node : eachMatch(*query->queryTree(), "Graphs//node"))
        if (const int kind = node.readInt("att[@name='_kind']/@value"); kind == VAKdiskwrite || kind == VAKindexwrite)
            throwErrorf(MSGAUD_user, DllErrInvalidName,
                        "%s writes data and serves no clients: run it by start_query --loadWorkunit=%s", id.c_str(),
                        library);
}

static uint64_t publishPackages(const char *file, const char *querySet, const char *id, bool isShared)
{
    Owned<IPropertyTree> map(readPackageMap(file));
    checkPackageMap(*map, file, querySet, id);
    if (isShared)
        describeFiles(*map);
    return publishPackageMap(*map, querySet, id);
}

/// What it leaves goes with a later publication.
static void tidyUp()
{
    try {
        removeUnusedLibraries();
    } catch (IPilkClient_Exception *e) {
        e->Release();
    }
}

/// Names those that nodes could not run, and leaves them out. True: there were none.
static bool leaveOutFaulty(std::vector<const char *> &libraries, const char *id)
{
    return !std::erase_if(libraries, [id](const char *library) {
        try {
            const std::string queryId = id ? id : queryIdOf(library);
            checkQueryId(queryId);
            checkLibrary(library);
            checkIsNoProgram(queryId, library);
            return false;
        } catch (IException *e) {
            Owned<IException> failure(e);
            StringBuffer reason;
            fprintf(stderr, "Not published: %s\n", e->errorMessage(reason).text());
            return true;
        }
    });
}

static constexpr unsigned patienceMs = 30000;

enum class Outcome
{
    Done,
    Partly, // some libraries are faulty
    Unclear // the arguments ask for nothing, or for too much
};

static Outcome work(const IPropertyTree &options, std::vector<const char *> libraries)
{
    leaveOutCopies(libraries);
    const std::string querySet = chooseQuerySet(options);
    const char *id = options.queryAttribute("@id");
    const char *packages = options.queryAttribute("@packages");
    const char *removed = options.queryAttribute("@remove");
    const bool hasLibraries = !libraries.empty();
    const char *removedFile = options.queryAttribute("@removeFile");
    if (removedFile && !hasLibraries && !packages && !removed) {
        connectToStore(options);
        if (!queryDistributedFileDirectory().removeFile(removedFile, nullptr, patienceMs))
            throwErrorf(MSGAUD_user, DllErrNotFound, "There is no published file %s", removedFile);
        return Outcome::Done;
    }
    const int numOrders = hasLibraries + !!packages + !!removed + !!removedFile;
    if (numOrders && querySet.empty())
        throwError(MSGAUD_user, DllErrNotFound,
                   "Name the configuration of the nodes (--config=FILE), or the query set (--querySet=SET)");
    if (numOrders != 1 || (id && (libraries.size() > 1 || removed)))
        return Outcome::Unclear;
    const bool areSound = leaveOutFaulty(libraries, id);
    if (hasLibraries && libraries.empty())
        return Outcome::Partly;
    connectToStore(options, true);
    const ServingNodes nodes(querySet.c_str());
    uint64_t change = 0; // the last that nodes have to serve
    std::vector<std::string> changed;
    if (packages)
        change = publishPackages(packages, querySet.c_str(), id ? id : querySet.c_str(),
                                 sharesAgents(options) || nodes.shareAgents());
    if (removed) {
        change = unpublishQuery(querySet.c_str(), removed);
        if (!change)
            throwErrorf(MSGAUD_user, DllErrNotFound, "The query set %s has no query %s", querySet.c_str(), removed);
        changed.push_back(removed);
    }
    if (hasLibraries) {
        nodes.checkHeaders();
        std::vector<QueryToPublish> queries;
        for (const char *library : libraries)
            queries.push_back({library, id ? id : queryIdOf(library)});
        change = publishLibraries(queries, querySet.c_str(), getenv("USER"));
        for (const QueryToPublish &query : queries) {
            printf("%s: %s\n", query.id.c_str(), query.installed.c_str());
            changed.push_back(query.id);
        }
    }
    if (options.readBool("@wait", true)) {
        nodes.waitUntilServed(change, changed);
        tidyUp();
    }
    return areSound ? Outcome::Done : Outcome::Partly;
}

int main(int argc, char **argv)
{
    checkOptions(argv, usage, {"querySet", "id", "packages", "remove", "removeFile", "createStore", "wait", "servers"});
    return withOptions(argv, [](const IPropertyTree &options, const std::vector<const char *> &libraries) {
        const Outcome outcome = work(options, libraries);
        if (outcome == Outcome::Unclear)
            fputs(usage, stderr);
        return outcome == Outcome::Done;
    });
}
