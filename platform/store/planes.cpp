#include "platform/store/planes.h"
#include "platform/core/containers.h"
#include "platform/core/refcount.h"
#include "platform/observe/keepgoing.h"
#include "platform/store/client.h"
#include "platform/tree/config.h"
#include "platform/tree/tree.h"

static Mutex preferredLock;
static StringArray preferredPlanes GUARDED_BY(preferredLock);

void configurePreferredPlanes()
{
    Owned<IPropertyTree> config(getComponentConfig());
    LockScope block(preferredLock);
    preferredPlanes.clear();
    splitList(config->queryText("@preferredPlanes"), ',', preferredPlanes, true);
}

unsigned getPlanePreference(const char *name)
{
    LockScope block(preferredLock);
    return preferredPlanes.find(name);
}

namespace {

// The planes of the cluster store. The tree is never changed, only replaced as a whole.
class StorePlanes final : public CInterfaceOf<ISDSSubscription>
{
public:
    Owned<IPropertyTree> get()
    {
        if (followed && !isRead)
            tryLoad();
        LockScope block(lock);
        return Owned<IPropertyTree>(planes.getLink());
    }

    void follow()
    {
        SessionId session = querySessionManager().queryOwnSession();
        if (!session || followed.exchange(session) == session)
            return;
        isRead = false;
        try {
            subscription = querySDS().subscribe("StoragePlanes", this, true, false);
        } catch (...) {
            followed = 0;
            logCaught("Could not watch the storage planes of the cluster store");
        }
    }
    void leave()
    {
        if (followed.exchange(0))
            querySDS().unsubscribe(subscription);
    }
    void notify(SubscriptionId, const char *, int, unsigned, const void *) override { load(); }

private:
    void tryLoad()
    {
        try {
            load();
        } catch (...) { // the known planes stay in use, and the next caller tries again
            if (!areKnown)
                throw;
            logCaught("Could not read the storage planes of the cluster store");
        }
    }
    void load()
    {
        Owned<IRemoteConnection> connection(querySDS().connect("StoragePlanes", 0, StoreModeNone, 0));
        Owned<IPropertyTree> read(connection ? linked(connection->queryTree()) : nullptr);
        LockScope block(lock);
        planes = std::move(read);
        isRead = areKnown = true;
    }

    Mutex lock;
    Owned<IPropertyTree> planes GUARDED_BY(lock); // null: there are none
    // True if the planes were read in this session. The first caller that needs a plane reads them.
    std::atomic<bool> isRead{false};
    std::atomic<bool> areKnown{false}; // from any session
    std::atomic<SessionId> followed{0};
    std::atomic<SubscriptionId> subscription{0};
};

StorePlanes &storePlanes()
{
    // Never destroyed, because the thread of the store may still call it at exit.
    static StorePlanes *planes = new StorePlanes;
    return *planes;
}

// Looks in the configuration first, and then in the store.
template <class F> IPropertyTree *findPlane(F find)
{
    Owned<IPropertyTree> config(getComponentConfig());
    const IPropertyTree *storage = config->queryChildNamed("storage");
    IPropertyTree *found = storage ? find(*storage) : nullptr;
    if (!found)
        if (Owned<IPropertyTree> stored = storePlanes().get())
            found = find(*stored);
    return found;
}

bool getMarkedPlane(const char *mark, StringBuffer &name)
{
    Owned<IPropertyTree> plane(findPlane([mark](const IPropertyTree &planes) -> IPropertyTree * {
        for (IPropertyTree &plane : eachMatch(planes, "Plane"))
            if (plane.readBool(mark) && plane.exists("@name"))
                return linked(&plane);
        return nullptr;
    }));
    return plane && plane->readText("@name", name);
}

} // namespace

void initializeStoragePlanes(bool connected, bool)
{
    if (connected)
        storePlanes().follow();
}

void disableStoragePlanesPilkUpdates() { storePlanes().leave(); }

IPropertyTree *getStoragePlane(const char *name)
{
    if (!name || !*name)
        return nullptr;
    return findPlane([name](const IPropertyTree &planes) { return linked(planes.findChild("Plane", "@name", name)); });
}

bool isInStoragePlane(const char *path)
{
    Owned<IPropertyTree> plane(findPlane([path](const IPropertyTree &planes) -> IPropertyTree * {
        for (IPropertyTree &plane : eachMatch(planes, "Plane")) {
            StringBuffer directory(plane.queryAttribute("@directory"));
            addPathSeparator(directory);
            if (plane.queryAttribute("@directory") && std::string_view(path).starts_with(directory.text()))
                return linked(&plane);
        }
        return nullptr;
    }));
    return bool(plane);
}

bool getDefaultStoragePlane(StringBuffer &name) { return getMarkedPlane("@default", name); }

bool getPersistPlane(StringBuffer &name) { return getMarkedPlane("@defaultPersist", name); }
