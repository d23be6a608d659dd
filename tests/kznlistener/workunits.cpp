// Workunits on a queue of the cluster store, run by the real listener with a real query library.

#include "kzn/kznmain/metrics.h"
#include "kzn/kznplan/querydll.h"
#include "kzn/kznprotocol/listener.h"
#include "kzn/kznstate/packageset.h"
#include "platform/loader/publish.h"
#include "platform/workunit/jobqueue.h"
#include "platform/workunit/workunit.h"
#include "tests/kit/published.h"
#include "tests/kznpilk/node.h"

namespace {

class WorkUnits : public NodeTest
{
protected:
    WorkUnits()
    {
        namespace fs = std::filesystem;
        fs::path bin = fs::read_symlink("/proc/self/exe").parent_path();
        fs::copy(bin.parent_path() / "lib/libpeople.so", directory);
        pilk.take(connectToPilk(60000));
        StringBuffer installed;
        publishLibrary(installed, (directory + "/libpeople.so").c_str(), "examples", "people", "tester");
        library = installed.text();
        topology->setAttribute("@queueNames", "jobs");
        globalPackageSetManager.take(createQuirnPackageSetManager(nullptr));
        queue.take(createJobQueue("jobs"));
        queue->connect();
    }
    ~WorkUnits() override
    {
        queue->disconnect();
        globalPackageSetManager.clear();
        pilk.clear();
        clientShutdownWorkUnit();
    }
    /// Makes a workunit of the query and puts it on the queue.
    std::string submit(const char *libraryName)
    {
        Owned<IWorkUnitFactory> factory(getWorkUnitFactory());
        Owned<IWorkUnit> query(createLocalWorkUnit(Owned<IQueryDll>(createQueryDll(library.c_str()))->queryDll()));
        query->queryTree()->setAttribute("@library", libraryName);
        Owned<IWorkUnit> stored(createQueryWorkUnit(*query, "tester"));
        std::string wuid = stored->queryId();
        stored.clear();
        queue->enqueue(wuid.c_str(), 0);
        return wuid;
    }
    WUState endOf(const std::string &wuid)
    {
        Owned<IConstWorkUnit> workunit;
        soon([&] {
            workunit.take(pilk->attachWorkunit(wuid.c_str()));
            return workunit->getState() == WUStateCompleted || workunit->getState() == WUStateFailed;
        });
        return workunit->getState();
    }

    Owned<IQuirnPilkHelper> pilk;
    Owned<IJobQueue> queue;
    std::string library;
};

TEST_F(WorkUnits, AreTakenFromTheQueueAndRun)
{
    Owned<IZorvProtocolListener> listener(createQuirnWorkUnitListener(2, false));
    listener->start();
    std::string good = submit(library.c_str()), bad = submit("libmissing.so");
    EXPECT_EQ(endOf(good), WUStateCompleted);
    EXPECT_EQ(endOf(bad), WUStateFailed);
    Owned<IConstWorkUnit> workunit(pilk->attachWorkunit(good.c_str()));
    Owned<IWorkUnitResult> result(workunit->getResult("People", 0));
    ASSERT_TRUE(result);
    EXPECT_EQ(result->getTotalRows(), 3u);
    EXPECT_TRUE(listener->stop());
    EXPECT_EQ(combinedQueryStats.active(), 0u);
}

TEST_F(WorkUnits, ASuspendedListenerSaysWhyItRefuses)
{
    Owned<IZorvProtocolListener> listener(createQuirnWorkUnitListener(2, true));
    std::string wuid = submit(library.c_str());
    listener->runOnce(wuid.c_str());
    EXPECT_EQ(endOf(wuid), WUStateFailed);
    Owned<IPropertyTree> tree(Owned<IConstWorkUnit>(pilk->attachWorkunit(wuid.c_str()))->getTree());
    EXPECT_NE(xmlOf(tree).find("Too many active queries"), std::string::npos) << xmlOf(tree);
    EXPECT_EQ(errorOf([&] { listener->runOnce("W20010101-000000"); }),
              "1424: Failed to open workunit W20010101-000000");
}

} // namespace
