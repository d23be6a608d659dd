#pragma once

// Stores statistics in the tree of a workunit. Only this library uses this header. Callers have to hold the content
// lock.
//
//   <Statistics>
//    <Stat creatorType="4" creator="quirn" scopeType="3" scope="w1:graph1" kind="TimeElapsed" value="1200" .../>
//    <Graph name="graph1" ...><Scope name="w1:graph1:sg1:a2" NumRowsProcessed="3"/></Graph>
//   </Statistics>

#include "platform/core/containers.h"
#include "platform/workunit/state.h"

struct WorkUnitStatistic
{
    StatisticCreatorType creatorType;
    const char *creator;
    StatisticScopeType scopeType;
    const char *scope;
    StatisticKind kind;
    const char *description; // null: there is none
    uint64_t value;
    uint64_t count; // 0: not known; the same is true of `max`
    uint64_t max;
};
void writeStatistic(IPropertyTree &workunit, const WorkUnitStatistic &statistic, StatsMergeAction action);

/// Tells where the statistics of a graph are written, and what they belong to.
struct GraphStatisticsPlace
{
    StringAttr graph;
    StatisticCreatorType creatorType;
    StringAttr creator;
    unsigned wfid;
    unsigned subgraph; // 0: the whole graph
    bool merge;
};
IWUGraphStats *createWorkUnitGraphStats(WorkUnitState &state, const GraphStatisticsPlace &place);
