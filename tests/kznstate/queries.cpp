// Queries that are served while what is published changes.
#include "kzn/kzn/packetheader.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznplan/logger.h"
#include "kzn/kznplan/querydll.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznqueue/queue.h"
#include "kzn/kznstate/package.h"
#include "kzn/kznstate/packageset.h"
#include "kzn/kznstate/reloadqueue.h"
#include "kzn/kznstate/replacedagents.h"
#include "kzn/kznstate/servedversions.h"
#include "kzn/kznstate/sharedquery.h"
#include "kzn/kznstate/versionchoice.h"
#include "launcher/checkpackages.h"
#include "launcher/servingnodes.h"
#include "platform/loader/dllentry.h"
#include "platform/loader/publish.h"
#include "platform/loader/resources.h"
#include "platform/observe/health.h"
#include "platform/store/nodegroup.h"
#include "platform/udp/transport.h"
#include "platform/workunit/queryregistry.h"
#include "tests/kit/published.h"
#include "tests/kznpilk/node.h"

#include <algorithm>
#include <array>
#include <atomic>

namespace fs = std::filesystem;
using testing::AllOf;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

class Served : public NodeTest
{
protected:
    Served()
    {
        allQuerySetNames.clear();
        allQuerySetNames.append("sales");
        allQuerySetNames.append("tests");
        preloadOnceData = true;
    }
    ~Served() override { globalPackageSetManager.clear(); }

    void start()
    {
        globalPackageSetManager.take(createQuirnPackageSetManager(nullptr));
        globalPackageSetManager->load();
    }
    void connect()
    {
        Owned<IGroup> servers(createIGroup(".", 7070));
        ASSERT_TRUE(initClientProcess(servers.get(), StoreRoleTool, 5000, false));
    }
    static fs::path builtLibrary(const std::string &query)
    {
        return fs::read_symlink("/proc/self/exe").parent_path().parent_path() / "lib" / ("lib" + query + ".so");
    }
    /// Each version is a library of its own. Returns its name.
    std::string publish(const char *querySet, const char *id, unsigned version = 0, const char *query = "people")
    {
        const fs::path built = builtLibrary(query), own = fs::path(directory) / built.filename();
        fs::copy_file(built, own, fs::copy_options::overwrite_existing);
        std::ofstream(own, std::ios::app) << std::string(version, '\0');
        StringBuffer installed;
        return publishLibrary(installed, own.c_str(), querySet, id, "tester").text();
    }
    /// As the store holds it after an update
    void registerOldLibrary(const char *name)
    {
        std::string content = readFile(builtLibrary("people"));
        const std::string interface = ownInterface();
        content.replace(content.find(interface), interface.size(), interface.size(), '0');
        const std::string path = std::string(directory) + "/" + name;
        std::ofstream(path) << content;
        queryDllServer().registerDll(name, "query", path.c_str());
    }
    void change(const char *querySet, const std::function<void(IPropertyTree &)> &edit)
    {
        std::string path = std::string("QuerySets/QuerySet[@id='") + querySet + "']";
        Owned<IRemoteConnection> connection(querySDS().connect(path.c_str(), 0, StoreModeWrite, 5000));
        edit(*connection->queryTree());
        connection->commit();
    }
    /// One channel, with a copy on another node
    static void shareAgents()
    {
        localAgent = false;
        SocketEndpoint self, other;
        self.set("127.0.0.1:9876");
        other.set("127.0.0.2:9876");
        createStaticTopology({{QuirnEndpointInfo::QuirnServer, 0, self, 0},
                              {QuirnEndpointInfo::QuirnServer, 0, other, 0},
                              {QuirnEndpointInfo::QuirnAgent, 1, self, 0},
                              {QuirnEndpointInfo::QuirnAgent, 1, other, 1}},
                             0);
    }
    static NodeRecord ownRecord() { return readNodeRecords(quirnName.text())["127.0.0.1"]; }
    /// As the other node does
    static void follow(const QueryVersions &besides = {})
    {
        changeNodeRecords(quirnName.text(), [&](NodeRecords &nodes) {
            NodeRecord &node = nodes["127.0.0.2"];
            node.session = querySessionManager().queryOwnSession();
            node.isShared = true;
            node.layout = getClusterLayout();
            node.channels = {1};
            node.has = nodes["127.0.0.1"].has;
            for (hash64_t version : besides)
                node.has.erase(version);
        });
    }
    Owned<IQueryFactory> find(const char *id, const char *querySet = "")
    {
        answered = StringBuffer(querySet);
        return Owned<IQueryFactory>(globalPackageSetManager->getQuery(id, &answered, nullptr, logctx));
    }
    std::string libraryOf(const char *id)
    {
        Owned<IQueryFactory> query = find(id);
        return !query ? "" : query->suspended() ? "suspended" : query->queryDll()->queryName();
    }

    static std::string calledBy(const IQueryFactory &query, const char *library = "teller")
    {
        return Owned<IQueryFactory>(query.lookupLibrary(library, 3))->queryDll()->queryName();
    }
    /// Why the published version of the query is not served
    static std::string hindranceOf(const char *id)
    {
        const Owned<const CQuirnPackageSetWatcher> served(globalPackageSetManager->getConfiguration());
        for (const NodeRecord::Behind &behind : served->queryBehind())
            if (behind.query == id)
                return behind.reason;
        return "";
    }
    std::string calledBy(const char *id)
    {
        const Owned<IQueryFactory> query = find(id);
        return query->suspended() ? "" : calledBy(*query);
    }

    StringContextLogger logctx;
    StringBuffer answered;
};

