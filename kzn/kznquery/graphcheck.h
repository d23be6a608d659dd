#pragma once

#include "platform/core/containers.h"
#include "platform/runtime/helperbase.h"

class ActivityArray;
class IConstWorkUnit;
struct IOxtProcess;

/// The first helper of an activity. Refuses one of another kind, and formats that do not go with what it does.
IHVundArg *createFirstHelper(HelperFactory, unsigned activityId, VundActivityKind);
/// Refuses a graph that could not run: an activity without an input that it reads, one that waits for itself, an output
/// with two readers, rows without a format. Child queries included.
void checkGraph(const ActivityArray &activities);
/// Refuses a graph of the server in which an activity would read rows as something else than they are, and completes
/// the formats by what follows from the graph: that rows come in groups. The graph has passed checkGraph.
void settleFormats(const ActivityArray &graph);
/// Tells outputs of the same result their places in it: at once or one after another, they write it in the graph's
/// order.
void placeResults(const ActivityArray &graph);
/// Refuses calls of a query's own graphs that lead back to the caller, or don't fit what they call.
void checkCalls(const MapStringToMyClass<ActivityArray> &graphs);
/// Refuses a process that runs graphs which there are not, results that a client could not tell apart, and a file that
/// two activities write at the same time.
void checkProcess(const MapStringToMyClass<ActivityArray> &graphs, IOxtProcess &process);
/// Refuses what only a workunit from a queue can do.
void checkIsServable(const IConstWorkUnit &workunit);
