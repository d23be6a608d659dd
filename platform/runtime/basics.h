#pragma once

// Every header of the contract with query code includes this file.
//
// Ownership:
// - A `char *` or `void *` that an operation returns was allocated with malloc, and the caller has to free it with
//   rtlFree. It is best taken into an RtlText at once. Null means that there is no value.
// - A `const char *`, and what `query...` functions return, is borrowed.
// - A row (`const void *`, `const byte *`) that is returned or taken over comes with one counted reference.

#include "platform/core/types.h"
#include <memory>

using UChar = char16_t; // a UTF-16 unit, the same type as in ICU

constexpr uint64_t NoLimit64 = ~0ULL;                     // no row or keyed limit
constexpr uint64_t NoChooseLimit = 0x7FFFFFFFFFFFFFFFULL; // no choose-N limit

void rtlFree(void *);
char *rtlCopyText(const char *); // copies with malloc; null stays null
struct RtlFreer
{
    void operator()(void *p) const { rtlFree(p); }
};
using RtlText = std::unique_ptr<char, RtlFreer>; // owns a text that an operation returned

// The errors of this library.
enum RtlError : int
{
    RtlErrMissingOperation = 3101,
    RtlErrFieldOverflow = 3102,
    RtlErrBadLayout = 3103,
    RtlErrLayoutMismatch = 3104,
    RtlErrBadFilter = 3105,
    RtlErrWrongHelper = 3106,
    RtlErrTranslationMode = 3107,
    RtlErrRowLimit = 3108,
    RtlErrNumberRange = 3109
};

[[noreturn]] void rtlMissingOperation(const char *name);
[[noreturn]] void rtlFailLimit(); // throws "Row limit exceeded", a user error

// The body of a helper's operation that has no sensible default. A helper whose activity calls it has to override it.
#define RTL_NEEDED                                                                                                     \
    {                                                                                                                  \
        rtlMissingOperation(__func__);                                                                                 \
    }
