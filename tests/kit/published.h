#pragma once

// Short ways for tests to put queries, and workunits that run them, into the cluster store.

#include "platform/loader/publish.h"
#include "platform/store/update.h"
#include "platform/workunit/queryregistry.h"
#include "platform/workunit/workunit.h"

/// Publishes one library, and appends the name under which it was installed.
inline StringBuffer &publishLibrary(StringBuffer &installed, const char *library, const char *querySet,
                                    const char *queryId, const char *user)
{
    std::vector<QueryToPublish> one{{library, queryId}};
    publishLibraries(one, querySet, user);
    return installed.append(one.front().installed.c_str());
}

inline void publishQuery(const char *querySet, const char *id, const char *dll, const char *wuid)
{
    updateStore({registryEntry(querySet)},
                [&](StoreTrees &trees, StoreWrites &) { setPublished(*trees.front(), id, dll, wuid); });
}

/// Stores a workunit that runs the query, and returns a new reference to it.
[[nodiscard]] inline IWorkUnit *createQueryWorkUnit(const IConstWorkUnit &query, const char *user)
{
    StoreWrites writes;
    const StringBuffer id = addQueryWorkUnit(writes, query, user);
    writes.run();
    return Owned<IWorkUnitFactory>(getWorkUnitFactory())->openForUpdate(id.text());
}
