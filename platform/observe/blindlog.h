#pragma once

#include "platform/observe/contextlogger.h"

/// Formats a line of a request's log. Only this function decides what the log may show of a request. If the request is
/// blind, it leaves out the texts that are put into the line, because any of them may contain a value.
StringBuffer &appendLogText(const IQuirnContextLogger &logger, StringBuffer &out, const char *format, va_list args)
    LOG_FORMAT(3, 0);

/// Logs a complete line, even for blind requests. So the line must not contain values of the request, nor messages of
/// errors, because these may quote values.
void logOpenly(const IQuirnContextLogger &logger, const char *format, ...) LOG_FORMAT(2, 3);