/// Lets runs ask agents.
struct Agents
{
    Agents()
    {
        queryReplacedAgents().open();
        QOQ = createOutputQueueManager(1, false);
        QOQ->start();
    }
    ~Agents()
    {
        globalPackageSetManager.clear();
        awaitOnceRuns();
        QOQ->stop();
        QOQ->join();
        QOQ->Release();
        QOQ = nullptr;
        queryReplacedAgents().close();
    }
};

} // namespace

TEST_F(Served, FindsQueriesByNameAliasAndTarget)
{
    connect();
    std::string library = publish("sales", "people");
    publish("tests", "People");
    publish("tests", "only.3");
    registerOldLibrary("libold.so");
    change("sales", [](IPropertyTree &set) {
        for (const char *xml : {"<Alias name='folk' id='PEOPLE'/>", "<Alias name='lost' id='nobody'/>",
                                "<Query id='broken' dll='libnone.so'/>", "<Query id='old' dll='libold.so'/>",
                                "<Query dll='libnone.so'/>"})
            set.addChild(nullptr, createPTreeFromXMLString(xml));
    });
    start();
    struct Case
    {
        const char *id, *target, *answered;
    };
    for (Case c : {Case{"people", "", "sales"},
                   {"PEOPLE", "tests", "tests"},
                   {"Folk", "", "sales"},
                   {"only.3", "", "tests"},
                   {"folk", "tests", nullptr},
                   {"lost", "", nullptr},
                   {"only", "", nullptr}}) {
        Owned<IQueryFactory> query = find(c.id, c.target);
        EXPECT_EQ(bool(query), c.answered != nullptr) << c.id;
        if (c.answered) {
            EXPECT_STREQ(answered.text(), c.answered);
        }
    }
    EXPECT_EQ(libraryOf("folk"), library);
    EXPECT_THAT(errorOf([&] { find("broken")->checkSuspended(); }), HasSubstr("libnone.so"));
    EXPECT_THAT(errorOf([&] { find("old")->checkSuspended(); }),
                HasSubstr("libold.so was built for another version of Quirn"));
    EXPECT_EQ(errorOf([&] { find("people", "Sales"); }), "1465: Target Sales not found");
    EXPECT_EQ(errorOf([&] { globalPackageSetManager->lookupLibrary("nobody", 0); }),
              "1456: No library available for nobody");
    EXPECT_EQ(errorOf([&] { globalPackageSetManager->lookupLibrary("people", 0); }),
              "1456: The query resolved by people is not a library");

    IArrayOf<IQueryFactory> agents;
    Owned<IQueryFactory> server(globalPackageSetManager->getQuery("people", nullptr, &agents, logctx));
    ASSERT_EQ(agents.length(), 1u);
    EXPECT_EQ(agents.item(0)->queryHash(), server->queryHash());
}

TEST_F(Served, FollowsChangesWhileCallersNeverStopAsking)
{
    connect();
    std::string first = publish("sales", "people");
    publish("sales", "other");
    start();
    std::atomic<bool> done{false};
    std::atomic<unsigned> asked{0}, failed{0};
    std::vector<std::thread> callers;
    for (int i = 0; i < 4; ++i)
        callers.emplace_back([&] {
            for (; !done; ++asked) {
                StringBuffer querySet;
                Owned<QueryUse> use(globalPackageSetManager->getQueryUse("people", querySet));
                if (!use || use->object->suspended() || !use->object->lookupGraphActivities("graph1"))
                    ++failed;
            }
        });

    Owned<IQueryFactory> other = find("other");
    std::string second = publish("sales", "people", 1);
    EXPECT_NE(first, second);
    EXPECT_TRUE(soon([&] { return libraryOf("people") == second; })) << "replaced";
    publish("sales", "new");
    EXPECT_TRUE(soon([&] { return find("new"); })) << "published";
    EXPECT_EQ(find("other").get(), other.get()) << "what has not changed is not loaded again";
    change("sales", [](IPropertyTree &set) { set.findChild("Query", "@id", "new")->writeBool("@suspended", true); });
    EXPECT_TRUE(soon([&] { return libraryOf("new") == "suspended"; }));
    change("sales", [](IPropertyTree &set) { set.removeChild(set.findChild("Query", "@id", "new")); });
    EXPECT_TRUE(soon([&] { return !find("new"); })) << "removed";

    write("PackageMaps/PackageMap[@id='maps']",
          "<PackageMap><Package id='people'><Environment id='where' val='here'/></Package></PackageMap>");
    write("PackageSets",
          "<PackageSets><PackageSet process='test*'><PackageMap id='maps' querySet='sales'/></PackageSet>"
          "<PackageSet process='elsewhere'><PackageMap id='none'/></PackageSet></PackageSets>");
    auto where = [&] {
        Owned<IQueryFactory> query = find("people");
        const char *value = query->queryPackage().queryEnv("where");
        return std::string(value ? value : "");
    };
    EXPECT_TRUE(soon([&] { return where() == "here"; })) << "package set";
    write("PackageMaps/PackageMap[@id='maps']",
          "<PackageMap><Package id='people'><Environment id='where' val='there'/></Package></PackageMap>");
    EXPECT_TRUE(soon([&] { return where() == "there"; })) << "package map";

    done = true;
    for (std::thread &caller : callers)
        caller.join();
    EXPECT_GT(asked, 1000u);
    EXPECT_EQ(failed, 0u);
}

