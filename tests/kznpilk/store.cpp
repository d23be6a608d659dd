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
        file->publishAs(name, nullptr);
    }
    bool resolves(IQuirnPilkHelper &pilk, const char *name, bool cacheIt = true)
    {
        return Owned<IDistributedFile>(pilk.resolveLFN(name, cacheIt, AccessMode::readRandom, false)).get();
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
            EXPECT_TRUE(resolves(*pilk, name)) << name;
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
        EXPECT_FALSE(resolves(*pilk, name));
        Owned<IFileDescriptor> kept(pilk->resolveCachedLFN(name, false));
        ASSERT_TRUE(kept) << name;
        EXPECT_EQ(kept->countParts(), 1u);
    }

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

    fs::rename(storeDirectory(), directory + "/away");
    EXPECT_TRUE(soon([&] { return !pilk->connected(); }));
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

TEST_F(Pilk, OnlyTheStoresNoCountsAsMissing)
{
    Owned<IQuirnPilkHelper> pilk(connectToPilk(60000));
    publishFile("sales::people");
    publishFile("sales::copy", "@cloneRemote", "nowhere");
    write("Files/File[@name='sales::secret']",
          "<File numparts='1' modified='2024-01-01T00:00:00'><restricted>1</restricted></File>");
    auto find = [&](const char *name, bool privileged) {
        Owned<IDistributedFile> file;
        return pilk->findLFN(name, true, AccessMode::readRandom, privileged, file);
    };
    EXPECT_EQ(find("sales::people", false), StoreAnswer::found);
    EXPECT_EQ(find("sales::nobody", false), StoreAnswer::missing);
    EXPECT_EQ(find("sales::secret", true), StoreAnswer::found);
    EXPECT_EQ(find("sales::secret", false), StoreAnswer::unknown);
    EXPECT_FALSE(Owned<IFileDescriptor>(pilk->resolveCachedLFN("sales::secret", false)));
    EXPECT_TRUE(Owned<IFileDescriptor>(pilk->resolveCachedLFN("sales::secret", true)));
    topology->writeBool("@lockPilk", true);
    pilk->disconnect();
    EXPECT_EQ(find("sales::nobody", false), StoreAnswer::unknown);
    EXPECT_TRUE(Owned<IFileDescriptor>(pilk->resolveCachedLFN("sales::people", false)));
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
