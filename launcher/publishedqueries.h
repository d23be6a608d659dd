#pragma once

// Visits the queries in the cluster store, and the activities of their graphs.

#include "platform/store/store.h"
#include "platform/tree/tree.h"
#include "platform/workunit/workunit.h"

#include <cstring>

static constexpr unsigned storeTimeoutMs = 30000;

/// Calls visit(node) for each activity. `workunit` may be null.
template <class Visit> void forEachActivity(const IConstWorkUnit *workunit, Visit visit)
{
    for (unsigned i = 0; workunit && i < workunit->numGraphs(GraphTypeActivities); ++i) {
        Owned<IWorkUnitGraph> graph(workunit->getGraph(i, GraphTypeActivities));
        Owned<IPropertyTree> tree(graph->getTree(false));
        for (const IPropertyTree &node : eachMatch(*tree, "//node"))
            visit(node);
    }
}

/// Calls visit(querySet, query, workunit) for each published query. The first two are names.
template <class Visit> void forEachPublishedQuery(Visit visit)
{
    Owned<IRemoteConnection> all(querySDS().connect("QuerySets", 0, StoreModeNone, storeTimeoutMs));
    if (!all)
        return;
    Owned<IWorkUnitFactory> workunits(getWorkUnitFactory());
    for (const IPropertyTree &set : eachMatch(all->queryTree(), "QuerySet"))
        for (const IPropertyTree &query : eachMatch(set, "Query"))
            if (const char *wuid = query.queryAttribute("@wuid"))
                if (const Owned<IConstWorkUnit> workunit{workunits->open(wuid)})
                    visit(set.queryAttribute("@id"), query.queryAttribute("@id"), *workunit);
}
