/*
 * Records statistics in two ways. One gatherer passes each value straight to the workunit, the
 * other collects the values of a graph in memory and writes them in one change when its GraphStats
 * ends. Both name a value by the path of the scopes open at that moment, so scopes have to be
 * ended in reverse order. writeStatistic stores a single value in the tree, merging it with an
 * existing element where the action allows it.
 */
#include "platform/workunit/statistics.h"
#include "platform/core/clock.h"
#include "platform/observe/keepgoing.h"
#include "platform/observe/log.h"
#include "platform/observe/timing.h"

#include <algorithm>
#include <map>

namespace {
uint64_t readValue(const IPropertyTree &tree, const char *attribute) { return uint64_t(tree.readInt64(attribute)); }
void writeValue(IPropertyTree &tree, const char *attribute, uint64_t value)
{
    StringBuffer text;
    tree.setAttribute(attribute, text.append(value).text());
}
// Null equals "", because writeStatistic stores a null scope or creator as "".
bool sameText(const char *left, const char *right) { return !strcmp(left ? left : "", right ? right : ""); }

/// Keeps the texts of the open scopes. Statistics are recorded for the innermost scope.
class ScopedGatherer : public CInterfaceOf<IStatisticGatherer>
{
public:
    void beginScope(const StatisticScopeId &scope) override
    {
        // Remembers the length to return to. With "w1" open, beginning graph1 pushes 2 and makes
        // the path "w1:graph1"; endScope cuts it back to 2 characters, which leaves "w1".
        ends.push_back(path.length());
        types.push_back(scope.type);
        appendScope(path, scope);
    }
    void endScope() override
    {
        REQUIRE(!ends.empty());
        path.setLength(ends.back());
        ends.pop_back();
        types.pop_back();
    }
    void addStatistic(StatisticKind kind, uint64_t value) override { updateStatistic(kind, value, StatsMergeReplace); }
    IStatisticCollection *getResult() override { throwUnexpectedCall("getResult"); }

protected:
    const char *queryScope() const { return path.text(); }
    // Outside of any scope a value is global, and its path is empty.
    StatisticScopeType queryScopeType() const { return types.empty() ? ScopeGlobal : types.back(); }

private:
    StringBuffer path;
    std::vector<unsigned> ends;
    std::vector<StatisticScopeType> types;
};

class GlobalGatherer final : public ScopedGatherer
{
public:
    explicit GlobalGatherer(IWorkUnit *wu) : wu(wu) {}
    void updateStatistic(StatisticKind kind, uint64_t value, StatsMergeAction action) override
    {
        // Each update counts as one measurement; the 0 says that the maximum is not known.
        wu->setStatistic(queryStatisticsComponentType(), queryStatisticsComponentName(), queryScopeType(), queryScope(),
                         kind, nullptr, value, 1, 0, action);
    }

private:
    Linked<IWorkUnit> wu;
};

class GraphGatherer final : public ScopedGatherer
{
public:
    using Values = std::map<StatisticKind, uint64_t>;

    void updateStatistic(StatisticKind kind, uint64_t value, StatsMergeAction action) override
    {
        // The first value of a kind in a scope is stored as it is, whatever the action. Scopes are
        // found by their whole path, so one that is entered again continues with its earlier
        // values.
        auto [at, isNew] = scopes[queryScope()].try_emplace(kind, value);
        if (!isNew)
            at->second = mergeStatistic(at->second, value, action);
    }
    // Leaves the gatherer unchanged, because a stored workunit repeats the change on a freshly
    // read element if another process wrote in between.
    void write(IPropertyTree &graph) const
    {
        for (const auto &[name, values] : scopes) {
            IPropertyTree *scope = graph.findChild("Scope", "@name", name.c_str());
            if (!scope) {
                Owned<IPropertyTree> made(createPTree("Scope"));
                made->setAttribute("@name", name.c_str());
                scope = graph.addChild(nullptr, made.detach());
            }
            for (auto [kind, value] : values)
                writeMerged(*scope, kind, value);
        }
    }

private:
    static void writeMerged(IPropertyTree &scope, StatisticKind kind, uint64_t value)
    {
        StringBuffer attribute("@");
        attribute.append(queryStatisticName(kind));
        // What is already stored merges by the mode of the kind, not by the action used while
        // gathering. For a kind that is summed, 3 stored and 5 gathered give 8.
        if (scope.queryAttribute(attribute.text()))
            value = mergeStatistic(readValue(scope, attribute.text()), value, queryMergeMode(kind));
        writeValue(scope, attribute.text(), value);
    }

