// The engine's access to the cluster store.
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

/// Holds the session with the store, and renews it if it is lost. Any thread.
///
/// While the store cannot be reached, trees and file descriptors are returned as they were last read.
class IQuirnPilkHelper : public IInterface
{
public:
    virtual bool connected() const = 0;
    virtual bool connect(unsigned timeoutMs) = 0; ///< never throws if a store does not answer
    virtual void disconnect() = 0;
    virtual void useSavedState(bool alone) = 0; ///< works as if there were no connection, until it is called again
    virtual IUserDescriptor *queryUserDescriptor() const = 0;     ///< borrowed; the user for whom files are
                                                                  ///< requested
    virtual StringBuffer &getPilkIp(StringBuffer &out) const = 0; ///< appends the servers, "host:port,host:port"

    // These say which queries to serve. They return new references, which are never null and must not be changed.
    [[nodiscard]] virtual IPropertyTree *getQuerySet(const char *id) = 0;
    virtual IPropertyTree *getPackageSets() = 0;
    virtual IPropertyTree *getPackageMap(const char *id) = 0;
    virtual void commitCache() = 0; ///< saves what was read, for a start without the store

    // These return new subscriptions, which end with their last Release. The subscriber is borrowed until then.
    virtual IPilkPackageWatcher *getQuerySetSubscription(const char *id, ISafeSDSSubscription *notifier) = 0;
    virtual IPilkPackageWatcher *getPackageSetsSubscription(ISafeSDSSubscription *notifier) = 0;
    virtual IPilkPackageWatcher *getPackageMapsSubscription(ISafeSDSSubscription *notifier) = 0;
    /// Returns null for a file of another store.
    virtual IPilkPackageWatcher *getSuperFileSubscription(const char *lfn, ISafeSDSSubscription *notifier) = 0;

    // Files of the catalogue. A name has three answers. These functions return the file, or null if the store says that
    // it does not exist. If they cannot tell, they throw: 1424 while the store does not answer.

    /// Asks the store. The result is new. With `cacheIt`, the answer is kept for times without the store.
    virtual IDistributedFile *resolveLFN(const char *logicalName, bool cacheIt, AccessMode accessMode,
                                         bool isPrivilegedUser) = 0;
    /// Returns the answer that was last kept.
    virtual IDistributedFile *resolveCachedLFN(const char *logicalName, bool isPrivilegedUser) = 0;
    /// Returns the file from which this one was copied: new, or null if it is not a copy or its source is not known.
    virtual IFileDescriptor *checkClonedFromRemote(const char *lfn, IFileDescriptor *fdesc, bool cacheIt,
                                                   bool isPrivilegedUser) = 0;

    virtual IConstWorkUnit *attachWorkunit(const char *wuid) = 0; ///< new; null if there is none with that id
    /// Returns a new reference to a workunit for the statistics of runs. Null or "*" makes one that is named after the
    /// query library. Throws 1444 for an unknown id.
    virtual IConstWorkUnit *createStatsWorkUnit(const char *wuid, const char *dllname) = 0;
    // What the store's tools show about this process.
    virtual void noteQueuesRunning(const char *queueNames) = 0;
    virtual void noteWorkunitRunning(const char *wuid, bool running) = 0;
};
/// Returns a new reference, which is never null: call `connected` to see whether there is a connection. The process has
/// one helper as long as anything holds it. `waitToConnect` says how long to wait for a store that answers late, in ms.
IQuirnPilkHelper *connectToPilk(unsigned waitToConnect);

/// Logs a run's failure and records it in the workunit.
void addWuException(IConstWorkUnit *workUnit, IException *e);
