/*
 * Takes ownership of the exception in flight and logs it, swallowing whatever the logging itself
 * throws.
 */
#include "platform/observe/keepgoing.h"

#include "platform/core/error.h"
#include "platform/observe/log.h"

void logCaught(const char *what) noexcept
{
    const Owned<IException> caught(takeCaught());
    try {
        logException(caught.get(), "%s", what);
    } catch (...) {
        dropCaught();
    }
}
