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
#include "platform/loader/elffile.h"
#include "platform/loader/embed.h"
#include "platform/loader/filenames.h"
#include "platform/loader/steptable.h"
#include "platform/runtime/activities.h"
#include "platform/runtime/kinds.h"
#include "platform/tree/tree.h"
#include "platform/workunit/workunit.h"

#include <filesystem>
#include <map>
#include <set>
#include <string>
#include <vector>

/// What only the helpers of a loaded query know.
class LibraryCheck
{
public:
    explicit LibraryCheck(const IQueryFactory &query)
    {
        StringArray graphs;
        query.getGraphNames(graphs);
        for (unsigned i = 0; i < graphs.length(); ++i)
            checkGraph(*query.lookupGraphActivities(graphs.item(i)), false);
    }

    std::vector<std::string> notes; // about child queries that their activities never run
    std::set<unsigned> ids;         // of all activities

private:
    void checkGraph(const ActivityArray &graph, bool isChildQuery)
    {
        for (unsigned i = 0; i < graph.ordinality(); ++i) {
            const IQuirnServerActivityFactory &activity = graph.serverItem(i);
            ids.insert(activity.queryId());
            refuseIdleHelper(activity);
            const std::string mistake = CodeCheck::findMistake(graph, activity, isChildQuery || graph.isLibrary());
            if (mistake == CodeCheck::unusedQuery)
                notes.push_back("Activity " + std::to_string(activity.queryId()) + " " + mistake);
            else if (!mistake.empty())
                throwErrorf(MSGAUD_user, errorInternal, "Activity %u: %s", activity.queryId(), mistake.c_str());
            unsigned childId;
            for (unsigned j = 0; const ActivityArray *child = activity.queryChildQuery(j, childId); ++j)
                checkGraph(*child, true);
        }
    }
    /// Some kinds, such as null, take any helper, and never ask it for anything but its format.
    static void refuseIdleHelper(const IQuirnServerActivityFactory &activity)
    {
        const Owned<IHVundArg> any(new CVundArgOf<IHVundArg>), helper(&activity.getHelper());
        for (unsigned other = 0; helperServesKind(*any, activity.getKind()) && other < VAKlast; ++other)
            if (const auto meant = VundActivityKind(other);
                !helperServesKind(*any, meant) && helperServesKind(*helper, meant))
                throwErrorf(MSGAUD_user, errorInternal,
                            "Activity %u: its kind is %s, which does not use the helper. The helper is for %s",
                            activity.queryId(), getActivityText(activity.getKind()), getActivityText(meant));
    }
};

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
inline std::string listUnusedHelpers(const IQueryDll &dll, const std::set<unsigned> &activities)
{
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
    if (const std::string mistake = findWrongOption(*workunit); !mistake.empty())
        throwError(MSGAUD_user, errorInternal, mistake.c_str());
    const Owned<IQueryFactory> query = loadAlone(dll);
    const ProcessFactory makeProcess = dll.getProcessFactory();
    std::vector<std::string> notes =
        findUnused(*query, Owned<IOxtProcess>(makeProcess ? makeProcess() : nullptr).get());
    const LibraryCheck check(*query);
    notes.insert(notes.end(), check.notes.begin(), check.notes.end());
    if (const std::string unused = listUnusedHelpers(dll, check.ids); !unused.empty())
        notes.push_back("These helpers are never used, because there are no activities with their numbers: " + unused);
    return notes;
}

inline Owned<IQueryDll> openLibrary(const char *path)
{
    const std::string fullPath = std::filesystem::absolute(path);
    allowDllPath(fullPath.c_str());
    return Owned<IQueryDll>(createQueryDll(fullPath.c_str()));
}

/// Returns " (line 12)" for a message about a step or an option, if the source of the library lists them.
inline std::string findLine(const char *path, const char *message)
{
    int id = 0;
    char option[100] = "";
    if (sscanf(message, "Activity %d", &id) != 1 && sscanf(message, "Edge %*s from %d", &id) != 1 &&
        sscanf(message, "Internal error: id = %d", &id) != 1 &&
        sscanf(message, "There is no option %99[^;]", option) != 1)
        sscanf(message, "The option %99s", option);
    const QueryDescription listed = readListedSteps(readObjectSection(path, QUIRN_STEP_SECTION));
    for (const auto &[element, line] : listed.lines)
        if (id ? element->readInt("@id") == id
               : !strcmp(element->queryName(), "Option") && !strcmp(element->queryAttribute("@name"), option))
            return " (line " + std::to_string(line) + ")";
    return "";
}

/// Prints the notes, and returns the library, which is only loaded once as long as somebody has it.
inline Owned<IQueryDll> checkLibrary(const char *path)
{
    try {
        Owned<IQueryDll> library = openLibrary(path);
        for (const std::string &note : checkQuery(*library))
            fprintf(stderr, "Note: %s: %s%s\n", path, note.c_str(), findLine(path, note.c_str()).c_str());
        return library;
    } catch (IException *e) {
        Owned<IException> failure(e);
        StringBuffer message;
        e->errorMessage(message);
        throwErrorf(MSGAUD_user, e->errorCode(), "%s: %s%s", path, message.text(),
                    findLine(path, message.text()).c_str());
    }
}
