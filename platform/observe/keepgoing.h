#pragma once

#include "platform/core/caught.h"

/// Logs the exception that is being handled, and releases it. If there is no memory for a log line, it logs nothing,
/// because threads that others wait for have to survive that, too.
void logCaught(const char *what) noexcept;
