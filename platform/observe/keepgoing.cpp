#include "platform/observe/keepgoing.h"

#include "platform/core/error.h"
#include "platform/observe/log.h"

#include <exception>

static void logCurrent(const char *what)
{
    try {
        throw;
    } catch (IException *e) {
        Owned<IException> caught(e);
        logException(e, "%s", what);
    } catch (const std::exception &e) {
        logOperatorError("%s: %s", what, e.what());
    } catch (...) {
        logOperatorError("%s: unknown exception", what);
    }
}

void logCaught(const char *what) noexcept
{
    try {
        logCurrent(what);
    } catch (...) {
        dropCaught();
    }
}