TEST(VersionChoice, KeepsWhatWorksAndSaysWhy)
{
    using enum VersionChoice::Served;
    using enum VersionChoice::Told;
    for (const PublishedState state : {PublishedState::failed, PublishedState::valuesFailed, PublishedState::hindered,
                                       PublishedState::lacksValues, PublishedState::ready}) {
        SCOPED_TRACE(int(state));
        const bool isFailure = state == PublishedState::failed || state == PublishedState::valuesFailed;
        const VersionChoice first = chooseVersion(state, Online::nothing), next = chooseVersion(state, Online::older),
                            same = chooseVersion(state, Online::same);
        EXPECT_EQ(next.served == published, state == PublishedState::ready) << "only then it replaces another version";
        EXPECT_EQ(first.served == published, state != PublishedState::hindered) << "its error is better than none";
        EXPECT_EQ(same.served == published, state != PublishedState::failed) << "a version that was loaded goes on";
        EXPECT_EQ(first.told == nothing, state == PublishedState::ready);
        EXPECT_EQ(next.told == nothing, state == PublishedState::ready);
        EXPECT_EQ(first.told == outage, isFailure);
        EXPECT_EQ(next.told == failure, isFailure);
        EXPECT_EQ(same.told, isFailure ? failure : nothing);
    }
}

TEST_F(Served, NothingIsPublishedForNodesThatCouldNotLoadIt)
{
    connect();
    publish("sales", "people");
    start();
    const auto refusal = [](const char *querySet) {
        return errorOf([querySet] { ServingNodes(*topology, querySet).checkInterface(); });
    };
    EXPECT_EQ(refusal("sales"), "");
    changeNodeRecords(quirnName.text(), [](NodeRecords &nodes) {
        for (auto &[address, node] : nodes)
            node.interface = std::string(libraryInterface) + "0.9.9";
    });
    EXPECT_EQ(refusal("sales"), "1411: Nothing was published: the nodes that serve sales run another version of Quirn. "
                                "Restart them with this version first");
    EXPECT_EQ(refusal("elsewhere"), "");
}

TEST_F(Served, SeveralQueriesWithOneIdSurviveReloads)
{
    connect();
    publish("sales", "people");
    change("sales", [](IPropertyTree &set) {
        Owned<IPropertyTree> twin(copyPTree(set.findChild("Query", "@id", "people")));
        twin->setAttribute("@id", "PEOPLE");
        set.addChild(nullptr, twin.detach());
    });
    start();
    for (const char *added : {"second", "third"}) {
        publish("sales", added);
        EXPECT_TRUE(soon([&] { return find(added); }));
        EXPECT_TRUE(find("people"));
    }
}

TEST_F(Served, QueriesWaitForTheirLibrariesAndChangeWithThem)
{
    connect();
    queryReplacedAgents().open();
    publish("sales", "people");
    publish("sales", "asker", 0, "asker");
    start();
    EXPECT_THAT(errorOf([&] { find("asker")->checkSuspended(); }), HasSubstr("No library available for teller"));
    const std::string first = publish("sales", "teller", 0, "teller");
    EXPECT_TRUE(soon([&] { return calledBy("asker") == first; }));
    globalPackageSetManager.clear();
    start();
    EXPECT_EQ(calledBy("asker"), first) << "at the first start";

    const Owned<IQueryFactory> inUse = find("asker");
    const std::string second = publish("sales", "teller", 1, "teller");
    EXPECT_TRUE(soon([&] { return calledBy("asker") == second; }));
    EXPECT_EQ(calledBy(*inUse), first) << "by runs that began before";
    EXPECT_EQ(inUse->queryHash(), find("asker")->queryHash()) << "its agents have not changed";

    // Without a library that fits, the query goes on with the one that it had.
    publish("sales", "teller", 2, "people");
    EXPECT_TRUE(soon([&] { return !find("teller")->isQueryLibrary(); }));
    EXPECT_EQ(calledBy("asker"), second);
    EXPECT_THAT(hindranceOf("asker"), HasSubstr("The query resolved by teller is not a library"));
    globalPackageSetManager.clear();
    start();
    EXPECT_EQ(calledBy("asker"), second) << "after a restart, too";
    unpublishQueries("sales", {"teller"});
    EXPECT_TRUE(soon([&] { return !find("teller"); }));
    EXPECT_EQ(calledBy("asker"), second);
    queryReplacedAgents().close();
}

TEST_F(Served, QueriesCallTheLibraryOfTheirOwnQuerySet)
{
    connect();
    const std::string ofSales = publish("sales", "teller", 1, "teller");
    const std::string ofTests = publish("tests", "teller", 2, "teller");
    for (const char *querySet : {"sales", "tests"})
        publish(querySet, "asker", 0, "asker");
    start();
    EXPECT_EQ(calledBy(*find("asker", "sales")), ofSales);
    EXPECT_EQ(calledBy(*find("asker", "tests")), ofTests);
    unpublishQueries("tests", {"teller"});
    publish("tests", "asker", 1, "asker");
    EXPECT_TRUE(soon([&] { return calledBy(*find("asker", "tests")) == ofSales; })) << "if it has none";
}

TEST_F(Served, LibrariesCallOthersButNotThemselves)
{
    connect();
    publish("sales", "asker", 0, "asker");
    publish("sales", "teller", 0, "relay");
    const std::string last = publish("sales", "next", 0, "teller");
    start();
    const Owned<IQueryFactory> asker = find("asker");
    EXPECT_EQ(calledBy(*Owned<IQueryFactory>(asker->lookupLibrary("teller", 3)), "next"), last);
    publish("sales", "next", 0, "relay");
    EXPECT_TRUE(soon([&] { return hindranceOf("next") != ""; }));
    EXPECT_THAT(hindranceOf("next"), HasSubstr("The library next calls itself"));
    EXPECT_EQ(find("asker").get(), asker.get());
}

TEST_F(Served, AStateFileThatCannotBeWrittenStopsNothing)
{
    connect();
    std::string first = publish("sales", "people");
    fs::create_directories(stateFile() + ".new");
    start();
    EXPECT_EQ(libraryOf("people"), first);
    globalPackageSetManager->requestReload(true, false, false);
}

