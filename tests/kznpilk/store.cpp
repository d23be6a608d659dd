// What a node knows of the cluster store, with and without it.
#include "kzn/kznpilk/packagewatcher.h"
#include "kzn/kznpilk/statsworkunits.h"
#include "platform/core/caught.h"
#include "platform/store/backend.h"
#include "platform/store/catalogue.h"
#include "platform/store/nodegroup.h"
#include "platform/workunit/workunit.h"
#include "tests/kit/scarcity.h"
#include "tests/kznpilk/node.h"

#include <atomic>

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

class Pilk : public NodeTest
{
protected:
    /// A file of one part.
    void publishFile(const char *name, const char *attribute = nullptr, const char *value = nullptr)
    {
        Owned<IFileDescriptor> parts(createFileDescriptor());
        parts->setLogicalName(name);
        parts->setPartCount(1);
        if (attribute)
            parts->queryProperties().setAttribute(attribute, value);
        Owned<IDistributedFile> file(queryDistributedFileDirectory().createFile(parts.get()));
        file->publishAs(name);
    }
    /// Returns what the store says of a file: "found", "missing", or why it cannot tell.
    static std::string find(IQuirnPilkHelper &pilk, const char *name, bool privileged = false)
    {
        bool isFound = false;
        const std::string failure = errorOf([&] {
            isFound = bool(Owned<IDistributedFile>(pilk.resolveLFN(name, true, AccessMode::readRandom, privileged)));
        });
        return !failure.empty() ? failure : isFound ? "found" : "missing";
    }
    /// The same for the answer that was last kept.
    static std::string findKept(IQuirnPilkHelper &pilk, const char *name, bool privileged = false)
    {
        std::string found = "missing";
        const std::string failure = errorOf([&] {
            if (Owned<IDistributedFile> kept{pilk.resolveCachedLFN(name, privileged)})
                found = std::to_string(Owned<IFileDescriptor>(kept->getDescriptor())->countParts()) + " parts";
        });
        return failure.empty() ? found : failure;
    }
};

class Subscriber final : public CInterfaceOf<ISafeSDSSubscription, FindableRefCount>
{
public:
    ISafeSDSSubscription *linkIfAlive() override { return isAliveAndLink() ? this : nullptr; }
    void notify(SubscriptionId id, const char *, int, unsigned, const void *) override
    {
        ++notified;
        reread += id == 0;
    }
    std::atomic<unsigned> notified{0}, reread{0};
};

} // namespace

TEST_F(Pilk, ServesWhatItReadWhileTheStoreIsAway)
{
    const char *names[] = {"sales::people.idx-2", "a b::c%d", "x\xC3\xA9"};
    {
        Owned<IQuirnPilkHelper> pilk(connectToPilk(60000));
        ASSERT_TRUE(pilk->connected());
        write("QuerySets/QuerySet[@id=\"o'neill\"]", "<QuerySet><Query id='q' dll='libq.so'/></QuerySet>");
        write("PackageSets", "<PackageSets><PackageSet id='all'/></PackageSets>");
        for (const char *name : names)
            publishFile(name);
        EXPECT_THAT(xmlOf(Owned<IPropertyTree>(pilk->getQuerySet("o'neill"))), HasSubstr("libq.so"));
        EXPECT_EQ(xmlOf(Owned<IPropertyTree>(pilk->getPackageMap("none"))), "<PackageMap id=\"none\"/>");
        Owned<IPropertyTree>(pilk->getPackageSets()).clear();
        for (const char *name : names)
            EXPECT_EQ(find(*pilk, name), "found") << name;
        EXPECT_EQ(find(*pilk, "sales::nobody"), "missing");
        pilk->commitCache();
    }
    releaseQuirnStateCache();
    fs::rename(storeDirectory(), directory + "/away");

    Owned<IQuirnPilkHelper> pilk(connectToPilk(60000));
    EXPECT_FALSE(pilk->connected());
    EXPECT_FALSE(fs::exists(storeDirectory())) << "an empty store would look like a cluster without queries";
    EXPECT_THAT(xmlOf(Owned<IPropertyTree>(pilk->getQuerySet("o'neill"))), HasSubstr("libq.so"));
    EXPECT_EQ(xmlOf(Owned<IPropertyTree>(pilk->getQuerySet("other"))), "<QuerySet id=\"other\"/>");
    EXPECT_THAT(xmlOf(Owned<IPropertyTree>(pilk->getPackageSets())), HasSubstr("all"));
    for (const char *name : names) {
        EXPECT_THAT(find(*pilk, name), StartsWith("1424"));
        EXPECT_EQ(findKept(*pilk, name), "1 parts");
    }
    EXPECT_EQ(findKept(*pilk, "sales::nobody"), "missing");
    EXPECT_THAT(findKept(*pilk, "sales::new"), StartsWith("1424")) << "nobody has asked for it";
    forgetFilesExcept({names[1]});
    EXPECT_EQ(findKept(*pilk, names[1]), "1 parts");
    EXPECT_THAT(findKept(*pilk, names[0]), StartsWith("1424")) << "no query uses it any more";

    fs::rename(directory + "/away", storeDirectory());
    EXPECT_TRUE(soon([&] { return pilk->connected(); }));
}

