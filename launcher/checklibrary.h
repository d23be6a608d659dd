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

/// Use it after checkLoading, which shows that each activity has a helper of its kind.
class LibraryCheck
{
public:
    explicit LibraryCheck(const IQueryDll &dll) : dll(dll) {}

    void checkGraph(const IPropertyTree &graph)
    {
        helpers.clear();
        parentRows.clear();
        for (const IPropertyTree &node : eachMatch(graph, "//node"))
            checkActivity(node);
        noteChildFormats(graph);
        for (const IPropertyTree &edge : eachMatch(graph, "//edge"))
            checkMadeRows(edge);
        for (const IPropertyTree &subgraph : eachMatch(graph, "node/att/graph"))
            for (auto &[id, helper] : helpers)
                checkChildQueries(subgraph, id, *helper);
    }

    /// Returns notes about child queries that their activities never run.
    const std::vector<std::string> &queryNotes() const { return notes; }
    /// Returns the numbers of helpers without an activity. Authors count from 1, so the numbers are small.
    std::string listUnusedHelpers() const
    {
        constexpr unsigned mostIds = 10000;
        std::string unused;
        for (unsigned id = 1; id < mostIds; ++id)
            if (!ids.count(id) && dll.getFactory(("fAc" + std::to_string(id)).c_str()))
                unused += (unused.empty() ? "" : ", ") + std::to_string(id);
        return unused;
    }

private:
    void checkActivity(const IPropertyTree &node)
    {
        const auto kind = VundActivityKind(node.readInt("att[@name='_kind']/@value"));
        const auto id = unsigned(node.readInt("@id"));
        if (kind <= VAKsubgraph)
            return noteParentRow(node);
        const HelperFactory create = dll.getFactory(("fAc" + std::to_string(id)).c_str());
        if (readsFiles(kind))
            if (const std::string mistake = ConditionCheck::findMistake(create, parentRows[id]); !mistake.empty())
                throwErrorf(MSGAUD_user, errorInternal, "Activity %u: %s", id, mistake.c_str());
        ids.insert(id);
        helpers[id].take(create());
        refuseIdleHelper(id, kind, *helpers[id]);
    }
    /// Some kinds, such as null, take any helper, and never ask it for anything but its format.
    static void refuseIdleHelper(unsigned id, VundActivityKind kind, const IHVundArg &helper)
    {
        const Owned<IHVundArg> any(new CVundArgOf<IHVundArg>);
        for (unsigned other = 0; helperServesKind(*any, kind) && other < VAKlast; ++other)
            if (const auto meant = VundActivityKind(other);
                !helperServesKind(*any, meant) && helperServesKind(helper, meant))
                throwErrorf(MSGAUD_user, errorInternal,
                            "Activity %u: its kind is %s, which does not use the helper. The helper is for %s", id,
                            getActivityText(kind), getActivityText(meant));
    }
    void noteChildFormats(const IPropertyTree &graph)
    {
        children.clear();
        for (const IPropertyTree &node : eachMatch(graph, "//node"))
            for (const IPropertyTree &activity : eachMatch(node, "att/graph/node"))
                if (const auto found = helpers.find(unsigned(activity.readInt("@id"))); found != helpers.end())
                    if (auto *result = dynamic_cast<IHVundLocalResultWriteArg *>(found->second.get()))
                        if (IOutputMetaData *format = result->queryOutputMeta())
                            children[unsigned(node.readInt("att[@name='_parentActivity']/@value"))]
                                    [result->querySequence()] = format;
    }
    void noteParentRow(const IPropertyTree &childQuery)
    {
        const auto parent = helpers.find(unsigned(childQuery.readInt("att[@name='_parentActivity']/@value")));
        if (auto *project = parent == helpers.end() ? nullptr : dynamic_cast<IHVundProjectArg *>(parent->second.get()))
            for (const IPropertyTree &node : eachMatch(childQuery, "att/graph/node"))
                parentRows[unsigned(node.readInt("@id"))] = project->queryChildFormat(NotFound);
    }
    /// Has the query's code make a row for the activity at the end of the edge.
    void checkMadeRows(const IPropertyTree &edge)
    {
        const auto from = unsigned(edge.readInt("@source")), to = unsigned(edge.readInt("@target"));
        const auto source = helpers.find(from), target = helpers.find(to);
        IOutputMetaData *const input = source != helpers.end() ? source->second->queryOutputMeta() : nullptr;
        if (!input || target == helpers.end() || !ConditionCheck::makesRows(*target->second))
            return;
        const HelperFactory create = dll.getFactory(("fAc" + std::to_string(to)).c_str());
        if (const std::string mistake = ConditionCheck::findMistakeInRow(create, input, parentRows[to], children[to]);
            !mistake.empty())
            throwErrorf(MSGAUD_user, errorInternal, "Activity %u: %s", to, mistake.c_str());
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
            const bool runsWithoutAsking = dynamic_cast<IHVundLoopArg *>(&helper) ||
                                           dynamic_cast<IHVundGraphLoopArg *>(&helper) ||
                                           dynamic_cast<IHVundRemoteArg *>(&helper);
            if (!asker.hasAsked && !runsWithoutAsking)
                notes.push_back("Activity " + std::to_string(id) + " has a child query, but does not run it");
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
            hasAsked = true;
            if (!known.count(id))
                unknown = id;
            return new Nothing;
        }
        std::set<int64_t> known;
        int64_t unknown = 0;
        bool hasAsked = false;
    };

    const IQueryDll &dll;
    std::vector<std::string> notes;
    std::set<unsigned> ids;                                    // of the activities of all graphs
    std::map<unsigned, Owned<IHVundArg>> helpers;              // of one graph, by the numbers of their activities
    std::map<unsigned, IOutputMetaData *> parentRows;          // what the activities of child queries get, if a row
    std::map<unsigned, ConditionCheck::ChildFormats> children; // of the child queries of these activities
};

