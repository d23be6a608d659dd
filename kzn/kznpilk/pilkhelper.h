// The engine's way to the cluster store.
#pragma once

#include "platform/core/refcount.h"
#include "platform/core/text.h"

class IConstWorkUnit;
class IDistributedFile;
class IException;
class IFileDescriptor;
class IPilkPackageWatcher;
class IPropertyTree;
class ISafeSDSSubscription;
class IUserDescriptor;
enum class AccessMode : unsigned;

enum class StoreAnswer
{
    found,
    missing, ///< the store says that there is none
    unknown  ///< it could not be asked, or does not tell
};

/// Holds the session with the store, and renews it when it is lost. Any thread.
///
/// While the store cannot be reached its trees and file descriptors are answered as they were last read.
class IQuirnPilkHelper : public IInterface
{
public:
    virtual bool connected() const = 0;
    virtual bool connect(unsigned timeoutMs) = 0; ///< never throws for a store that does not answer
    virtual void disconnect() = 0;
    virtual void useSavedState(bool alone) = 0; ///< as if there were no connection, until it is called again
    virtual IUserDescriptor *queryUserDescriptor() const = 0;     ///< borrowed; in whose name files are asked for
    virtual StringBuffer &getPilkIp(StringBuffer &out) const = 0; ///< the servers, "host:port,host:port"

    // What queries are served, as new references that are never null and never changed
    [[nodiscard]] virtual IPropertyTree *getQuerySet(const char *id) = 0;
    virtual IPropertyTree *getPackageSets() = 0;
    virtual IPropertyTree *getPackageMap(const char *id) = 0;
    virtual void commitCache() = 0; ///< keeps what was read for a start without the store

    // Subscriptions: new, to be given back by releaseSubscription. The subscriber is borrowed until then
    virtual IPilkPackageWatcher *getQuerySetSubscription(const char *id, ISafeSDSSubscription *notifier) = 0;
    virtual IPilkPackageWatcher *getPackageSetsSubscription(ISafeSDSSubscription *notifier) = 0;
    virtual IPilkPackageWatcher *getPackageMapsSubscription(ISafeSDSSubscription *notifier) = 0;
    /// Null for a file of another store.
    virtual IPilkPackageWatcher *getSuperFileSubscription(const char *lfn, ISafeSDSSubscription *notifier) = 0;
    virtual void releaseSubscription(IPilkPackageWatcher *taken) = 0; ///< null allowed

    // Files of the catalogue. `cacheIt`: the descriptor is kept for the time without the store
    virtual StoreAnswer findLFN(const char *logicalName, bool cacheIt, AccessMode accessMode, bool isPrivilegedUser,
                                Owned<IDistributedFile> &file) = 0;
    /// The same when the reason does not matter: new, or null.
    virtual IDistributedFile *resolveLFN(const char *logicalName, bool cacheIt, AccessMode accessMode,
                                         bool isPrivilegedUser) = 0;
    /// As last kept: new, or null.
    virtual IFileDescriptor *resolveCachedLFN(const char *logicalName, bool isPrivilegedUser) = 0;
    /// Where the file was copied from: new, or null when it is no copy or its source cannot be told.
    virtual IFileDescriptor *checkClonedFromRemote(const char *lfn, IFileDescriptor *fdesc, bool cacheIt,
                                                   bool isPrivilegedUser) = 0;

    virtual IConstWorkUnit *attachWorkunit(const char *wuid) = 0; ///< new; null: there is none of that id
    /// New: for the statistics of runs. Null or "*" makes one, named after the query library; 1444 for an unknown id.
    virtual IConstWorkUnit *createStatsWorkUnit(const char *wuid, const char *dllname) = 0;
    // What the store's tools show of this process
    virtual void noteQueuesRunning(const char *queueNames) = 0;
    virtual void noteWorkunitRunning(const char *wuid, bool running) = 0;
};
/// New reference, never null: ask whether it is `connected`. The process has one helper while somebody holds it.
/// `waitToConnect`: how long a store may take that answers late, in ms.
IQuirnPilkHelper *connectToPilk(unsigned waitToConnect);

/// Logs a run's failure and records it in the workunit.
void addWuException(IConstWorkUnit *workUnit, IException *e);
