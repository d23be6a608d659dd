#include "platform/core/caught.h"
#include "platform/core/error.h"

#include <exception>
#include <new>

IException *takeCaught() noexcept
{
    try {
        throw;
    } catch (IException *e) {
        return e;
    } catch (const std::bad_alloc &) {
        return linked(&queryMemoryError());
    } catch (const std::exception &e) {
        return makeError(errorInternal, e.what());
    } catch (...) {
        return makeError(errorInternal, "Unknown exception");
    }
}

void dropCaught() noexcept
{
    try {
        throw;
    } catch (IException *e) {
        e->Release();
    } catch (...) {
    }
}
