#pragma once

// Whether a finished query library keeps the contract with the engine: the version of the helper interface, a helper of
// the right kind for every activity, rows of one format along each edge, and results that can be told apart. Throws
// what is wrong.

#include "kzn/kznplan/querydll.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznstate/package.h"
#include "platform/core/error.h"
#include "platform/loader/dllserver.h"
#include "platform/runtime/activities.h"
#include "platform/runtime/activitytext.h"
#include "platform/tree/tree.h"
#include "platform/workunit/workunit.h"

#include <filesystem>
#include <map>
#include <set>
#include <string>

class LibraryCheck
{
public:
    explicit LibraryCheck(const IQueryDll &dll) : dll(dll) {}

    void checkGraph(const IPropertyTree &graph)
    {
        activities.clear();
        numbers.clear();
        names.clear();
        for (const IPropertyTree &node : eachMatch(graph, "//node"))
            checkActivity(node);
        for (const IPropertyTree &edge : eachMatch(graph, "//edge"))
            checkFormats(unsigned(edge.readInt("@source")), unsigned(edge.readInt("@target")));
    }

private:
    struct Activity
    {
        VundActivityKind kind = VAKnone;
        Owned<IHVundArg> helper;
    };

    void checkActivity(const IPropertyTree &node)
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
            throwErrorf(MSGAUD_user, errorInternal, "Activity %u: its helper is not one for %s", id,
                        getActivityText(kind));
        const bool isAlternative = node.readBool("att[@name='_internal']/@value"); // a condition runs it
        if (auto *result = dynamic_cast<IHVundWorkUnitWriteArg *>(helper.get()); result && !isAlternative)
            checkResult(id, *result);
        activities[id] = {kind, std::move(helper)};
    }
    void checkResult(unsigned id, IHVundWorkUnitWriteArg &result)
    {
        const int number = result.getSequence();
        const char *name = result.queryName();
        if (number < 0 || (result.getFlags() & POFextend))
            return;
        const bool isNew = numbers.insert(number).second;
        if (!isNew || (name && !names.insert(name).second))
            throwErrorf(MSGAUD_user, errorInternal, "Activity %u: another result has the %s %s", id,
                        isNew ? "name" : "number", isNew ? name : std::to_string(number).c_str());
    }

    /// Their helpers say what they give, which is what they get.
    static bool passesRowsOn(VundActivityKind kind)
    {
        for (VundActivityKind known : {VAKfilter, VAKsort, VAKtopn, VAKfirstn, VAKsample, VAKenth, VAKsplit, VAKfunnel,
                                       VAKmerge, VAKsorted, VAKlimit, VAKworkunitwrite, VAKlocalresultwrite,
                                       VAKdiskwrite, VAKindexwrite, VAKcsvwrite, VAKxmlwrite, VAKjsonwrite})
            if (kind == known)
                return true;
        return false;
    }
    void checkFormats(unsigned from, unsigned to)
    {
        const auto source = activities.find(from), target = activities.find(to);
        if (source == activities.end() || target == activities.end() || source->second.kind == VAKlibrarycall ||
            !passesRowsOn(target->second.kind))
            return;
        const char *given = rtlLayoutText(source->second.helper->queryOutputMeta());
        const char *wanted = rtlLayoutText(target->second.helper->queryOutputMeta());
        if (given && wanted && strcmp(given, wanted) != 0)
            throwErrorf(MSGAUD_user, errorInternal, "Activity %u has rows of \"%s\", but gets \"%s\" from %u", to,
                        wanted, given, from);
    }

    const IQueryDll &dll;
    // Of one graph
    std::map<unsigned, Activity> activities;
    std::set<int> numbers; // of the results
    std::set<std::string> names;
};

/// Loads it as a node does, but for its files, which each run would look for.
inline void checkLoading(const IQueryDll *taken)
{
    constexpr bool isDynamic = true, retryFailed = false;
    Owned<IQueryFactory> query(
        createServerQueryFactory("", taken, queryRootQuirnPackage(), nullptr, isDynamic, retryFailed));
    if (query->loadFailed())
        throwError(MSGAUD_user, errorInternal, query->queryErrorMessage());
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
    LibraryCheck check(*dll);
    for (unsigned i = 0; i < workunit->numGraphs(GraphTypeActivities); i++) {
        Owned<IWorkUnitGraph> graph(workunit->getGraph(i, GraphTypeActivities));
        Owned<IPropertyTree> tree(graph->getTree(false));
        check.checkGraph(*tree);
    }
    checkLoading(dll.getLink());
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