TEST_F(Pilk, NoticesThatTheStoreHasGone)
{
    Owned<IQuirnPilkHelper> pilk(connectToPilk(60000));
    write("QuerySets/QuerySet[@id=\"sales\"]", "<QuerySet><Query id='q' dll='libq.so'/></QuerySet>");
    Owned<IPropertyTree>(pilk->getQuerySet("sales")).clear();
    pilk->commitCache();

    Owned<Subscriber> subscriber(new Subscriber);
    Owned<IPilkPackageWatcher> watcher(pilk->getQuerySetSubscription("sales", subscriber.get()));
    write("QuerySets/QuerySet[@id=\"sales\"]", "<QuerySet><Query id='q' dll='libq2.so'/></QuerySet>");
    EXPECT_TRUE(soon([&] { return subscriber->notified > 0; }));
    EXPECT_EQ(subscriber->reread, 0u);

    for (const char *end : {"", ".bak"})
        fs::remove(stateFile() + end); // it was on the same disk
    fs::rename(storeDirectory(), directory + "/away");
    EXPECT_TRUE(soon([&] { return !pilk->connected(); }));
    Owned<IQuirnPilkHelper>(connectToPilk(1000)).clear();
    EXPECT_FALSE(fs::exists(storeDirectory())) << "an empty store would withdraw all queries";
    EXPECT_THAT(xmlOf(Owned<IPropertyTree>(pilk->getQuerySet("sales"))), HasSubstr("libq.so"));
    fs::rename(directory + "/away", storeDirectory());
    EXPECT_TRUE(soon([&] { return subscriber->reread > 0; })) << "changes may have been missed";
    EXPECT_THAT(xmlOf(Owned<IPropertyTree>(pilk->getQuerySet("sales"))), HasSubstr("libq2.so"));

    watcher.clear();
    unsigned before = subscriber->notified;
    write("QuerySets/QuerySet[@id=\"sales\"]", "<QuerySet/>");
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    EXPECT_EQ(subscriber->notified, before);
}

TEST_F(Pilk, LastUserMayGoWhileItIsToldOfANewSession)
{
    class LastUser final : public CInterfaceOf<ISafeSDSSubscription, FindableRefCount>
    {
    public:
        ISafeSDSSubscription *linkIfAlive() override { return isAliveAndLink() ? this : nullptr; }
        void notify(SubscriptionId, const char *, int, unsigned, const void *) override
        {
            watcher.clear();
            pilk.clear();
            isGone = true;
        }
        Owned<IQuirnPilkHelper> pilk;
        Owned<IPilkPackageWatcher> watcher;
        std::atomic<bool> isGone{false};
    };
    Owned<LastUser> user(new LastUser);
    user->pilk.take(connectToPilk(60000));
    user->watcher.take(user->pilk->getPackageSetsSubscription(user.get()));
    user->pilk->disconnect();
    EXPECT_TRUE(soon([&] { return user->isGone.load(); }));
    EXPECT_TRUE(Owned<IQuirnPilkHelper>(connectToPilk(60000))->connected());
}

