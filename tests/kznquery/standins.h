#pragma once

// Activities that only stand in a graph. They have the names of the engine's own, which a program's functions hide, so
// that these tests do not depend on what real activities ask of their helpers and files:
// on the server "regroup", "nonempty", "indexread", "remotegraph"; on agents "indexread", "keyedjoin", "remotegraph".

#include <string>

class ActivityArray;

/// "2 3<2 4<3:1 5{6 7<6}": each activity with its inputs as ids, ":n" for a further output, "!" for a dependency, its
/// child queries in braces.
std::string describeGraph(const ActivityArray *graph);