TEST_F(Served, ABrokenPackageMapLeavesTheOneBeforeInForce)
{
    connect();
    publish("sales", "people");
    write("PackageMaps/PackageMap[@id='maps']",
          "<PackageMap><Package id='people'><Environment id='where' val='here'/></Package></PackageMap>");
    write("PackageSets",
          "<PackageSets><PackageSet><PackageMap id='maps' querySet='sales'/></PackageSet></PackageSets>");
    start();
    auto where = [&] {
        Owned<IQueryFactory> query = find("people");
        const char *value = query->queryPackage().queryEnv("where");
        return std::string(value ? value : "");
    };
    EXPECT_EQ(where(), "here");
    write("PackageMaps/PackageMap[@id='maps']",
          "<PackageMap><Package id='people'><Base id='none'/></Package></PackageMap>");
    globalPackageSetManager->requestReload(true, false, false);
    EXPECT_EQ(where(), "here");
    publish("sales", "second");
    EXPECT_TRUE(soon([&] { return find("second"); })) << "its queries go on changing";
    for (bool hasState : {true, false}) {
        globalPackageSetManager.clear();
        releaseQuirnStateCache();
        if (!hasState)
            fs::remove_all(libraries());
        start();
        if (hasState)
            EXPECT_EQ(where(), "here") << "as on the nodes that were not restarted";
        else
            EXPECT_THAT(errorOf([&] { find("people")->checkSuspended(); }), HasSubstr("base package none not found"));
    }
    write("PackageMaps/PackageMap[@id='maps']",
          "<PackageMap><Package id='people'><Environment id='where' val='there'/></Package></PackageMap>");
    EXPECT_TRUE(soon([&] { return where() == "there"; }));
}

TEST_F(Served, AReloadTriesWhatFailedAgain)
{
    connect();
    std::string library = publish("sales", "people");
    fs::path published = directory + "/" + library;
    fs::rename(published, directory + "/away");
    start();
    EXPECT_EQ(libraryOf("people"), "suspended");
    fs::rename(directory + "/away", published);
    globalPackageSetManager->requestReload(true, false, false);
    EXPECT_EQ(libraryOf("people"), library);
}

TEST_F(Served, OneMapServesTwoQuerySetsWithTheirOwnQueries)
{
    connect();
    publish("sales", "people");
    publish("tests", "checks");
    write("PackageMaps/PackageMap[@id='maps']", "<PackageMap/>");
    write("PackageSets", "<PackageSets><PackageSet><PackageMap id='maps'/></PackageSet></PackageSets>");
    start();
    EXPECT_EQ(globalPackageSetManager->getActivePackageCount(), 2u);
    for (bool forceRetry : {false, true}) {
        globalPackageSetManager->requestReload(true, forceRetry, false);
        EXPECT_TRUE(find("people", "sales"));
        EXPECT_TRUE(find("checks", "tests"));
        EXPECT_FALSE(find("people", "tests"));
    }
    write("PackageSets", "<PackageSets><PackageSet><PackageMap id='maps' active='false'/></PackageSet></PackageSets>");
    EXPECT_TRUE(soon([&] { return !find("people"); }));
    EXPECT_EQ(globalPackageSetManager->getActivePackageCount(), 0u);
}

TEST_F(Served, GoesOnWithoutTheStore)
{
    connect();
    std::string first = publish("sales", "people");
    change("sales", [](IPropertyTree &set) {
        set.addChild(nullptr, createPTreeFromXMLString("<Query id='broken' dll='libnone.so'/>"));
    });
    start();
    const Owned<const CQuirnPackageSetWatcher> served(globalPackageSetManager->getConfiguration());
    fs::rename(storeDirectory(), directory + "/away");
    Owned<IQuirnPilkHelper> pilk(connectToPilk(0));
    ASSERT_TRUE(soon([&] { return !pilk->connected(); }));
    EXPECT_THAT(errorOf([] { globalPackageSetManager->requestReload(true, false, false); }),
                HasSubstr("The cluster store does not answer"))
        << "it cannot try the broken query again";
    EXPECT_EQ(Owned<const CQuirnPackageSetWatcher>(globalPackageSetManager->getConfiguration()).get(), served.get());
    EXPECT_EQ(libraryOf("people"), first);

    globalPackageSetManager.clear(); // a node that starts now
    pilk.clear();
    releaseQuirnStateCache();
    start();
    EXPECT_EQ(libraryOf("people"), first);

    fs::rename(directory + "/away", storeDirectory());
    pilk.take(connectToPilk(0));
    ASSERT_TRUE(soon([&] { return pilk->connected(); }));
    std::string second = publish("sales", "people", 2);
    EXPECT_TRUE(soon([&] { return libraryOf("people") == second; }));
}

TEST_F(Served, WhatWorksGoesOnUntilTheNewCanBeHad)
{
    connect();
    const std::string first = publish("sales", "people");
    start();
    const ServingNodes nodes(*topology, "sales");
    auto setLibrary = [&](const char *name) {
        change("sales",
               [=](IPropertyTree &set) { set.findChild("Query", "@id", "people")->setAttribute("@dll", name); });
    };
    setLibrary("libnone.so");
    auto lastChange = [] {
        MemoryBuffer tree;
        uint64_t change = 0;
        getStoreBackend()->read(registryEntry("sales").c_str(), tree, change);
        return change;
    };
    auto isTold = [] {
        const NodeRecords records = readNodeRecords(quirnName.text());
        const auto &behind = records.begin()->second.behind;
        return behind.size() == 1 && behind[0].isFailure && behind[0].reason.find("libnone.so") != std::string::npos;
    };
    EXPECT_TRUE(soon(isTold));
    EXPECT_EQ(libraryOf("people"), first);
    EXPECT_EQ(errorOf([&] { nodes.waitUntilServed(lastChange(), {"other"}); }), "")
        << "a faulty one holds up no others";
    const std::string second = publish("sales", "people", 1);
    EXPECT_EQ(errorOf([&] { nodes.waitUntilServed(lastChange(), {"people"}); }), "");
    EXPECT_EQ(libraryOf("people"), second);
}

