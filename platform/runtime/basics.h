#pragma once

// What every header of the contract with query code stands on.
//
// Who owns what: `char *` or `void *` that an operation hands out is a malloc block which the caller frees with
// rtlFree (take it into an RtlText at once); null means none. `const char *` and what `query...` gives is borrowed.
// A row (`const void *`, `const byte *`) carries one counted reference.

#include "platform/core/types.h"
#include <memory>

using UChar = char16_t; // UTF-16 unit, as ICU has it

constexpr uint64_t NoLimit64 = ~0ULL;                     // no row or keyed limit
constexpr uint64_t NoChooseLimit = 0x7FFFFFFFFFFFFFFFULL; // no choose-N limit

void rtlFree(void *);
char *rtlCopyText(const char *); // malloc copy, null stays null
struct RtlFreer
{
    void operator()(void *p) const { rtlFree(p); }
};
using RtlText = std::unique_ptr<char, RtlFreer>; // holder for texts handed out

// Errors of this library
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
[[noreturn]] void rtlFailLimit(); // "Row limit exceeded", a user error

// Body of a helper operation without a sensible default: whoever needs it has to supply it.
#define RTL_NEEDED                                                                                                     \
    {                                                                                                                  \
        rtlMissingOperation(__func__);                                                                                 \
    }
