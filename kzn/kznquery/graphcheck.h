#pragma once

#include "platform/core/containers.h"

class ActivityArray;

/// Refuses a graph that could not run: an activity without an input that it reads, one that waits for itself, an output
/// with two readers. Child queries included.
void checkGraph(const ActivityArray &activities);
/// Refuses a graph of the server in which an activity would read rows as something else than they are. The graph has
/// passed checkGraph.
void checkFormats(const ActivityArray &graph);
/// Refuses calls of a query's own graphs that lead back to the caller, or don't fit what they call.
void checkCalls(const MapStringToMyClass<ActivityArray> &graphs);