TEST_F(Served, APackageMapIsServedEvenIfAQueryIsSuspended)
{
    connect();
    publish("sales", "people");
    change("sales", [](IPropertyTree &set) {
        set.addChild(nullptr, createPTreeFromXMLString("<Query id='broken' dll='libnone.so'/>"));
    });
    start();
    Owned<IPropertyTree> map(createPTreeFromXMLString("<PackageMap><Package id='people'/></PackageMap>"));
    const uint64_t published = publishPackageMap(*map, "sales", "maps");
    EXPECT_THAT(ServingNodes(*topology, "sales").waitUntilServed(published, {}), HasSubstr("broken: "));
}

TEST_F(Served, ANodeWithOneLibraryReloadsIt)
{
    connect();
    queryReplacedAgents().open();
    oneShotQuirn = true;
    const std::string library = builtLibrary("people");
    allowDllPath(library.c_str());
    globalPackageSetManager.take(createQuirnPackageSetManager(createQueryDll(library.c_str())));
    globalPackageSetManager->load();
    for (bool incremental : {false, true, false, false}) {
        globalPackageSetManager->requestReload(true, false, incremental);
        EXPECT_THAT(libraryOf("quirn"), HasSubstr("libpeople.so"));
    }
    EXPECT_LE(queryReplacedAgents().getAll().size(), 1u) << "earlier ones are released";
    queryReplacedAgents().close();
    oneShotQuirn = false;
}

TEST_F(Served, AgentsKeepAVersionWhileARunNeedsIt)
{
    connect();
    publish("sales", "people");
    queryReplacedAgents().open();
    start();
    Owned<QueryUse> used(globalPackageSetManager->getQueryUse("people", answered));
    const hash64_t version = used->object->queryHash();
    const std::string second = publish("sales", "people", 1);
    EXPECT_TRUE(soon([&] { return libraryOf("people") == second; }));
    auto isThere = [&] {
        globalPackageSetManager->requestReload(true, false, false);
        return bool(Owned<IQueryFactory>(getQueryFactory(version, 1)));
    };
    EXPECT_TRUE(isThere());
    used.clear();
    EXPECT_TRUE(soon([&] { return !isThere(); }));
    queryReplacedAgents().close();
}

/// Its agents have the library, too, because of what the runs share.
TEST_F(Served, ReplacedVersionsAreReleasedTogetherWithTheirLibraries)
{
    preloadOnceData = false;
    connect();
    publish("sales", "teller", 1, "teller");
    publish("sales", "keeper", 0, "keeper");
    queryReplacedAgents().open();
    start();
    const std::array<hash64_t, 2> before{find("keeper")->queryHash(), find("teller")->queryHash()};
    const std::string second = publish("sales", "teller", 2, "teller");
    EXPECT_TRUE(soon([&] {
        globalPackageSetManager->requestReload(true, false, false);
        return calledBy("keeper") == second && std::none_of(before.begin(), before.end(), [](hash64_t version) {
                   return bool(Owned<IQueryFactory>(getQueryFactory(version, 1)));
               });
    }));
    queryReplacedAgents().close();
}

TEST_F(Served, AVersionIsServedWhenTheAgentsOfAllNodesHaveIt)
{
    connect();
    shareAgents();
    const std::string first = publish("sales", "people");
    start();
    follow();
    const std::string second = publish("sales", "people", 1);
    EXPECT_TRUE(soon([] { return !readNodeRecords(quirnName.text())["127.0.0.1"].behind.empty(); }));
    EXPECT_EQ(libraryOf("people"), first);
    follow();
    EXPECT_TRUE(soon([&] { return libraryOf("people") == second; }));
}

/// Other nodes must not take a version either, as long as this node's agents lack the values.
TEST_F(Served, AVersionIsServedAndReportedWhenItHasTheValuesThatItsRunsShare)
{
    Agents agents;
    const std::string thought = directory + "/thought";
    setenv("QUIRN_TEST_THOUGHT", thought.c_str(), 1);
    std::ofstream(thought) << "yes";
    connect();
    shareAgents();
    const std::string first = publish("sales", "thinker", 0, "thinker");
    start();
    globalPackageSetManager->preloadOnce();
    follow();
    const hash64_t firstVersion = find("thinker")->queryHash();

    std::ofstream{thought}; // nothing
    const std::string second = publish("sales", "thinker", 1, "thinker");
    auto isBehind = [](bool isFailure) {
        const auto behind = ownRecord().behind;
        return !behind.empty() && behind[0].isFailure == isFailure;
    };
    EXPECT_TRUE(soon([&] { return isBehind(false); }));
    std::ofstream(thought) << "no";
    EXPECT_TRUE(soon([&] { return isBehind(true); }));
    const NodeRecord before = ownRecord();
    EXPECT_EQ(before.behind[0].reason, "no idea");
    EXPECT_EQ(libraryOf("thinker"), first);
    std::ofstream(thought) << "yes";
    EXPECT_TRUE(soon([&] {
        follow();
        return libraryOf("thinker") == second;
    }));
    const hash64_t secondVersion = find("thinker")->queryHash();
    EXPECT_TRUE(before.has.count(firstVersion) && !before.has.count(secondVersion));
    EXPECT_TRUE(ownRecord().has.count(secondVersion));
}

