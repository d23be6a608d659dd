#pragma once

#include "platform/core/containers.h"

class ActivityArray;

/// Refuses a graph that could not run: an activity without an input that it reads, one that waits for itself, an output
/// with two readers. Child queries included.
void checkGraph(const ActivityArray &activities);
/// Refuses graphs of a query that call themselves.
void checkCalls(const MapStringToMyClass<ActivityArray> &graphs);
