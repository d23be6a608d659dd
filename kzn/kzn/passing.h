#pragma once

#include "kzn/kzn/errors.h"
#include "platform/core/error.h"

/// Returns whether the next attempt may succeed: agents were away or had not loaded the query yet, the node is
/// stopping, memory was short, or the machine was too busy to finish in time.
inline bool mayPass(const IException &e)
{
    const int code = e.errorCode();
    return code == errorNoReply || code == errorUnknownQuery || code == errorNoFileReply ||
           code == errorServerAborted || code == errorTimeLimit ||
           code == errorOutOfMemory; // the code is checked because activities wrap errors, and agents send them
}