TEST_F(Served, NothingElseWaitsForValuesThatAreNeverComplete)
{
    Agents agents;
    const std::string thought = directory + "/thought";
    setenv("QUIRN_TEST_THOUGHT", thought.c_str(), 1);
    connect();
    for (const char *id : {"one", "two", "three"})
        publish("sales", id, 0, "thinker");
    publish("sales", "people");
    start();
    const ElapsedTimer timer;
    globalPackageSetManager->preloadOnce();
    const std::string second = publish("sales", "people", 1);
    EXPECT_TRUE(soon([&] { return libraryOf("people") == second; }));
    EXPECT_LT(timer.elapsedMs(), 5000u);
    std::ofstream(thought) << "yes"; // ends them after all
}

TEST_F(Served, AQueryChangesWhenTheAgentsOfAllNodesHaveItsLibrary)
{
    connect();
    shareAgents();
    const std::string first = publish("sales", "teller", 1, "teller");
    publish("sales", "asker", 0, "asker");
    start();
    follow();
    const std::string second = publish("sales", "teller", 2, "teller");
    EXPECT_TRUE(soon([] { return ownRecord().behind.size() == 2; })) << "the query itself is the same";
    EXPECT_EQ(calledBy("asker"), first);
    follow();
    EXPECT_TRUE(soon([&] { return calledBy("asker") == second; }));
}

/// The query is the same with each version of its library, so the other nodes may go on asking these agents.
TEST_F(Served, AQueryStaysWithItsAgentsWhileVersionsOfItsLibraryOvertakeEachOther)
{
    Agents agents;
    const std::string thought = directory + "/thought";
    setenv("QUIRN_TEST_THOUGHT", thought.c_str(), 1);
    std::ofstream(thought) << "yes";
    connect();
    shareAgents();
    publish("sales", "teller", 1, "adviser");
    publish("sales", "asker", 0, "asker");
    start();
    globalPackageSetManager->preloadOnce();
    follow();
    const hash64_t asker = find("asker")->queryHash();
    std::ofstream{thought}; // nothing
    for (unsigned version : {2, 3}) {
        const uint64_t before = ownRecord().loadedChange;
        publish("sales", "teller", version, "adviser");
        EXPECT_TRUE(soon([&] { return ownRecord().loadedChange > before; }));
        EXPECT_TRUE(ownRecord().has.count(asker)) << version;
    }
    std::ofstream(thought) << "yes";
}

TEST_F(Served, ASuspendedQueryStaysKnownUntilAllNodesHaveTheNextVersion)
{
    connect();
    shareAgents();
    fs::remove(directory + "/" + publish("sales", "people"));
    start();
    follow();
    EXPECT_EQ(libraryOf("people"), "suspended");
    const std::string second = publish("sales", "people", 1);
    EXPECT_TRUE(soon([] {
        const auto behind = readNodeRecords(quirnName.text())["127.0.0.1"].behind;
        return !behind.empty() && !behind[0].isFailure; // only the other node lacks it
    }));
    EXPECT_EQ(libraryOf("people"), "suspended");
    follow();
    EXPECT_TRUE(soon([&] { return libraryOf("people") == second; }));
}

TEST_F(Served, RecordsOfNodesThatHaveLeftGo)
{
    connect();
    publish("sales", "people");
    const Owned<IQuirnPilkHelper> session(connectToPilk(0)); // which stays the same
    const SessionId there = querySessionManager().queryOwnSession(), gone = 999999;
    const struct
    {
        const char *name;
        bool isShared;
        SessionId session;
        bool staysWhileShared, staysAlone;
    } cases[] = {
        {"127.0.0.2", true, gone, true, true}, // a machine of the list that is down
        {"127.0.0.3", true, there, true, true},      {"127.0.0.4", true, gone, false, false},
        {"127.0.0.2:9876", false, gone, true, true}, {"127.0.0.5:9876", false, there, true, true},
        {"127.0.0.1", true, gone, true, false}, // this node, before it answered by itself
    };
    for (bool isAlone : {false, true}) {
        shareAgents();
        localAgent = isAlone;
        start();
        changeNodeRecords(quirnName.text(), [&](NodeRecords &nodes) {
            for (const auto &one : cases) {
                nodes[one.name].isShared = one.isShared;
                nodes[one.name].session = one.session;
            }
        });
        globalPackageSetManager->requestReload(true, false, false);
        const NodeRecords nodes = readNodeRecords(quirnName.text());
        for (const auto &one : cases)
            EXPECT_EQ(nodes.count(one.name), isAlone ? one.staysAlone : one.staysWhileShared) << one.name << isAlone;
        globalPackageSetManager.clear();
    }
}

/// They may come back with what was published before.
TEST_F(Served, NodesThatAreDownCountForPublishers)
{
    connect();
    publish("sales", "people");
    start();
    changeNodeRecords(quirnName.text(), [](NodeRecords &nodes) {
        NodeRecord &node = nodes["127.0.0.2:9876"]; // it answered by itself
        node.querySets = {"sales"};
        node.behind = {{"sales", "people", "no data", true, true}};
    });
    EXPECT_TRUE(ServingNodes(*topology, "sales").haveSuspended("people"));
}

TEST_F(Served, LibrariesAreNotRemovedWhileAnotherQuerySetNeedsThem)
{
    connect();
    publish("shared", "teller", 0, "teller");
    publish("sales", "asker", 0, "asker");
    const auto remove = [] { return errorOf([] { checkAreNotCalled("shared", {"teller"}); }); };
    EXPECT_THAT(remove(), HasSubstr("teller is not removed, because the query sales/asker calls it"));
    publish("elsewhere", "teller", 0, "teller");
    EXPECT_EQ(remove(), "");
}