    std::map<std::string, Values> scopes;
};

class GraphStats final : public CInterfaceOf<IWUGraphStats>
{
public:
    GraphStats(WorkUnitState &state, const GraphStatisticsPlace &place)
        : state(&state), place(place), gatherer(new GraphGatherer)
    {
        // These scopes stay open for good, so they start every path the caller records. The caller
        // must only end scopes it began itself.
        gatherer->beginScope({ScopeWorkflow, place.wfid});
        gatherer->beginScope({ScopeGraph, 0, 0, place.graph.get()});
        if (place.subgraph)
            gatherer->beginSubGraphScope(place.subgraph);
    }
    ~GraphStats() override
    {
        // An exception that left the destructor would end the process, so a failed write is logged
        // and these statistics are lost.
        try {
            write();
        } catch (...) {
            logCaught("Could not save the statistics of a graph");
        }
    }
    IStatisticGatherer *queryGatherer() override { return gatherer.get(); }

private:
    void write()
    {
        state->changeGraphStatistics(place.graph.get(), [this](IPropertyTree &graph) {
            // Without merging, the scopes of an earlier run are removed one by one first, so
            // writeMerged finds no old values.
            while (!place.merge && graph.remove("Scope")) {
            }
            graph.writeInt("@creatorType", place.creatorType);
            graph.setAttribute("@creator", place.creator.get());
            gatherer->write(graph);
        });
    }

    Linked<WorkUnitState> state;
    GraphStatisticsPlace place;
    Owned<GraphGatherer> gatherer;
};

// Scope, kind, creator and scope type identify a statistic. The creator type and description are
// not compared, so an existing element keeps its old ones. Of several matches the first is
// returned.
IPropertyTree *findStatistic(IPropertyTree &all, const WorkUnitStatistic &wanted)
{
    for (IPropertyTree &old : eachMatch(all, "Stat"))
        if (sameText(old.queryAttribute("@scope"), wanted.scope) &&
            sameText(old.queryAttribute("@kind"), queryStatisticName(wanted.kind)) &&
            sameText(old.queryAttribute("@creator"), wanted.creator) && old.readInt("@scopeType") == wanted.scopeType)
            return &old;
    return nullptr;
}
} // namespace

void writeStatistic(IPropertyTree &workunit, const WorkUnitStatistic &statistic, StatsMergeAction action)
{
    IPropertyTree *all = workunit.ensureChild("Statistics");
    // Appending skips the search and adds another element even if an equal one exists.
    if (IPropertyTree *old = action == StatsMergeAppend ? nullptr : findStatistic(*all, statistic)) {
        bool replaces = action == StatsMergeReplace;
        writeValue(*old, "@value", mergeStatistic(readValue(*old, "@value"), statistic.value, action));
        // When merging, counts add up and the larger maximum stays: count 2 and max 5 updated with
        // 1 and 9 become 3 and 9. Replacing gives 1 and 9.
        writeValue(*old, "@count", replaces ? statistic.count : readValue(*old, "@count") + statistic.count);
        writeValue(*old, "@max", replaces ? statistic.max : std::max(readValue(*old, "@max"), statistic.max));
        return;
    }
    Owned<IPropertyTree> made(createPTree("Stat"));
    made->writeInt("@creatorType", statistic.creatorType);
    made->setAttribute("@creator", statistic.creator ? statistic.creator : "");
    made->writeInt("@scopeType", statistic.scopeType);
    made->setAttribute("@scope", statistic.scope ? statistic.scope : "");
    made->setAttribute("@kind", queryStatisticName(statistic.kind));
    made->setAttribute("@description", statistic.description);
    writeValue(*made, "@value", statistic.value);
    writeValue(*made, "@count", statistic.count);
    writeValue(*made, "@max", statistic.max);
    all->addChild(nullptr, made.detach());
}

IWUGraphStats *createWorkUnitGraphStats(WorkUnitState &state, const GraphStatisticsPlace &place)
{
    return new GraphStats(state, place);
}

IStatisticGatherer *createGlobalStatisticGatherer(IWorkUnit *wu) { return new GlobalGatherer(wu); }

void updateWorkunitStat(IWorkUnit *wu, StatisticScopeType type, const char *scope, StatisticKind kind,
                        const char *description, uint64_t value)
{
    wu->setStatistic(queryStatisticsComponentType(), queryStatisticsComponentName(), type, scope, kind, description,
                     value, 1, 0, StatsMergeReplace);
}

void addTimeStamp(IWorkUnit *wu, StatisticScopeType type, const char *scope, StatisticKind kind, unsigned wfid)
{
    StringBuffer path;
    if (wfid)
        appendScope(path, {ScopeWorkflow, wfid});
    // Workflow 2 and scope "graph1" give "w2:graph1". Without a workflow the path is "graph1",
    // without a scope it is "w2".
    if (scope && *scope)
        path.append(path.isEmpty() ? "" : ":").append(scope);
    updateWorkunitStat(wu, type, path.text(), kind, nullptr, getTimeStampNowValue());
}

void updateWorkunitTimings(IWorkUnit *wu, ITimeReporter *timings)
{
    // The reporter passes totals, so they replace the stored ones; adding them would count earlier
    // times twice when this is called again.
    timings->forEach([wu](const char *name, uint64_t count, uint64_t totalNs, uint64_t maxNs) {
        wu->setStatistic(queryStatisticsComponentType(), queryStatisticsComponentName(), ScopeSection, name,
                         StTimeElapsed, name, totalNs, count, maxNs, StatsMergeReplace);
    });
}
