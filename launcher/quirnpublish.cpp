// quirnpublish --querySet=SET [--id=QUERY] [--servers=HOST,...] [--config=FILE] LIBRARY...
// quirnpublish --querySet=SET --packages=FILE [--id=MAP] [--servers=HOST,...] [--config=FILE]
// Publishes query libraries, or a package map that tells which files they see, in the cluster store, for all engines
// that serve the query set. With --createStore a store that is missing is made.
#include "platform/core/error.h"
#include "platform/loader/dllserver.h"
#include "platform/loader/publish.h"
#include "platform/store/nodegroup.h"
#include "platform/store/store.h"
#include "platform/tree/config.h"
#include "platform/workunit/workunit.h"

#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

static std::string queryIdOf(const char *library)
{
    StringBuffer name, extension;
    splitFilename(library, nullptr, nullptr, &name, &extension);
    return name.text() + (strncmp(name.text(), "lib", 3) == 0 ? 3 : 0);
}

static void connectToStore(const IPropertyTree &options)
{
    constexpr unsigned short storePort = 7070;
    constexpr unsigned connectTimeoutMs = 30000;
    const char *servers = options.queryAttribute("@servers");
    if (!servers)
        servers = options.queryAttribute("@pilkServers");
    Owned<IGroup> group(createIGroup(servers ? servers : ".", storePort));
    // In place of one that is only away, a new store would take all other queries from the nodes.
    const bool mustExist = !options.readBool("@createStore");
    if (!initClientProcess(group.get(), StoreRoleTool, 0, nullptr, nullptr, connectTimeoutMs, mustExist))
        throwErrorf(MSGAUD_user, DllErrNotFound, "The cluster store cannot be reached%s",
                    mustExist ? " (--createStore makes a new one)" : "");
}

static void publish(const char *library, const char *querySet, const char *id)
{
    std::string queryId = id ? id : queryIdOf(library);
    StringBuffer installed;
    publishLibrary(installed, library, querySet, queryId.c_str(), getenv("USER"));
    printf("%s: %s\n", queryId.c_str(), installed.text());
}

int main(int argc, char **argv)
{
    int result = 1;
    try {
        std::vector<const char *> libraries;
        for (int i = 1; i < argc; i++)
            if (strncmp(argv[i], "--", 2) != 0)
                libraries.push_back(argv[i]);
        Owned<IPropertyTree> options(loadConfiguration("version: \"1.0\"\nquirn:\n", argv, "quirn", "QUIRN", nullptr));
        const char *querySet = options->queryAttribute("@querySet");
        const char *id = options->queryAttribute("@id");
        const char *packages = options->queryAttribute("@packages");
        if (querySet && packages && libraries.empty()) {
            connectToStore(*options);
            publishPackageMap(packages, querySet, id ? id : querySet);
            result = 0;
        } else if (querySet && !packages && (libraries.size() == 1 || (!libraries.empty() && !id))) {
            connectToStore(*options);
            for (const char *library : libraries)
                publish(library, querySet, id);
            result = 0;
        } else {
            fputs("Usage: quirnpublish --querySet=SET [--id=QUERY] [--servers=HOST,...] [--config=FILE] LIBRARY...\n"
                  "       quirnpublish --querySet=SET --packages=FILE [--id=MAP] [--servers=HOST,...] [--config=FILE]\n"
                  "  --createStore makes the cluster store when there is none yet\n",
                  stderr);
        }
    } catch (IException *e) {
        Owned<IException> failure(e);
        StringBuffer message;
        fprintf(stderr, "%s\n", e->errorMessage(message).text());
    }
    clientShutdownWorkUnit();
    closedownClientProcess();
    return result;
}
