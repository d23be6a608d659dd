#pragma once
#include "platform/observe/traceflags.h"

/// The trace flags that the configuration, workunits and requests set by name.
extern const TraceOptions quirnTraceOptions;