/// Loads the library as a node does, but without its files, which each run would look for. Returns notes about what its
/// runs never use.
inline std::vector<std::string> checkLoading(const IQueryDll &dll)
{
    constexpr bool isDynamic = true, retryFailed = false;
    Owned<IQueryFactory> query(
        createServerQueryFactory("", linked(&dll), queryRootQuirnPackage(), nullptr, isDynamic, retryFailed));
    if (query->loadFailed())
        throwError(MSGAUD_user, errorInternal, query->queryErrorMessage());
    const ProcessFactory makeProcess = dll.getProcessFactory();
    return findUnused(*query, Owned<IOxtProcess>(makeProcess ? makeProcess() : nullptr).get());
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
    std::vector<std::string> notes = checkLoading(dll);
    LibraryCheck check(dll);
    for (unsigned i = 0; i < workunit->numGraphs(GraphTypeActivities); i++) {
        Owned<IWorkUnitGraph> graph(workunit->getGraph(i, GraphTypeActivities));
        Owned<IPropertyTree> tree(graph->getTree(false));
        check.checkGraph(*tree);
    }
    notes.insert(notes.end(), check.queryNotes().begin(), check.queryNotes().end());
    if (const std::string unused = check.listUnusedHelpers(); !unused.empty())
        notes.push_back("These helpers are never used, because there are no activities with their numbers: " + unused);
    return notes;
}

inline std::vector<std::string> checkQuery(const char *path)
{
    const std::string fullPath = std::filesystem::absolute(path);
    allowDllPath(fullPath.c_str());
    return checkQuery(*Owned<IQueryDll>(createQueryDll(fullPath.c_str())));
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

inline void checkLibrary(const char *path)
{
    try {
        for (const std::string &note : checkQuery(path))
            fprintf(stderr, "Note: %s: %s%s\n", path, note.c_str(), findLine(path, note.c_str()).c_str());
    } catch (IException *e) {
        Owned<IException> failure(e);
        StringBuffer message;
        e->errorMessage(message);
        throwErrorf(MSGAUD_user, e->errorCode(), "%s: %s%s", path, message.text(),
                    findLine(path, message.text()).c_str());
    }
}
