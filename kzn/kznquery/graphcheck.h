#pragma once

#include "platform/core/containers.h"
#include "platform/runtime/helperbase.h"
#include "platform/runtime/kinds.h"

#include <functional>
#include <string>
#include <vector>

class ActivityArray;
class IConstWorkUnit;
class IQueryFactory;
struct IOxtProcess;

/// Makes the first helper of an activity. Refuses a helper of another kind, and formats that do not fit what the
/// activity does.
IHVundArg *createFirstHelper(HelperFactory, unsigned activityId, VundActivityKind);
/// Refuses a graph that could not run: an activity that lacks an input or waits for itself, an output with two readers,
/// rows without a format, or a result or file that agents would have to write. Child queries are checked, too.
void checkGraph(const ActivityArray &activities);
/// Refuses a graph of the server in which an activity would misread its rows. Completes the formats with what follows
/// from the graph, which is whether rows come in groups. The graph has to have passed checkGraph. `isNew`: the query is
/// checked before it is published. Then fields also need the same names, and each result that is read needs a writer.
/// Nodes do not insist on this, so that a build with more rules still serves what is published.
void settleFormats(const ActivityArray &graph, bool isNew = false);
/// Gives outputs that write the same result their places in it. The result then has the order of the graph, whether
/// they write in parallel or one after another.
void placeResults(const ActivityArray &graph);
/// Refuses a library that has no graph for its callers, or writes results or files itself: callers only run what they
/// read.
void checkLibrary(const MapStringToMyClass<ActivityArray> &graphs);
/// Returns the graph of a library that a query calls, or null if the library is not known yet.
using LibraryGraphFinder = std::function<const ActivityArray *(const char *library)>;
/// Refuses calls that do not fit the graph that they call, and those of a query's own graphs that lead back to the
/// caller.
void checkCalls(const MapStringToMyClass<ActivityArray> &graphs, const LibraryGraphFinder &findLibrary);
/// Refuses a process that runs graphs that do not exist, results that a client could not distinguish, and a file that
/// two activities write at the same time.
void checkProcess(const MapStringToMyClass<ActivityArray> &graphs, IOxtProcess &process);
/// Returns notes about activities, graphs and helpers that no run uses. A process with code of its own may run any
/// graph.
std::vector<std::string> findIdleParts(const IQueryFactory &query);
/// Refuses operations that only a workunit from a queue can perform.
void checkIsServable(const IConstWorkUnit &workunit);
