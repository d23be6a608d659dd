#pragma once

// Checks whether a finished query library keeps the contract with the engine: the version of the helper interface, a
// helper of the right kind for every activity, rows of one format along each edge, and whether a node could load it.
// Throws if something is wrong.

#include "kzn/kznplan/querydll.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznplan/queryoptions.h"
#include "kzn/kznquery/graphcheck.h"
#include "kzn/kznstate/package.h"
#include "launcher/checkconditions.h"
#include "platform/core/error.h"
#include "platform/loader/dllserver.h"
#include "platform/loader/filenames.h"
#include "platform/loader/steplist.h"
#include "platform/runtime/activities.h"
#include "platform/runtime/kinds.h"
#include "platform/tree/tree.h"
#include "platform/workunit/workunit.h"

#include <filesystem>
#include <map>
#include <set>
#include <string>

/// Use it after checkLoading, which shows that each activity has a helper of its kind.
class LibraryCheck
{
public:
    explicit LibraryCheck(const IQueryDll &dll) : dll(dll) {}

    void checkGraph(const IPropertyTree &graph)
    {
        activities.clear();
        for (const IPropertyTree &node : eachMatch(graph, "//node"))
            checkActivity(node);
        for (const IPropertyTree &edge : eachMatch(graph, "//edge"))
            checkNames(edge);
        for (const IPropertyTree &subgraph : eachMatch(graph, "node/att/graph"))
            for (auto &[id, activity] : activities)
                checkChildQueries(subgraph, id, *activity.helper);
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
        if (readsFiles(kind))
            if (const std::string mistake = ConditionCheck::findMistake(create); !mistake.empty())
                throwErrorf(MSGAUD_user, errorInternal, "Activity %u: %s", id, mistake.c_str());
        activities[id] = {kind, Owned<IHVundArg>(create())};
    }
    /// Asks for child queries in the way in which the activity does when it first runs. Everything else can only be
    /// checked during a run.
    void checkChildQueries(const IPropertyTree &graph, unsigned id, IHVundArg &helper)
    {
        ChildQueryAsker asker;
        for (const IPropertyTree &node : eachMatch(graph, "node"))
            if (unsigned(node.readInt("att[@name='_parentActivity']/@value")) == id)
                asker.known.insert(node.readInt("@id"));
        if (asker.known.empty())
            return;
        try {
            helper.onCreate(&asker, nullptr, nullptr);
        } catch (IException *e) {
            Owned<IException> refused(e);
        } catch (const std::exception &) {
        }
        if (asker.unknown)
            throwErrorf(MSGAUD_user, errorInternal,
                        "Activity %u asks for child query %lld, but its child query is %lld", id,
                        (long long)asker.unknown, (long long)*asker.known.begin());
    }
    struct ChildQueryAsker : CRefusingCodeContext
    {
        struct Nothing : CInterfaceOf<IVundChildGraph>
        {
            IOxtGraphResults *evaluate(unsigned, const byte *) override { throwUnexpectedCall("evaluate"); }
        };
        IVundChildGraph *resolveChildQuery(int64_t id, IHVundArg *) override
        {
            if (!known.count(id))
                unknown = id;
            return new Nothing;
        }
        std::set<int64_t> known;
        int64_t unknown = 0;
    };

    /// Rows whose fields have another order can be read, but the values would be in the wrong fields.
    void checkNames(const IPropertyTree &edge)
    {
        const auto from = unsigned(edge.readInt("@source")), to = unsigned(edge.readInt("@target"));
        const auto source = activities.find(from), target = activities.find(to);
        const auto input = unsigned(edge.readInt("att[@name='_targetIndex']/@value"));
        if (source == activities.end() || target == activities.end() || source->second.kind == VAKlibrarycall ||
            !passesRowsOn(target->second.kind, *target->second.helper, input))
            return;
        const char *given = rtlLayoutText(source->second.helper->queryOutputMeta());
        const char *wanted = rtlLayoutText(target->second.helper->queryOutputMeta());
        if (given && wanted && strcmp(given, wanted) != 0)
            throwErrorf(MSGAUD_user, errorInternal, "Activity %u has rows of \"%s\", but gets \"%s\" from %u", to,
                        wanted, given, from);
    }

    const IQueryDll &dll;
    // The activities of one graph.
    std::map<unsigned, Activity> activities;
};

/// Loads the library as a node does, but without its files, which each run would look for.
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
        throwError(MSGAUD_user, errorInternal, "This library has no query");
    checkWorkunitVersionConsistency(dll.get());
    if (const std::string mistake = findWrongOption(*workunit); !mistake.empty())
        throwError(MSGAUD_user, errorInternal, mistake.c_str());
    checkLoading(dll.getLink());
    LibraryCheck check(*dll);
    for (unsigned i = 0; i < workunit->numGraphs(GraphTypeActivities); i++) {
        Owned<IWorkUnitGraph> graph(workunit->getGraph(i, GraphTypeActivities));
        Owned<IPropertyTree> tree(graph->getTree(false));
        check.checkGraph(*tree);
    }
}

/// Returns " (line 12)" for a message that begins with "Activity 7", if the source of the library lists the steps.
inline std::string findLine(const char *path, const char *message)
{
    unsigned id = 0;
    const unsigned line = sscanf(message, "Activity %u", &id) == 1 ? findLineOfStep(path, id) : 0;
    return line ? " (line " + std::to_string(line) + ")" : "";
}

inline void checkLibrary(const char *path)
{
    try {
        checkQuery(path);
    } catch (IException *e) {
        Owned<IException> failure(e);
        StringBuffer message;
        e->errorMessage(message);
        throwErrorf(MSGAUD_user, e->errorCode(), "%s: %s%s", path, message.text(),
                    findLine(path, message.text()).c_str());
    }
}
