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

/// Reads a mode, ignoring case: "parallel", "parallelpersistent", "sequential", "automatic", "automatic-parallel",
/// "automatic-persistent". For any other text, logs a warning and returns Automatic.
SinkMode getSinkMode(const char *text);
