#pragma once
#include "platform/core/types.h"

/// How a graph runs its sinks.
enum class SinkMode : byte
{
    Parallel = 0,
    ParallelPersistent = 1,
    Sequential = 2,
    Automatic = 3,
    AutomaticPersistent = 4,
    AutomaticParallel = 5
};

/// Reads a mode in any case: "parallel", "parallelpersistent", "sequential", "automatic", "automatic-parallel",
/// "automatic-persistent". Any other text warns and gives Automatic.
SinkMode getSinkMode(const char *text);
