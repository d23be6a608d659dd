#pragma once

#include "platform/observe/contextlogger.h"

/// Formats a line of a request's log. This alone decides what the log may show of a request: if it is blind, the texts
/// that are put into the line are left out, as any of them may hold a value.
StringBuffer &appendLogText(const IQuirnContextLogger &logger, StringBuffer &out, const char *format, va_list args)
    LOG_FORMAT(3, 0);

/// Logs a line whose texts are no values of the request, nor messages of errors, which may quote some. It is written
/// whole for blind requests, too.
void logOpenly(const IQuirnContextLogger &logger, const char *format, ...) LOG_FORMAT(2, 3);
