// Loading what a node serves: on all cores against one, and again after one change against everything. What all cores
// gain is measured against what a plain loop gains on them in the same run, because others may use them, too.
//
// The 200 libraries are made in this program, so that the system's loader, which opens one at a time, takes no part.

#include "bench/report.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznstate/queryset.h"
#include "platform/core/clock.h"
#include "platform/loader/dllserver.h"
#include "platform/loader/embed.h"
#include "platform/observe/traceflags.h"
#include "platform/runtime/activities.h"
#include "platform/threads/parallel.h"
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

IOutputMetaData *queryRowType()
{
    static IOutputMetaData *type = createRecordMeta("unsigned4 id");
    return type;
}

struct Rows : CVundArgOf<IHVundInlineTableArg>
{
    Rows() : CVundArgOf(queryRowType()) {}
    uint64_t getRowCount() override { return 0; }
    size32_t buildRow(ARowBuilder &, uint64_t) override { return 0; }
};
struct First : CVundArgOf<IHVundFirstNArg>
{
    First() : CVundArgOf(queryRowType()) {}
    uint64_t getLimit() override { return 1; }
};
template <class Helper> IHVundArg *make() { return new Helper; }

IOxtProcess *createBenchProcess() { return new CVundProcess({}); }

/// An "inlinetable" 2, and each "firstn" reads the activity before it.
std::string compileQuery()
{
    std::string file = "/tmp/benchreload." + std::to_string(getpid()) + ".xml";
    {
        std::ofstream out(file);
        out << "<Query><Graph name='graph1'><Subgraph id='1'><Activity id='2' kind='inlinetable'/>";
        for (unsigned id = 3; id < 2 + numActivities; ++id)
            out << "<Activity id='" << id << "' kind='firstn' in='" << id - 1 << "'/>";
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
            return reinterpret_cast<void *>(strcmp(symbol, "fAc2") ? make<First> : make<Rows>);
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

/// Work that needs nothing but a core, in as many pieces as there are queries.
uint64_t loopNs(unsigned numThreads)
{
    struct Loop final : CAsyncFor
    {
        void Do(unsigned) override
        {
            volatile uint64_t sum = 0;
            for (unsigned i = 0; i < 300000; ++i)
                sum = sum * 7 + i;
        }
    } loop;
    ElapsedTimer timer;
    loop.For(numQueries, numThreads);
    return timer.elapsedNs();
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
    uint64_t loopOnOne = UINT64_MAX, loopOnAll = UINT64_MAX;
    for (int run = 0; run < 20; ++run) {
        loopOnOne = std::min(loopOnOne, loopNs(1));
        loopOnAll = std::min(loopOnAll, loopNs(cores));
        parallelQueryLoadThreads = 1;
        oneThread = std::min(oneThread, load(*querySet).ns);
        parallelQueryLoadThreads = cores;
        Loaded all = load(*querySet);
        allCores = std::min(allCores, all.ns);

        IPropertyTree *changed = querySet->findChild("Query", "@id", "bench7");
        changed->writeInt("@version", run);
        afterChange = std::min(afterChange, load(*querySet, all.queries.get()).ns);
    }
    double gained = double(allCores) / double(oneThread), possible = double(loopOnAll) / double(loopOnOne);
    // On 8 idle cores the loop takes an eighth, and loading may take a quarter.
    report("reload: 200 queries, all cores against one / the same of a plain loop", gained / possible, atMost, 2);
    report("reload: reload after one change / load all on all cores", double(afterChange) / double(allCores), atMost,
           0.1);
    return exitStatus();
}
