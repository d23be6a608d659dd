#pragma once

// Whether a finished query library keeps the contract with the engine: the version of the helper interface, and a
// helper of the right kind for every activity. Throws what is wrong.

#include "kzn/kznplan/querydll.h"
#include "platform/core/error.h"
#include "platform/loader/dllserver.h"
#include "platform/runtime/activities.h"
#include "platform/runtime/activitytext.h"
#include "platform/tree/tree.h"
#include "platform/workunit/workunit.h"

#include <filesystem>

inline void checkHelper(const IQueryDll &dll, const IPropertyTree &node)
{
    const auto kind = VundActivityKind(node.readInt("att[@name='_kind']/@value"));
    if (kind <= VAKsubgraph)
        return;
    const auto id = unsigned(node.readInt("@id"));
    const HelperFactory create = dll.getFactory(("fAc" + std::to_string(id)).c_str());
    if (!create)
        throwErrorf(MSGAUD_user, errorInternal, "Activity %u (%s) has no helper: add QUIRN_HELPER(%u, ...)", id,
                    getActivityText(kind), id);
    Owned<IHVundArg> helper(create());
    if (!helper || !helperServesKind(*helper, kind))
        throwErrorf(MSGAUD_user, errorInternal, "Activity %u: its helper is not one for %s", id, getActivityText(kind));
}

inline void checkQuery(const char *path)
{
    const std::string fullPath = std::filesystem::absolute(path);
    allowDllPath(fullPath.c_str());
    Owned<IQueryDll> dll(createQueryDll(fullPath.c_str()));
    const IConstWorkUnit *workunit = dll->queryWorkUnit();
    if (!workunit)
        throwError(MSGAUD_user, errorInternal, "It holds no query");
    checkWorkunitVersionConsistency(dll.get());
    for (unsigned i = 0; i < workunit->numGraphs(GraphTypeActivities); i++) {
        Owned<IWorkUnitGraph> graph(workunit->getGraph(i, GraphTypeActivities));
        Owned<IPropertyTree> tree(graph->getTree(false));
        for (const IPropertyTree &node : eachMatch(*tree, "//node"))
            checkHelper(*dll, node);
    }
}

inline void checkLibrary(const char *path)
{
    try {
        checkQuery(path);
    } catch (IException *e) {
        Owned<IException> failure(e);
        StringBuffer message;
        throwErrorf(MSGAUD_user, e->errorCode(), "%s: %s", path, e->errorMessage(message).text());
    }
}
