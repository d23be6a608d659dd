/*
 * Finds, records and removes published queries in the registry tree of a query set. Lookups of ids
 * and aliases scan the elements in order and ignore case, so the first match wins. isPublished and
 * setPublished work on a tree that the caller supplies, while unpublishQueries changes the stored
 * entry itself through updateStore.
 */
#include "platform/workunit/queryregistry.h"
#include "platform/core/containers.h"
#include "platform/core/error.h"
#include "platform/store/storepath.h"
#include "platform/store/update.h"
#include "platform/workunit/handle.h"
#include "platform/workunit/workunit.h"

#include <cstring>

namespace {

IPropertyTree *findNoCase(const IPropertyTree &registry, const char *element, const char *attribute, const char *value)
{
    for (IPropertyTree &found : eachMatch(registry, element))
        if (equalNoCase(found.queryAttribute(attribute), value))
            return &found;
    return nullptr;
}

// An alias goes before an id with the same spelling. If the alias "best" has the @id "sort.2", the
// query "sort.2" is returned. If that query is gone, the result is null, even if a query with the
// id "best" exists.
IPropertyTree *findQuery(const IPropertyTree &registry, const char *name)
{
    const IPropertyTree *alias = findNoCase(registry, "Alias", "@name", name);
    return findNoCase(registry, "Query", "@id", alias ? alias->queryAttribute("@id") : name);
}
} // namespace

IPropertyTree *getQueryRegistry(const char *querySet)
{
    Owned<IRemoteConnection> connection(
        querySDS().connect(registryEntry(querySet).c_str(), 0, StoreModeNone, lockTimeoutMs));
    // The connection is released on return, so the caller needs its own reference to the tree.
    return connection ? linked(connection->queryTree()) : nullptr;
}

IPropertyTree *resolveQueryAlias(const char *querySet, const char *name)
{
    Owned<IPropertyTree> registry(getQueryRegistry(querySet));
    return registry ? linked(findQuery(*registry, name)) : nullptr;
}

void gatherLibraryNames(StringArray &names, StringArray &unresolved, IWorkUnitFactory &factory,
                        const IConstWorkUnit &wu, IPropertyTree *registry)
{
    StringArray used;
    wu.getLibraryNames(used);
    for (unsigned i = 0; i < used.length(); i++) {
        const char *name = used.item(i);
        // Both lists also serve as the memory of the walk, so callers can pass lists that already
        // have names, and these are not visited again.
        if (names.contains(name) || unresolved.contains(name))
            continue;
        // Without a registry, each new name ends up in `unresolved`.
        const IPropertyTree *query = registry ? findQuery(*registry, name) : nullptr;
        const char *wuid = query ? query->queryAttribute("@wuid") : nullptr;
        Owned<IConstWorkUnit> library(wuid && isWorkUnitId(wuid) ? factory.open(wuid) : nullptr);
        if (!library) {
            unresolved.append(name);
            continue;
        }
        // Has to come before the recursion. If A and B use each other, B finds A in the list and
        // skips it; otherwise the walk would not end.
        names.append(name);
        gatherLibraryNames(names, unresolved, factory, *library, registry);
    }
}

std::string registryEntry(const char *querySet) { return collectionEntry("QuerySets/QuerySet", querySet); }

bool isPublished(const IPropertyTree &registry, const char *id, const char *dll)
{
    const IPropertyTree *query = findNoCase(registry, "Query", "@id", id);
    const char *present = query ? query->queryAttribute("@dll") : nullptr;
    const char *wuid = query ? query->queryAttribute("@wuid") : nullptr;
    return present && !strcmp(present, dll) && wuid && isWorkUnitId(wuid) &&
           Owned<IConstWorkUnit>(Owned<IWorkUnitFactory>(getWorkUnitFactory())->open(wuid));
}

void setPublished(IPropertyTree &registry, const char *id, const char *dll, const char *wuid)
{
    // Publishing an id again overwrites its element instead of adding a second one, and takes over
    // the new spelling of the id.
    IPropertyTree *query = findNoCase(registry, "Query", "@id", id);
    if (!query)
        query = registry.addChild(nullptr, createPTree("Query"));
    query->setAttribute("@id", id);
    query->setAttribute("@dll", dll);
    query->setAttribute("@wuid", wuid);
}

uint64_t unpublishQueries(const char *querySet, const std::vector<std::string> &ids)
{
    return updateStore({registryEntry(querySet)},
                       [&](StoreTrees &trees, StoreWrites &) {
                           IPropertyTree &registry = *trees.front();
                           for (const std::string &id : ids) {
                               // An id that is listed twice throws at its second turn if the
                               // registry had it once.
                               IPropertyTree *query = findNoCase(registry, "Query", "@id", id.c_str());
                               if (!query)
                                   throwErrorf(MSGAUD_user, -1, "The query set %s has no query %s", querySet,
                                               id.c_str());
                               registry.removeChild(query);
                               // Several aliases can lead to one query, so the search starts again
                               // after each removal.
                               while (IPropertyTree *alias = findNoCase(registry, "Alias", "@id", id.c_str()))
                                   registry.removeChild(alias);
                           }
                       })
        .front();
}
