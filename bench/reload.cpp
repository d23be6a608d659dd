// Loading what a node serves: on all cores against one, and again after one change against everything.
//
// The system's loader opens one library at a time, so the time that it needs alone for all of them is taken off. Each
// time is the shortest of many runs, because others may use the cores, too.

#include "bench/report.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznstate/queryset.h"
#include "platform/core/clock.h"
#include "platform/observe/traceflags.h"
#include "platform/udp/topology.h"

#include <algorithm>
#include <cstdlib>
#include <dlfcn.h>
#include <filesystem>
#include <string>
#include <thread>
#include <unistd.h>
#include <vector>

namespace fs = std::filesystem;

namespace {

constexpr unsigned numQueries = 200;

/// A query directory with a library of 100 activities for each query: copies of one, which the system takes for
/// different ones.
class Libraries
{
public:
    Libraries()
    {
        fs::create_directories(directory);
        fs::path built = fs::read_symlink("/proc/self/exe").parent_path().parent_path() / "lib/libbenchactivities.so";
        for (unsigned i = 0; i < numQueries; ++i)
            fs::copy_file(built, directory / name(i));
    }
    ~Libraries() { fs::remove_all(directory); }

    static std::string name(unsigned i) { return "libbench" + std::to_string(i) + ".so"; }

    uint64_t openNs() const
    {
        std::vector<void *> open;
        ElapsedTimer timer;
        for (unsigned i = 0; i < numQueries; ++i)
            open.push_back(dlopen((directory / name(i)).c_str(), RTLD_NOW | RTLD_LOCAL));
        uint64_t ns = timer.elapsedNs();
        for (void *library : open)
            dlclose(library);
        return ns;
    }

    const fs::path directory = fs::temp_directory_path() / ("benchreload." + std::to_string(getpid()));
};

Owned<IPropertyTree> createQuerySet()
{
    Owned<IPropertyTree> querySet(createPTree("QuerySet"));
    for (unsigned i = 0; i < numQueries; ++i) {
        IPropertyTree *query = querySet->addChild(nullptr, createPTree("Query"));
        query->setAttribute("@id", ("bench" + std::to_string(i)).c_str());
        query->setAttribute("@dll", Libraries::name(i).c_str());
    }
    return querySet;
}

struct Loaded
{
    Owned<CQuirnServerQuerySetManager> queries;
    uint64_t ns;
};

Loaded load(const IPropertyTree &querySet, unsigned numThreads, const CQuirnQuerySetManager *previous = nullptr)
{
    parallelQueryLoadThreads = numThreads;
    ElapsedTimer timer;
    Owned<CQuirnServerQuerySetManager> queries(new CQuirnServerQuerySetManager("bench"));
    hash64_t hash = 0;
    queries->load(querySet, {queryEmptyQuirnPackageMap(), false}, hash, previous);
    Loaded result{std::move(queries), timer.elapsedNs()};
    Owned<IQueryFactory> last(result.queries->getQuery("bench199"));
    if (!last || last->suspended())
        abort();
    return result;
}

void keepShortest(uint64_t &shortest, uint64_t ns) { shortest = std::min(shortest, ns); }

} // namespace

int main()
{
    topology.take(createPTree("quirn"));
    traceLevel = 0;
    numChannels = 1;
    Libraries libraries;
    queryDirectory = StringBuffer((libraries.directory.string() + "/").c_str());
    Owned<IPropertyTree> querySet = createQuerySet();

    unsigned cores = std::max(1u, std::thread::hardware_concurrency());
    uint64_t opening = UINT64_MAX, oneThread = UINT64_MAX, allCores = UINT64_MAX, afterChange = UINT64_MAX;
    constexpr double asked = 0.25;
    constexpr int fewest = 20, most = 150; // more than the fewest while the cores have other work
    double gained = 1;
    for (int run = 0; run < fewest || (run < most && gained > asked); ++run) {
        keepShortest(opening, libraries.openNs());
        keepShortest(oneThread, load(*querySet, 1).ns);
        Loaded all = load(*querySet, cores);
        keepShortest(allCores, all.ns);
        querySet->findChild("Query", "@id", "bench7")->writeInt("@version", run);
        keepShortest(afterChange, load(*querySet, cores, all.queries.get()).ns);
        gained = (double(allCores) - double(opening)) / (double(oneThread) - double(opening));
    }
    report("reload: 200 queries beyond dlopen, all cores against one", gained, atMost, asked);
    report("reload: reload after one change / load all on all cores", double(afterChange) / double(allCores), atMost,
           0.1);
    return exitStatus();
}
