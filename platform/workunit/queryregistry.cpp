#include "platform/workunit/queryregistry.h"
#include "platform/core/containers.h"
#include "platform/store/store.h"
#include "platform/workunit/handle.h"
#include "platform/workunit/workunit.h"

#include <cstring>

namespace {

IRemoteConnection *connectQuerySet(const char *querySet, unsigned mode)
{
    StringBuffer path("QuerySets/QuerySet[@id=");
    return querySDS().connect(appendPathValue(path, querySet).append(']').text(), 0, mode, lockTimeoutMs);
}

IPropertyTree *findNoCase(const IPropertyTree &registry, const char *element, const char *attribute, const char *value)
{
    for (IPropertyTree &found : eachMatch(registry, element))
        if (equalNoCase(found.queryAttribute(attribute), value))
            return &found;
    return nullptr;
}

IPropertyTree *findQuery(const IPropertyTree &registry, const char *name)
{
    const IPropertyTree *alias = findNoCase(registry, "Alias", "@name", name);
    return findNoCase(registry, "Query", "@id", alias ? alias->queryAttribute("@id") : name);
}
} // namespace

IPropertyTree *getQueryRegistry(const char *querySet, bool)
{
    Owned<IRemoteConnection> connection(connectQuerySet(querySet, StoreModeNone));
    return connection ? linked(connection->queryTree()) : nullptr;
}

IPropertyTree *resolveQueryAlias(const char *querySet, const char *name, bool readonly)
{
    Owned<IPropertyTree> registry(getQueryRegistry(querySet, readonly));
    return registry ? linked(findQuery(*registry, name)) : nullptr;
}

void gatherLibraryNames(StringArray &names, StringArray &unresolved, IWorkUnitFactory &factory,
                        const IConstWorkUnit &wu, IPropertyTree *registry)
{
    StringArray used;
    wu.getLibraryNames(used);
    for (unsigned i = 0; i < used.length(); i++) {
        const char *name = used.item(i);
        if (names.contains(name) || unresolved.contains(name))
            continue;
        const IPropertyTree *query = registry ? findQuery(*registry, name) : nullptr;
        const char *wuid = query ? query->queryAttribute("@wuid") : nullptr;
        Owned<IConstWorkUnit> library(wuid && isWorkUnitId(wuid) ? factory.open(wuid) : nullptr);
        if (!library) {
            unresolved.append(name);
            continue;
        }
        names.append(name);
        gatherLibraryNames(names, unresolved, factory, *library, registry);
    }
}

bool isPublished(const char *querySet, const char *id, const char *dll)
{
    Owned<IPropertyTree> registry(getQueryRegistry(querySet, true));
    const IPropertyTree *query = registry ? findNoCase(*registry, "Query", "@id", id) : nullptr;
    const char *present = query ? query->queryAttribute("@dll") : nullptr;
    const char *wuid = query ? query->queryAttribute("@wuid") : nullptr;
    return present && !strcmp(present, dll) && wuid && isWorkUnitId(wuid) &&
           Owned<IConstWorkUnit>(Owned<IWorkUnitFactory>(getWorkUnitFactory())->open(wuid));
}

void publishQuery(const char *querySet, const char *id, const char *dll, const char *wuid)
{
    Owned<IRemoteConnection> connection(connectQuerySet(querySet, StoreModeWrite | StoreModeCreate));
    IPropertyTree &registry = *connection->queryTree();
    IPropertyTree *query = findNoCase(registry, "Query", "@id", id);
    if (!query)
        query = registry.addChild(nullptr, createPTree("Query"));
    query->setAttribute("@id", id);
    query->setAttribute("@dll", dll);
    query->setAttribute("@wuid", wuid);
    connection->commit();
}

bool unpublishQuery(const char *querySet, const char *id)
{
    Owned<IRemoteConnection> connection(connectQuerySet(querySet, StoreModeWrite));
    IPropertyTree *query = connection ? findNoCase(*connection->queryTree(), "Query", "@id", id) : nullptr;
    if (!query)
        return false;
    IPropertyTree &registry = *connection->queryTree();
    registry.removeChild(query);
    while (IPropertyTree *alias = findNoCase(registry, "Alias", "@id", id))
        registry.removeChild(alias);
    connection->commit();
    return true;
}
