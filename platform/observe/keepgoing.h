#pragma once

#include "platform/core/caught.h"

/// Within a catch block: logs what was thrown, and releases it. Without the memory for a line nothing is logged:
/// threads that others wait for have to outlive that, too.
void logCaught(const char *what) noexcept;
