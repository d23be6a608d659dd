#pragma once

#include "platform/observe/log.h"

/// Writes "[PREFIX] TEXT", of finished texts, to the process's log: past the thread's context, which may be the caller.
void logLine(LogMsgCategory category, const char *prefix, const char *text);
