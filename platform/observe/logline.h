#pragma once

#include "platform/observe/log.h"

/// Writes "[PREFIX] TEXT" to the log of the process, without any formatting. It ignores the thread's context, because
/// that may be the caller.
void logLine(LogMsgCategory category, const char *prefix, const char *text);
