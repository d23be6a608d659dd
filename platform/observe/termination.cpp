#include "platform/observe/termination.h"
#include "platform/core/error.h"
#include "platform/observe/log.h"

TerminationCallbackInfo::~TerminationCallbackInfo()
{
    try {
        callback(id.get());
    } catch (IException *e) {
        Owned<IException> caught(e);
        logException(e, "Termination of %s failed", id.isEmpty() ? "unnamed" : id.get());
    } catch (...) {
        logInternalError("Termination of %s failed", id.isEmpty() ? "unnamed" : id.get());
    }
}
