// The recorder of index and query events, started by start-up or an operator.
#pragma once

#include "platform/observe/monitor.h"

bool startQuirnEventRecording(const char *options, const char *filename); ///< both may be null; false: not started
bool stopQuirnEventRecording(EventRecordingSummary *summary);             ///< null allowed; repeatable
