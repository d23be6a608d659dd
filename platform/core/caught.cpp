#include "platform/core/caught.h"
#include "platform/core/error.h"

#include <cstdio>
#include <exception>
#include <new>

IException *takeCaught() noexcept { return takeCaught(errorInternal, "Unknown exception"); }

IException *takeCaught(int codeOfOthers, const char *textOfOthers) noexcept
{
    try {
        throw;
    } catch (IException *e) {
        return e;
    } catch (const std::bad_alloc &) {
        return linked(&queryMemoryError());
    } catch (const std::exception &e) {
        return makeError(codeOfOthers, e.what());
    } catch (...) {
        return makeError(codeOfOthers, textOfOthers);
    }
}

IException *takeCaughtAt(const char *file, unsigned line) noexcept
{
    char text[200];
    snprintf(text, sizeof(text), "Unknown exception caught at %s:%u", sanitizeSourceFile(file), line);
    return takeCaught(errorInternal, text);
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
