#include "platform/store/planes.h"
#include "platform/core/containers.h"
#include "platform/core/refcount.h"
#include "platform/tree/config.h"
#include "platform/tree/tree.h"
#include <mutex>

static std::mutex preferredLock;
static StringArray preferredPlanes;

void configurePreferredPlanes()
{
    Owned<IPropertyTree> config(getComponentConfig());
    std::lock_guard<std::mutex> block(preferredLock);
    preferredPlanes.clear();
    splitList(config->queryText("@preferredPlanes"), ',', preferredPlanes, true);
}

unsigned getPlanePreference(const char *name)
{
    std::lock_guard<std::mutex> block(preferredLock);
    return preferredPlanes.find(name);
}

// The planes are read where the configuration keeps them. Those of the cluster store follow with its connection.
void initializeStoragePlanes(bool, bool) {}

void disableStoragePlanesPilkUpdates() {}

IPropertyTree *getStoragePlane(const char *name)
{
    Owned<IPropertyTree> config(getComponentConfig());
    const IPropertyTree *storage = config->queryChild("storage");
    return storage ? linked(storage->findChild("Plane", "@name", name)) : nullptr;
}

static bool getMarkedPlane(const char *mark, StringBuffer &name)
{
    Owned<IPropertyTree> config(getComponentConfig());
    Owned<IPTreeIterator> planes(config->getMatches("storage/Plane"));
    for (bool more = planes->first(); more; more = planes->next()) {
        const IPropertyTree &plane = planes->query();
        if (plane.readBool(mark) && plane.readText("@name", name))
            return true;
    }
    return false;
}

bool getDefaultStoragePlane(StringBuffer &name) { return getMarkedPlane("@default", name); }

bool getPersistPlane(StringBuffer &name) { return getMarkedPlane("@defaultPersist", name); }
