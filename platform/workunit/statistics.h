#pragma once

// How statistics are kept in a workunit's tree. Used inside this library alone; callers hold the content lock.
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
    const char *description; // null = none
    uint64_t value;
    uint64_t count; // 0 = unknown, like max
    uint64_t max;
};
void writeStatistic(IPropertyTree &workunit, const WorkUnitStatistic &statistic, StatsMergeAction action);

/// The place of a graph's statistics: where they are written and what they are of.
struct GraphStatisticsPlace
{
    StringAttr graph;
    StatisticCreatorType creatorType;
    StringAttr creator;
    unsigned wfid;
    unsigned subgraph; // 0 = the whole graph
    bool merge;
};
IWUGraphStats *createWorkUnitGraphStats(WorkUnitState &state, const GraphStatisticsPlace &place);