TEST_F(Served, ANodeThatDiffersFromTheOthersSaysSo)
{
    connect();
    shareAgents();
    const std::string first = publish("sales", "people");
    start();
    follow();
    auto changeOther = [](const std::function<void(NodeRecord &)> &edit) {
        changeNodeRecords(quirnName.text(), [&](NodeRecords &nodes) {
            nodes["127.0.0.2"].querySets = {"sales"};
            edit(nodes["127.0.0.2"]);
            nodes["127.0.0.3"] = nodes["127.0.0.2"];
        });
        globalPackageSetManager->requestReload(true, false, false);
    };
    auto health = [] {
        StringBuffer reasons;
        return std::string(HealthReason::getAll(reasons).text());
    };
    changeOther([](NodeRecord &node) { node.layout = getClusterLayout() + 3; });
    EXPECT_THAT(health(), HasSubstr("spread over 1 channel here, but over 4 channels there. Give all nodes the same"));
    changeOther([](NodeRecord &node) { node.layout = getClusterLayout(); });
    EXPECT_EQ(health(), "");

    change("sales",
           [](IPropertyTree &set) { set.findChild("Query", "@id", "people")->setAttribute("@dll", "libno.so"); });
    changeOther([](NodeRecord &node) { node.behind = {{"sales", "people", "libno.so", true}}; });
    EXPECT_EQ(health(), "") << "nobody can load it";
    changeOther([](NodeRecord &node) {
        node.behind.clear();
        node.servedChange = findLastPublished();
    });
    EXPECT_THAT(health(), AllOf(HasSubstr("cannot load what others serve: people: "), HasSubstr("copy them")));
    changeOther([](NodeRecord &node) { node.layout = getClusterLayout() + 3; });
    EXPECT_THAT(health(), Not(HasSubstr("cannot load"))) << "those may be out of service themselves";
    changeOther([](NodeRecord &node) {
        node.layout = getClusterLayout();
        node.channels = {2};
    });
    EXPECT_THAT(health(), HasSubstr("The list of machines has another order here than on 127.0.0.2."));
    changeOther([](NodeRecord &node) { node.behind = {{"sales", "others", "gone", true}}; });
    EXPECT_EQ(health(), "") << "all lack something, and somebody has to serve";
    changeOther([](NodeRecord &node) { node.behind.clear(); });
    EXPECT_EQ(libraryOf("people"), first);
    publish("sales", "people");
    EXPECT_TRUE(soon([&] {
        follow();
        return health().empty();
    }));
}

TEST_F(Served, ANodeThatAsksTheWrongMachinesSaysSo)
{
    connect();
    localAgent = false;
    numChannels = 2;
    SocketEndpoint self, other;
    self.set("127.0.0.1:9876");
    other.set("127.0.0.2:9876");
    createStaticTopology({{QuirnEndpointInfo::QuirnAgent, 1, self, 0},
                          {QuirnEndpointInfo::QuirnAgent, 1, other, 1},
                          {QuirnEndpointInfo::QuirnAgent, 2, other, 0}},
                         0);
    struct
    {
        std::set<unsigned> ofOther, ofThird;
        const char *expected;
    } cases[] = {
        {{2}, {1}, ""}, // this node, which has just started, serves channel 1 itself
        {{1}, {2}, "it asks 127.0.0.2 about channel 2, which 127.0.0.3 serves. Give all nodes the same"},
        {{2}, {2}, ""}, // the third machine has just been added
        {{1}, {1}, ""}, // no other list would be better
    };
    for (const auto &one : cases) {
        changeNodeRecords(quirnName.text(), [&](NodeRecords &nodes) {
            NodeRecord &node = nodes["127.0.0.2"];
            node.session = querySessionManager().queryOwnSession();
            node.isShared = true;
            node.layout = getClusterLayout();
            nodes["127.0.0.3"] = node;
            node.channels = one.ofOther;
            nodes["127.0.0.3"].channels = one.ofThird;
        });
        if (globalPackageSetManager)
            globalPackageSetManager->requestReload(true, false, false);
        else
            start();
        StringBuffer reasons;
        HealthReason::getAll(reasons);
        if (*one.expected)
            EXPECT_THAT(reasons.text(), HasSubstr(one.expected));
        else
            EXPECT_THAT(reasons.text(), Not(HasSubstr("This node does not fit")));
    }
}

TEST_F(Served, AClusterThatIsAwayHoldsUpNoOther)
{
    connect();
    publish("sales", "people");
    start();
    changeNodeRecords("another", [](NodeRecords &nodes) {
        nodes["127.0.0.9"].isShared = true;
        nodes["127.0.0.9"].querySets = {"sales"};
    });
    globalPackageSetManager->requestReload(true, false, false);
    EXPECT_EQ(errorOf([] { ServingNodes(*topology, "sales").waitUntilServed(findLastPublished(), {}); }), "");
}

TEST_F(Served, NodesOfTheConfigurationAreNamedIfTheyAreNotThere)
{
    connect();
    publish("sales", "people");
    topology->setAttribute("@querySets", "sales");
    for (const char *address : {"127.0.0.1", "192.0.2.1"})
        topology->addChild("QuirnServerProcess", createPTree("QuirnServerProcess"))
            ->setAttribute("@netAddress", address);
    bool mayOthersPublish = false;
    const auto wait = [&](const char *querySet) {
        mayOthersPublish = false;
        return errorOf([&] {
            ServingNodes(*topology, querySet)
                .waitUntilServed(
                    findLastPublished(), {}, [&] { mayOthersPublish = true; }, 1000);
        });
    };
    EXPECT_EQ(wait("sales"), "") << "nobody has started the cluster yet";
    start();
    globalPackageSetManager->requestReload(true, false, false);
    EXPECT_THAT(wait("sales"), AllOf(HasSubstr("node 192.0.2.1: "), testing::Not(HasSubstr("127.0.0.1"))));
    EXPECT_TRUE(mayOthersPublish) << "nobody else has to wait for a node that is away";
    topology->setAttribute("@querySets", "others");
    EXPECT_EQ(wait("sales"), "");
}

