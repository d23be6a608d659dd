#pragma once

class ActivityArray;

/// Refuses a graph that could not run: an activity without an input that it reads, or one that waits for itself. Child
/// queries included.
void checkGraph(const ActivityArray &activities);
