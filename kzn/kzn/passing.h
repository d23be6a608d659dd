#pragma once

#include "kzn/kzn/errors.h"
#include "platform/core/error.h"

/// Agents were away or had not loaded the query yet, the node is ending, or memory was short: the next try may succeed.
inline bool mayPass(const IException &e)
{
    const int code = e.errorCode();
    return code == errorNoReply || code == errorUnknownQuery || code == errorNoFileReply ||
           code == errorServerAborted || code == errorOutOfMemory; // activities wrap errors, and agents send them
}