TEST_F(Served, ANodeThatWasKilledHasAllThatItHadTold)
{
    connect();
    shareAgents();
    queryReplacedAgents().open();
    const std::string held = publish("sales", "people");
    publish("sales", "others");
    start();
    follow();
    const QueryVersions before = ownRecord().has;
    publish("sales", "people", 1);
    EXPECT_TRUE(soon([&] { return ownRecord().has.size() > before.size(); }));
    QueryVersions tooNew = ownRecord().has;
    std::erase_if(tooNew, [&](hash64_t version) { return before.count(version); });
    const std::string taken = publish("sales", "others", 2);
    EXPECT_TRUE(soon([&] {
        follow(tooNew);
        return libraryOf("others") == taken;
    }));
    const QueryVersions told = ownRecord().needs;
    for (bool isStoreThere : {true, false}) {
        globalPackageSetManager.clear();
        queryReplacedAgents().close();
        releaseQuirnStateCache();
        if (!isStoreThere) {
            closedownClientProcess();
            fs::rename(storeDirectory(), directory + "/away");
        }
        queryReplacedAgents().open();
        start();
        EXPECT_EQ(libraryOf("people"), held) << isStoreThere;
        EXPECT_EQ(libraryOf("others"), taken) << isStoreThere;
        for (hash64_t version : told)
            EXPECT_TRUE(Owned<IQueryFactory>(getQueryFactory(version, 1))) << isStoreThere;
    }
    queryReplacedAgents().close();
}

TEST_F(Served, AgentsLoadLaterWhatOthersServeMeanwhile)
{
    connect();
    shareAgents();
    queryReplacedAgents().open();
    agentQueryReleaseDelaySeconds = 60;
    publish("sales", "people");
    start();
    follow();
    const std::string missed = publish("elsewhere", "people", 1);
    const fs::path obstacle = libraries() + missed + ".fetch-" + std::to_string(getpid());
    fs::create_directories(obstacle / "full");
    publish("sales", "people", 1);
    EXPECT_TRUE(soon([] { return !ownRecord().behind.empty(); }));
    const std::string latest = publish("sales", "people", 2);
    follow();
    EXPECT_TRUE(soon([&] {
        follow();
        return libraryOf("people") == latest;
    }));
    const size_t before = ownRecord().has.size();
    changeNodeRecords(quirnName.text(), [](NodeRecords &nodes) { nodes["127.0.0.2"].needs = {1}; });
    fs::remove_all(obstacle);
    EXPECT_TRUE(soon([&] {
        globalPackageSetManager->requestReload(true, false, false);
        return ownRecord().has.size() > before;
    }));
    queryReplacedAgents().close();
}

TEST(Reloads, OnlyARetryWithoutChangesIsNotLogged)
{
    ReloadQueue queue;
    for (bool isChanged : {false, true}) {
        queue.noteFailure();
        queue.endReload();
        if (isChanged)
            queue.request(false, false, false);
        ReloadQueue::Batch batch;
        ASSERT_TRUE(queue.take(batch));
        EXPECT_EQ(batch.retry, Retry::failed);
        EXPECT_EQ(queue.isTraced(), isChanged);
    }
    queue.noteFailure();
    queue.endReload();
    EXPECT_TRUE(queue.awaitWork(1500)) << "what is new does not wait as long as what has failed before";
}

TEST(Reloads, AFailureWhileRequestsAreGatheredIsTriedAgain)
{
    ReloadQueue queue;
    queue.request(false, false, true);
    std::thread other([&] {
        sleepMs(100);
        queue.noteFailure();
    });
    ReloadQueue::Batch batch;
    ASSERT_TRUE(queue.take(batch));
    other.join();
    EXPECT_EQ(batch.retry, Retry::none);
    queue.endReload();
    ASSERT_TRUE(queue.awaitWork(5000));
    ASSERT_TRUE(queue.take(batch));
    EXPECT_EQ(batch.retry, Retry::failed);
}

TEST(Reloads, ABurstIsOneReloadAndWaitersGetItsFailure)
{
    ReloadQueue queue;
    for (int i = 0; i < 10; ++i)
        queue.request(false, false, i != 4);
    ReloadQueue::Batch batch;
    ASSERT_TRUE(queue.take(batch));
    EXPECT_EQ(batch.changes, 10u);
    EXPECT_FALSE(batch.incremental);
    EXPECT_FALSE(queue.isPending());
    queue.finish(batch, nullptr);

    std::string failure, closed;
    std::thread waiter([&] {
        failure = errorOf([&] { queue.request(true, true, false); });
        closed = errorOf([&] { queue.request(true, false, false); });
    });
    ASSERT_TRUE(queue.take(batch));
    EXPECT_EQ(batch.retry, Retry::outdated);
    EXPECT_LT(batch.delayedMs, 500u) << "a burst is awaited that long if nobody waits";
    Owned<IException> error(makeError(1401, "no channels"));
    queue.finish(batch, error.get());
    EXPECT_TRUE(soon([&] { return queue.isPending(); }));
    queue.close();
    waiter.join();
    EXPECT_EQ(failure, "1401: no channels");
    EXPECT_THAT(closed, HasSubstr("shutting down"));
    EXPECT_FALSE(queue.take(batch));
    EXPECT_THAT(errorOf([&] { queue.request(false, true, true); }), HasSubstr("forceRetry"));
}
