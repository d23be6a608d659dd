#pragma once

#include "platform/core/error.h"

#include <source_location>

/// 1413 "Internal Error at FILE(LINE)", with the caller's place: for operations that a class does not offer.
[[noreturn]] inline void throwInternalError(std::source_location at = std::source_location::current())
{
    throwErrorf(errorInternal, "Internal Error at %s(%u)", sanitizeSourceFile(at.file_name()), unsigned(at.line()));
}