TEST_F(Pilk, ASubscriptionThatFailsIsForgotten)
{
    failAllocation(1000);
    if (!failAllocation(0))
        GTEST_SKIP() << "sanitizers have allocations of their own";
    Owned<IQuirnPilkHelper> pilk(connectToPilk(60000));
    std::vector<Owned<Subscriber>> failed;
    for (long n = 1, left = 0; !left; ++n) {
        Owned<Subscriber> subscriber(new Subscriber);
        Owned<IPilkPackageWatcher> watcher;
        failAllocation(n);
        try {
            watcher.take(pilk->getPackageSetsSubscription(subscriber.get()));
        } catch (...) {
            dropCaught();
        }
        left = failAllocation(0);
        if (!watcher)
            failed.emplace_back(std::move(subscriber));
    }
    Owned<Subscriber> last(new Subscriber);
    const Owned<IPilkPackageWatcher> watcher(pilk->getPackageSetsSubscription(last.get()));
    pilk->disconnect();
    EXPECT_TRUE(soon([&] { return last->reread > 0; }));
    EXPECT_FALSE(failed.empty());
    for (const Owned<Subscriber> &subscriber : failed)
        EXPECT_EQ(subscriber->reread, 0u) << "it may be gone";
}

TEST_F(Pilk, AWorkunitThatCannotBeOpenedHoldsUpNobody)
{
    failAllocation(1000);
    if (!failAllocation(0))
        GTEST_SKIP() << "sanitizers have allocations of their own";
    const Owned<IQuirnPilkHelper> pilk(connectToPilk(60000));
    const Owned<IWorkUnitFactory> workunits(getWorkUnitFactory());
    const std::string id = Owned<IWorkUnit>(workunits->create("test", "me"))->queryId();
    for (long n = 1, left = 0; !left; ++n) {
        Owned<IConstWorkUnit> opened;
        failAllocation(n);
        try {
            opened.take(workunits->open(id.c_str()));
        } catch (...) {
            dropCaught();
        }
        left = failAllocation(0);
    }
    EXPECT_TRUE(Owned<IConstWorkUnit>(workunits->open(id.c_str())));
}

TEST_F(Pilk, KeepsTheStateBeforeTheLast)
{
    Owned<IQuirnPilkHelper> pilk(connectToPilk(60000));
    for (const char *library : {"libone.so", "libtwo.so"}) {
        std::string xml = std::string("<QuerySet><Query id='q' dll='") + library + "'/></QuerySet>";
        write("QuerySets/QuerySet[@id=\"sales\"]", xml.c_str());
        Owned<IPropertyTree>(pilk->getQuerySet("sales")).clear();
        pilk->commitCache();
    }
    topology->writeBool("@lockPilk", true);
    pilk->disconnect();
    struct Case
    {
        const char *file, *content, *served;
    };
    for (Case c : {Case{"", nullptr, "libtwo.so"}, {"", "<Quirn><Que", "libone.so"}, {".bak", "no XML", ""}}) {
        if (c.content)
            std::ofstream(stateFile() + c.file) << c.content;
        releaseQuirnStateCache();
        std::string served;
        std::string error = errorOf([&] { served = xmlOf(Owned<IPropertyTree>(pilk->getQuerySet("sales"))); });
        EXPECT_THAT(served, HasSubstr(c.served));
        EXPECT_EQ(error.empty(), *c.served != 0) << error;
    }
    std::filesystem::remove(stateFile()); // by a process that died while it saved
    EXPECT_TRUE(hasSavedStateCache());
}

TEST_F(Pilk, ANodeThatJoinsAClusterForgetsWhatItServedAlone)
{
    Owned<IQuirnPilkHelper> pilk(connectToPilk(60000));
    write("QuerySets/QuerySet[@id=\"sales\"]", "<QuerySet><Query id='q'/></QuerySet>");
    Owned<IPropertyTree>(pilk->getQuerySet("sales")).clear();
    pilk->commitCache();
    topology->writeBool("@lockPilk", true); // as if the store was out of reach
    pilk->disconnect();
    const auto isKept = [&](const char *store) {
        topology->writeText("expert/@storeBackend", store);
        releaseQuirnStateCache();
        const bool isServed = Owned<IPropertyTree>(pilk->getQuerySet("sales"))->queryChild("Query");
        EXPECT_EQ(hasSavedStateCache(), isServed);
        return isServed;
    };
    EXPECT_FALSE(isKept("postgres"));
    EXPECT_TRUE(isKept("embedded"));
}

