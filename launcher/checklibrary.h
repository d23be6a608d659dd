#pragma once

// Checks whether a finished query library keeps the contract with the engine: the version of the helper interface, a
// helper of the right kind for every activity, rows of one format along each edge, and whether a node could load it.
// Throws if something is wrong.

#include "kzn/kznplan/querydll.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznplan/queryoptions.h"
#include "kzn/kznquery/graphcheck.h"
#include "kzn/kznstate/package.h"
#include "launcher/checkcode.h"
#include "platform/core/error.h"
#include "platform/loader/dllserver.h"
#include "platform/loader/filenames.h"
#include "platform/loader/steplines.h"
#include "platform/runtime/activities.h"
#include "platform/runtime/kinds.h"
#include "platform/workunit/workunit.h"

#include <filesystem>
#include <set>
#include <string>
#include <vector>

inline void addSteps(std::vector<LoadedStep> &steps, const ActivityArray &graph, bool isInChildQuery)
{
    for (unsigned i = 0; i < graph.ordinality(); ++i) {
        const IQuirnServerActivityFactory &activity = graph.serverItem(i);
        steps.push_back({graph, activity, isInChildQuery});
        unsigned id;
        for (unsigned j = 0; const ActivityArray *child = activity.queryChildQuery(j, id); ++j)
            addSteps(steps, *child, true);
    }
}

inline std::vector<LoadedStep> listSteps(const IQueryFactory &query)
{
    std::vector<LoadedStep> steps;
    StringArray graphs;
    query.getGraphNames(graphs);
    for (unsigned i = 0; i < graphs.length(); ++i) {
        const ActivityArray &graph = *query.lookupGraphActivities(graphs.item(i));
        addSteps(steps, graph, graph.isLibrary());
    }
    return steps;
}

/// Some kinds, such as null, take any helper, and never ask it for anything but its format.
inline void refuseIdleHelper(const LoadedStep &step)
{
    const IQuirnServerActivityFactory &activity = step.activity;
    const Owned<IHVundArg> any(new CVundArgOf<IHVundArg>), helper(&activity.getHelper());
    for (unsigned other = 0; helperServesKind(*any, activity.getKind()) && other < VAKlast; ++other)
        if (const auto meant = VundActivityKind(other);
            !helperServesKind(*any, meant) && helperServesKind(*helper, meant))
            throwErrorf(MSGAUD_user, errorInternal,
                        "Activity %u: its kind is %s, which does not use the helper. The helper is for %s%s",
                        activity.queryId(), getActivityText(activity.getKind()), getActivityText(meant),
                        step.findLine().c_str());
}

/// Throws what is known to be wrong with the helpers of a loaded query, and adds notes about what may be.
inline void checkHelpers(const std::vector<LoadedStep> &steps, std::vector<std::string> &notes)
{
    for (const LoadedStep &step : steps)
        refuseIdleHelper(step);
    for (const auto &[step, isKnown, text] : CodeCheck::judge(steps)) {
        notes.push_back("Activity " + std::to_string(step.activity.queryId()) + ": " + text + step.findLine());
        if (isKnown)
            throwError(MSGAUD_user, errorInternal, notes.back().c_str());
    }
}

/// Loads the library as a node does, but without its files, which each run would look for.
inline Owned<IQueryFactory> loadAlone(const IQueryDll &dll)
{
    constexpr bool isDynamic = true, retryFailed = false;
    Owned<IQueryFactory> query(
        createServerQueryFactory("", linked(&dll), queryRootQuirnPackage(), nullptr, isDynamic, retryFailed));
    if (query->loadFailed())
        throwError(MSGAUD_user, errorInternal, query->queryErrorMessage());
    return query;
}

/// Returns the numbers of helpers without an activity. Authors count from 1, so the numbers are small.
inline std::string listUnusedHelpers(const IQueryDll &dll, const std::vector<LoadedStep> &steps)
{
    std::set<unsigned> activities;
    for (const LoadedStep &step : steps)
        activities.insert(step.activity.queryId());
    constexpr unsigned mostIds = 10000;
    std::string unused;
    for (unsigned id = 1; id < mostIds; ++id)
        if (!activities.count(id) && dll.getFactory(("fAc" + std::to_string(id)).c_str()))
            unused += (unused.empty() ? "" : ", ") + std::to_string(id);
    return unused;
}

/// Throws what has to be mended, and returns notes about what may be a mistake.
inline std::vector<std::string> checkQuery(const IQueryDll &dll)
{
    const IConstWorkUnit *workunit = dll.queryWorkUnit();
    if (!workunit)
        throwError(MSGAUD_user, errorInternal, "This library has no query");
    checkWorkunitVersionConsistency(&dll);
    std::string option;
    if (const std::string mistake = findWrongOption(*workunit, option); !mistake.empty())
        throwErrorf(MSGAUD_user, errorInternal, "%s%s", mistake.c_str(),
                    findLineOfOption(dll.queryDll()->queryPath(), option.c_str()).c_str());
    const Owned<IQueryFactory> query = loadAlone(dll);
    const ProcessFactory makeProcess = dll.getProcessFactory();
    std::vector<std::string> notes =
        findDoubtful(*query, Owned<IOxtProcess>(makeProcess ? makeProcess() : nullptr).get());
    const std::vector<LoadedStep> steps = listSteps(*query);
    checkHelpers(steps, notes);
    if (const std::string unused = listUnusedHelpers(dll, steps); !unused.empty())
        notes.push_back("These helpers are never used, because there are no activities with their numbers: " + unused);
    return notes;
}

inline std::vector<std::string> checkQuery(const char *path)
{
    const std::string fullPath = std::filesystem::absolute(path);
    allowDllPath(fullPath.c_str());
    return checkQuery(*Owned<IQueryDll>(createQueryDll(fullPath.c_str())));
}

inline void checkLibrary(const char *path)
{
    try {
        for (const std::string &note : checkQuery(path))
            fprintf(stderr, "Note: %s: %s\n", path, note.c_str());
    } catch (IException *e) {
        Owned<IException> failure(e);
        throwErrorf(MSGAUD_user, e->errorCode(), "%s: %s", path, messageOf(*e).c_str());
    }
}
