// quirncheck libNAME.so ...
// Loads finished query libraries and looks whether they keep the contract with the engine: the version of the helper
// interface, and a helper of the right kind for every activity.
#include "kzn/kznplan/querydll.h"
#include "platform/core/error.h"
#include "platform/loader/dllserver.h"
#include "platform/runtime/activities.h"
#include "platform/runtime/activitytext.h"
#include "platform/tree/tree.h"
#include "platform/workunit/workunit.h"

#include <cstdio>
#include <filesystem>

static void checkHelper(const IQueryDll &dll, const IPropertyTree &node)
{
    VundActivityKind kind = VAKnone;
    for (const IPropertyTree &att : eachMatch(node, "att[@name='_kind']"))
        kind = VundActivityKind(att.readInt("@value"));
    if (kind <= VAKsubgraph)
        return;
    unsigned id = unsigned(node.readInt("@id"));
    StringBuffer name("fAc");
    HelperFactory create = dll.getFactory(name.append(id).text());
    if (!create)
        throwErrorf(errorInternal, "Activity %u (%s): %s is not exported", id, getActivityText(kind), name.text());
    Owned<IHVundArg> helper(create());
    if (!helper || !helperServesKind(*helper, kind))
        throwErrorf(errorInternal, "Activity %u: its helper is not one for %s", id, getActivityText(kind));
}

static void checkLibrary(const char *path)
{
    std::string fullPath = std::filesystem::absolute(path);
    allowDllPath(fullPath.c_str());
    Owned<IQueryDll> dll(createQueryDll(fullPath.c_str()));
    const IConstWorkUnit *workunit = dll->queryWorkUnit();
    if (!workunit)
        throwError(errorInternal, "It holds no workunit");
    checkWorkunitVersionConsistency(dll.get());
    for (unsigned i = 0; i < workunit->numGraphs(GraphTypeActivities); i++) {
        Owned<IWorkUnitGraph> graph(workunit->getGraph(i, GraphTypeActivities));
        Owned<IPropertyTree> tree(graph->getTree(false));
        for (const IPropertyTree &node : eachMatch(*tree, "//node"))
            checkHelper(*dll, node);
    }
}

int main(int argc, char **argv)
{
    int failures = argc < 2;
    if (failures)
        fputs("Usage: quirncheck LIBRARY...\n", stderr);
    for (int i = 1; i < argc; i++) {
        try {
            checkLibrary(argv[i]);
        } catch (IException *e) {
            Owned<IException> failure(e);
            StringBuffer message;
            fprintf(stderr, "%s: %s\n", argv[i], e->errorMessage(message).text());
            failures++;
        }
    }
    return failures ? 1 : 0;
}
