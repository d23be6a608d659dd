// The recorder of index events. The node's start or an operator starts it.
#pragma once

#include "platform/observe/monitor.h"

/// both may be null; returns false if it was not started
bool startQuirnEventRecording(const char *options, const char *filename);
bool stopQuirnEventRecording(EventRecordingSummary *summary); ///< `summary` may be null; may be called
                                                              ///< again