TEST_F(Pilk, OnlyTheStoresNoCountsAsMissing)
{
    Owned<IQuirnPilkHelper> pilk(connectToPilk(60000));
    publishFile("sales::people");
    publishFile("sales::copy", "@cloneRemote", "nowhere");
    write("Files/File[@name='sales::secret']",
          "<File numparts='1' modified='2024-01-01T00:00:00'><restricted>1</restricted></File>");
    const std::string denied = "4124: Access to file sales::secret denied";
    EXPECT_EQ(find(*pilk, "sales::people"), "found");
    EXPECT_EQ(find(*pilk, "sales::nobody"), "missing");
    EXPECT_EQ(find(*pilk, "no valid/name"), "missing");
    EXPECT_EQ(find(*pilk, "sales::secret", true), "found");
    EXPECT_EQ(find(*pilk, "sales::secret"), denied);
    EXPECT_EQ(findKept(*pilk, "sales::secret"), denied);
    EXPECT_EQ(findKept(*pilk, "sales::secret", true), "1 parts");
    EXPECT_THAT(find(*pilk, "foreign::other::people"), HasSubstr("is in another cluster store"));
    topology->writeBool("@lockPilk", true);
    pilk->disconnect();
    EXPECT_THAT(find(*pilk, "sales::nobody"), StartsWith("1424"));
    EXPECT_EQ(findKept(*pilk, "sales::people"), "1 parts");
}

TEST_F(Pilk, StatisticsOfRunsGoWhenTheyAreOldOrMany)
{
    Owned<IQuirnPilkHelper> pilk(connectToPilk(60000));
    Owned<IWorkUnitFactory> workunits(getWorkUnitFactory());
    const std::string own = Owned<IWorkUnit>(workunits->create("test", "me"))->queryId();
    std::string made;
    {
        Owned<IConstWorkUnit> stats(pilk->createStatsWorkUnit("*", "libpeople.so"));
        made = stats->queryId();
    }
    auto exists = [&](const std::string &wuid) { return bool(Owned<IConstWorkUnit>(workunits->open(wuid.c_str()))); };
    removeStatsWorkUnits(3600);
    EXPECT_TRUE(exists(made));
    for (int i = 0; i < 3; ++i)
        Owned<IConstWorkUnit>(pilk->createStatsWorkUnit("*", "libpeople.so"));
    StringArray left;
    removeStatsWorkUnits(3600, 2);
    getStoreBackend()->list("StatsWorkUnits", left);
    EXPECT_EQ(left.length(), 2u);
    made = Owned<IConstWorkUnit>(pilk->createStatsWorkUnit("*", "libpeople.so"))->queryId();
    sleepMs(1100); // ids tell seconds
    removeStatsWorkUnits(0);
    EXPECT_FALSE(exists(made));
    EXPECT_TRUE(exists(own));
}

TEST_F(Pilk, FindsWhereAFileWasCopiedFrom)
{
    Owned<IQuirnPilkHelper> pilk(connectToPilk(60000));
    Owned<IFileDescriptor> copy(createFileDescriptor());
    copy->setPartCount(2);
    IPropertyTree &properties = copy->queryProperties();
    properties.setAttribute("@cloneFrom", "other");
    Owned<IPropertyTree> source(createPTreeFromXMLString("<cloneFromFDesc numparts='2' directory='/there'/>"));
    properties.addChild(nullptr, source.detach());
    auto find = [&](const char *name) {
        return Owned<IFileDescriptor>(pilk->checkClonedFromRemote(name, copy.get(), true, false));
    };
    Owned<IFileDescriptor> found = find("sales::people");
    ASSERT_TRUE(found);
    EXPECT_STREQ(found->queryProperties().queryAttribute("@directory"), "/there");
    EXPECT_FALSE(find("Foreign::other::people"));

    topology->writeBool("@lockPilk", true);
    pilk->disconnect();
    EXPECT_TRUE(find("sales::people")) << "as it was told before";
    EXPECT_FALSE(find("sales::others"));
}
