#include "kzn/kznpilk/pilkhelper.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznpilk/packagewatcher.h"
#include "kzn/kznpilk/pilklink.h"
#include "kzn/kznpilk/statecache.h"
#include "kzn/kznpilk/statsworkunits.h"
#include "kzn/kznpilk/storefiles.h"
#include "platform/core/clock.h"
#include "platform/io/secret.h"
#include "platform/observe/log.h"
#include "platform/store/catalogue.h"
#include "platform/store/nodegroup.h"
#include "platform/store/planes.h"
#include "platform/store/store.h"
#include "platform/threads/lock.h"
#include "platform/workunit/workunit.h"

#include <atomic>
#include <string>

namespace {
constexpr unsigned connectTimeoutMs = 30000;

class CQuirnPilkHelper : public CInterfaceOf<IQuirnPilkHelper, FindableRefCount>
{
public:
    CQuirnPilkHelper();
    void beforeDispose() override;

    bool connected() const override { return !usesSavedStateAlone && queryPilkLink().isConnected(); }
    bool connect(unsigned timeoutMs) override { return queryPilkLink().connect(timeoutMs); }
    void disconnect() override { queryPilkLink().disconnect(); }
    void useSavedState(bool alone) override { usesSavedStateAlone = alone; }
    IUserDescriptor *queryUserDescriptor() const override { return userdesc.get(); }
    StringBuffer &getPilkIp(StringBuffer &out) const override
    {
        return connected() ? queryCoven().getText(out) : out.append(fileNameServicePilk);
    }

    IPropertyTree *getQuerySet(const char *id) override
    {
        return loadOrMake(StateSection::QuerySets, "QuerySet", "QuerySets/QuerySet", id);
    }
    IPropertyTree *getPackageSets() override
    {
        return loadOrMake(StateSection::PackageSets, "PackageSets", "PackageSets", nullptr);
    }
    IPropertyTree *getPackageMap(const char *id) override
    {
        return loadOrMake(StateSection::PackageMaps, "PackageMap", "PackageMaps/PackageMap", id);
    }
    void commitCache() override
    {
        if (connected() && !oneShotQuirn)
            saveQuirnStateCache();
    }

    IPilkPackageWatcher *getQuerySetSubscription(const char *id, ISafeSDSSubscription *notifier) override
    {
        return createPilkPackageWatcher(id, pathOf("QuerySets/QuerySet", id).text(), true, notifier);
    }
    IPilkPackageWatcher *getPackageSetsSubscription(ISafeSDSSubscription *notifier) override
    {
        return createPilkPackageWatcher("PackageSets", "PackageSets", true, notifier);
    }
    IPilkPackageWatcher *getPackageMapsSubscription(ISafeSDSSubscription *notifier) override
    {
        return createPilkPackageWatcher("PackageMaps", "PackageMaps", true, notifier);
    }
    IPilkPackageWatcher *getSuperFileSubscription(const char *lfn, ISafeSDSSubscription *notifier) override;

    IDistributedFile *resolveLFN(const char *logicalName, bool cacheIt, AccessMode accessMode,
                                 bool isPrivilegedUser) override;
    IDistributedFile *resolveCachedLFN(const char *logicalName, bool isPrivilegedUser) override
    {
        return findKeptAnswer(logicalName, isPrivilegedUser);
    }
    IFileDescriptor *checkClonedFromRemote(const char *lfn, IFileDescriptor *fdesc, bool cacheIt,
                                           bool isPrivilegedUser) override
    {
        return lfn && fdesc ? findCloneSource(*this, lfn, *fdesc, cacheIt, isPrivilegedUser) : nullptr;
    }

    IConstWorkUnit *attachWorkunit(const char *wuid) override
    {
        REQUIRE(connected());
        Owned<IWorkUnitFactory> factory(getWorkUnitFactory());
        return factory->open(wuid);
    }
    IConstWorkUnit *createStatsWorkUnit(const char *wuid, const char *dllname) override;
    void noteQueuesRunning(const char *queueNames) override
    {
        queryPilkLink().changeStatus([&](IPropertyTree &status) { status.setAttribute("@queue", queueNames); });
    }
    void noteWorkunitRunning(const char *wuid, bool running) override;

private:
    static StringBuffer pathOf(const char *path, const char *id)
    {
        StringBuffer xpath(path);
        return id ? appendPathValue(xpath.append("[@id="), id).append(']') : xpath;
    }
    IPropertyTree *loadOrMake(StateSection section, const char *element, const char *path, const char *id);
    IPropertyTree *loadPilkTree(StateSection section, const char *path, const char *id);
    static void noteConnectionLost(IException *taken, SessionId session);
    void takeUserOfWorkUnit(const char *wuid);

