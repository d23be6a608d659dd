// Loading what a node serves: on all cores against one, and again after one change against everything.
//
// The 200 libraries are made in this program, so that the system's loader, which opens one at a time, takes no part.

#include "bench/report.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kzncontext/logger.h"
#include "kzn/kznpilk/statecache.h"
#include "kzn/kznstate/queryset.h"
#include "platform/core/clock.h"
#include "platform/core/process.h"
#include "platform/loader/dllserver.h"
#include "platform/loader/embed.h"
#include "platform/runtime/activities.h"
#include "platform/tree/xml.h"
#include "platform/udp/topology.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <string>
#include <thread>
#include <unistd.h>

namespace {

constexpr unsigned numQueries = 200, numActivities = 100;

IHVundArg *makeHelper() { return new CVundArgOf<IHVundArg>; }
IOxtProcess *createBenchProcess() { return new CVundProcess({}); }

/// "nonempty" 2, and each "regroup" reads the activity before it.
std::string compileQuery()
{
    std::string file = "/tmp/benchreload." + std::to_string(getpid()) + ".xml";
    {
        std::ofstream out(file);
        out << "<Query><Graph name='graph1'><Subgraph id='1'><Activity id='2' kind='nonempty'/>";
        for (unsigned id = 3; id < 2 + numActivities; ++id)
            out << "<Activity id='" << id << "' kind='regroup' in='" << id - 1 << "'/>";
        out << "</Subgraph></Graph></Query>";
    }
    Owned<IPropertyTree> workunit(compileQueryDescription(file.c_str(), "bench"));
    unlink(file.c_str());
    StringBuffer text;
    return toXML(workunit.get(), text).text();
}

class BenchLibrary final : public CInterfaceOf<ILoadedDllEntry>
{
public:
    BenchLibrary(const char *name, const std::string &workunit) : name(name), workunit(workunit) {}
    void *getEntry(const char *symbol) const override
    {
        if (!strncmp(symbol, "fAc", 3))
            return reinterpret_cast<void *>(makeHelper);
        return strcmp(symbol, "createProcess") ? nullptr : reinterpret_cast<void *>(createBenchProcess);
    }
    const char *queryName() const override { return name.c_str(); }
    const char *queryPath() const override { return name.c_str(); }
    bool getResource(size_t &length, const void *&data, const char *type, unsigned) const override
    {
        length = workunit.size();
        data = workunit.c_str();
        return !strcmp(type, "WORKUNIT");
    }
    const char *loadResource(unsigned) const override { return nullptr; }
    bool getManifestFiles(const char *, const char *, const char *, StringArray &) const override { return false; }

private:
    const std::string name;
    const std::string &workunit;
};

Owned<IPropertyTree> publish(const std::string &workunit)
{
    Owned<IPropertyTree> querySet(createPTree("QuerySet"));
    for (unsigned i = 0; i < numQueries; ++i) {
        std::string id = "bench" + std::to_string(i), library = "lib" + id + ".so";
        registerBuiltinDll(library.c_str(), Owned<ILoadedDllEntry>(new BenchLibrary(library.c_str(), workunit)).get());
        IPropertyTree *query = querySet->addChild(nullptr, createPTree("Query"));
        query->setAttribute("@id", id.c_str());
        query->setAttribute("@dll", library.c_str());
    }
    return querySet;
}

struct Loaded
{
    Owned<CQuirnServerQuerySetManager> queries;
    uint64_t ns;
};

Loaded load(const IPropertyTree &querySet, const CQuirnQuerySetManager *previous = nullptr)
{
    ElapsedTimer timer;
    Owned<CQuirnServerQuerySetManager> queries(new CQuirnServerQuerySetManager("bench"));
    hash64_t hash = 0;
    queries->load({querySet, queryEmptyQuirnPackageMap(), false}, hash, previous);
    Loaded result{std::move(queries), timer.elapsedNs()};
    Owned<IQueryFactory> last(result.queries->getQuery("bench199", nullptr));
    if (!last || last->suspended())
        abort();
    return result;
}

} // namespace

int main()
{
    topology.take(createPTree("quirn"));
    traceLevel = 0;
    numChannels = 1;
    std::string workunit = compileQuery();
    Owned<IPropertyTree> querySet = publish(workunit);

    unsigned cores = std::max(1u, std::thread::hardware_concurrency());
    uint64_t oneThread = UINT64_MAX, allCores = UINT64_MAX, afterChange = UINT64_MAX;
    for (int run = 0; run < 5; ++run) {
        parallelQueryLoadThreads = 1;
        oneThread = std::min(oneThread, load(*querySet).ns);
        parallelQueryLoadThreads = cores;
        Loaded all = load(*querySet);
        allCores = std::min(allCores, all.ns);

        IPropertyTree *changed = querySet->findChild("Query", "@id", "bench7");
        changed->writeInt("@version", run);
        afterChange = std::min(afterChange, load(*querySet, all.queries.get()).ns);
    }
    report("reload: load 200 queries on all cores / on one", double(allCores) / double(oneThread), atMost, 0.25);
    report("reload: reload after one change / load all on all cores", double(afterChange) / double(allCores), atMost,
           0.1);
    return exitStatus();
}
