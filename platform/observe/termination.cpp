/*
 * Runs the callback when the last reference goes, and logs whatever it throws so that no exception
 * leaves the destructor.
 */
#include "platform/observe/termination.h"
#include "platform/core/caught.h"
#include "platform/core/error.h"
#include "platform/observe/log.h"

TerminationCallbackInfo::~TerminationCallbackInfo()
{
    try {
        callback(id.get());
    } catch (...) {
        const Owned<IException> caught(takeCaught());
        logException(caught.get(), "Termination of %s failed", id.isEmpty() ? "unnamed" : id.get());
    }
}