    Owned<IUserDescriptor> userdesc;
    Owned<CQuirnPilkConnectWatcher> connectWatcher; // null if there are no servers
    std::atomic<bool> usesSavedStateAlone{false};
};

Mutex pilkHelperCrit;
CQuirnPilkHelper *pilkHelper GUARDED_BY(pilkHelperCrit) = nullptr; // not reference-counted

CQuirnPilkHelper::CQuirnPilkHelper()
{
    const char *wuid = oneShotQuirn && topology ? topology->queryAttribute("@workunit") : nullptr;
    if (wuid) {
        takeUserOfWorkUnit(wuid);
    } else {
        const char *user = topology ? topology->queryAttribute("@ldapUser") : nullptr;
        const char *password = topology ? topology->queryAttribute("@ldapPassword") : nullptr;
        StringBuffer encrypted;
        encryptText(encrypted, password ? password : "");
        userdesc.take(createUserDescriptor());
        userdesc->set(user ? user : "quirn", encrypted.text());
    }
    if (fileNameServicePilk.isEmpty()) {
        initMyNode();
    } else {
        connectWatcher.take(new CQuirnPilkConnectWatcher);
        connectWatcher->start();
    }
}

/// A process that runs one workunit acts for the user of that workunit.
void CQuirnPilkHelper::takeUserOfWorkUnit(const char *wuid)
{
    if (!connect(connectTimeoutMs))
        throwError(errorPilk, "Failed to connect to pilk");
    Owned<IWorkUnitFactory> factory(getWorkUnitFactory());
    Owned<IWorkUnit> wu(factory->openForUpdate(wuid));
    if (!wu)
        throwError(errorPilk, "Failed to locate dll workunit info");
    wu->setSessionId(querySessionManager().queryOwnSession());
    if (topology->readBool("@resetWorkflow"))
        wu->resetWorkflow();
    userdesc.link(wu->queryUserDescriptor());
}

void CQuirnPilkHelper::beforeDispose()
{
    {
        LockScope block(pilkHelperCrit);
        if (pilkHelper == this)
            pilkHelper = nullptr;
    }
    if (connectWatcher)
        connectWatcher->stop();
    LockScope block(pilkHelperCrit);
    if (!pilkHelper) // otherwise the next helper already has the session
        disconnect();
}

// ---- What is served -------------------------------------------------------------------------------------------------

IPropertyTree *CQuirnPilkHelper::loadOrMake(StateSection section, const char *element, const char *path, const char *id)
{
    if (IPropertyTree *known = loadPilkTree(section, path, id))
        return known;
    Owned<IPropertyTree> none(createPTree(element));
    if (id)
        none->setAttribute("@id", id);
    return none.detach();
}

IPropertyTree *CQuirnPilkHelper::loadPilkTree(StateSection section, const char *path, const char *id)
{
    StringBuffer xpath = pathOf(path, id);
    const SessionId session = querySessionManager().queryOwnSession();
    if (connected()) {
        try {
            constexpr unsigned timeoutMs = 30000;
            Owned<IRemoteConnection> found(querySDS().connect(xpath.text(), 0, StoreModeNone, timeoutMs));
            Owned<IPropertyTree> tree(found ? linked(found->queryTree()) : nullptr);
            if (!oneShotQuirn)
                setStateCacheEntry(section, id, tree.getLink());
            return tree.detach();
        } catch (IPilkClient_Exception *e) {
            noteConnectionLost(e, session);
        }
    }
    if (oneShotQuirn)
        throwError(errorNone, "Error - pilk not connected");
    if (!usesSavedStateAlone)
        DBGLOG("LoadPilkTree(%s) - not connected - read from cache", xpath.text());
    return getStateCacheEntry(section, id);
}

void CQuirnPilkHelper::noteConnectionLost(IException *taken, SessionId session)
{
    Owned<IException> failure(taken);
    if (traceLevel)
        logException(taken, "quirn: Pilk connection lost");
    queryPilkLink().noteUnanswered(session);
}

// ---- Files ----------------------------------------------------------------------------------------------------------

IPilkPackageWatcher *CQuirnPilkHelper::getSuperFileSubscription(const char *lfn, ISafeSDSSubscription *notifier)
{
    CDfsLogicalFileName name;
    name.set(lfn);
    if (!name.isValid() || name.isOsPath() || name.namesOtherStore() || name.namesRemoteStorage())
        return nullptr;
    StringBuffer xpath;
    return createPilkPackageWatcher(lfn, name.makeFullnameQuery(xpath, DXB_SuperFile, true).text(), false, notifier);
}

IDistributedFile *CQuirnPilkHelper::resolveLFN(const char *logicalName, bool cacheIt, AccessMode accessMode,
                                               bool isPrivilegedUser)
{
    CDfsLogicalFileName name;
    name.set(logicalName);
    if (fileNameServicePilk.isEmpty() || !name.isValid())
        return nullptr;
    if (name.namesOtherStore() || name.namesRemoteStorage())
        throwErrorf(MSGAUD_operator, errorFile, "The file %s is in another cluster store, which cannot be asked",
                    logicalName);
    if (!queryPilkLink().awaitReturn())
        throwCannotLookUp(logicalName);
    const SessionId session = querySessionManager().queryOwnSession();
    ElapsedTimer timer;
    try {
        Owned<IDistributedFile> file(queryDistributedFileDirectory().lookup(name, accessMode, isPrivilegedUser));
        IDistributedSuperFile *super = file ? file->queryAsSuperFile() : nullptr;
        if (super && !super->numSubFiles(true))
            file.clear();
        if (cacheIt && !oneShotQuirn)
            keepAnswer(logicalName, file.get());
        if (doTrace(traceQuirnFiles))
            DBGLOG("Pilk lookup %s returned %s in %u ms", logicalName, file ? "match" : "NO match", timer.elapsedMs());
        return file.detach();
    } catch (IPilkClient_Exception *e) {
        noteConnectionLost(e, session);
    }
    if (runOnce && !connected() && queryPilkLink().awaitReturn())
        return resolveLFN(logicalName, cacheIt, accessMode, isPrivilegedUser);
    throwCannotLookUp(logicalName);
}

// ---- Workunits ------------------------------------------------------------------------------------------------------

IConstWorkUnit *CQuirnPilkHelper::createStatsWorkUnit(const char *wuid, const char *dllname)
{
    Owned<IWorkUnitFactory> factory(getWorkUnitFactory());
    Owned<IWorkUnit> wu;
    if (wuid && strcmp(wuid, "*") != 0) {
        wu.take(factory->openForUpdate(wuid));
        if (!wu)
            throwErrorf(errorStatsWorkUnit, "Can't open stats WU %s", wuid);
    } else {
        StringBuffer file;
        splitFilename(dllname, nullptr, nullptr, &file, nullptr);
        std::string name(file.text());
        for (size_t at; (at = name.find("lib")) != std::string::npos;)
            name.erase(at, 3);
        wu.take(factory->create("quirn", ""));
        noteStatsWorkUnit(wu->queryId());
        wu->queryTree()->setAttribute("@clonedFromWorkunit", name.c_str());
        addTimeStamp(wu.get(), ScopeGlobal, nullptr, StWhenStarted);
        wu->setState(WUStateRunning);
    }
    StringAttr id(wu->queryId());
    wu.clear();
    return factory->open(id.get());
}

void CQuirnPilkHelper::noteWorkunitRunning(const char *wuid, bool running)
{
    queryPilkLink().changeStatus([&](IPropertyTree &status) {
        if (running) {
            status.addChild("WorkUnit", createPTree("WorkUnit"))->writeText(nullptr, wuid);
        } else {
            StringBuffer path("WorkUnit[.=");
            appendPathValue(path, wuid).append(']');
            status.remove(path.text());
        }
    });
}
} // namespace

IQuirnPilkHelper *connectToPilk(unsigned waitToConnect)
{
    Owned<IQuirnPilkHelper> helper;
    {
        LockScope block(pilkHelperCrit);
        if (!pilkHelper || !pilkHelper->isAliveAndLink())
            pilkHelper = new CQuirnPilkHelper;
        helper.take(pilkHelper);
    }
    if (waitToConnect && !fileNameServicePilk.isEmpty() && !isPilkLocked())
        helper->connect(waitToConnect);
    initializeStoragePlanes(helper->connected(), false);
    return helper.detach();
}

void addWuException(IConstWorkUnit *workUnit, IException *e)
{
    const std::string message = messageOf(*e);
    logOperatorError("%d - %s", e->errorCode(), message.c_str());
    Owned<IWorkUnit> wu(workUnit->lock());
    addExceptionToWorkunit(wu.get(), SeverityError, "Quirn", e->errorCode(), message.c_str(), nullptr, 0, 0, 0);
}
