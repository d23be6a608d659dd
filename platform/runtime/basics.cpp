/*
 * Manages the malloc blocks that helpers hand to their callers, and throws the errors shared by
 * helpers.
 */
#include "platform/runtime/basics.h"
#include "platform/core/error.h"
#include <cstdlib>
#include <cstring>

void rtlFree(void *block) { free(block); }

char *rtlCopyText(const char *text)
{
    if (!text)
        return nullptr;
    // strdup returns null when memory runs out; the size reported then includes the terminating
    // zero.
    char *copy = strdup(text);
    if (!copy)
        throwOutOfMemory(strlen(text) + 1);
    return copy;
}

void rtlMissingOperation(const char *name)
{
    throwErrorf(RtlErrMissingOperation,
                "The helper lacks the function %s. Write it with the parameters that it has in the interface", name);
}

void rtlFailLimit() { throw makeUserError(RtlErrRowLimit, "Row limit exceeded"); }
