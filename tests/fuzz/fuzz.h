#pragma once

// A target is one function for one kind of bytes from outside. libFuzzer drives it where the preset "fuzz" was built;
// replay.cpp does elsewhere, over the corpus and changes of it.
//
// What a reader refuses is well. What must not happen: a crash, an exception that is none of ours, rows that stay, and
// whatever a target states with MUST_HOLD.

#include "platform/core/error.h"
#include "platform/core/refcount.h"

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <string_view>

#define MUST_HOLD(condition)                                                                                           \
    if (!(condition)) {                                                                                                \
        fprintf(stderr, "%s:%d: %s\n", __FILE__, __LINE__, #condition);                                                \
        abort();                                                                                                       \
    }

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size);

/// False: the reader refused.
template <class F> bool reads(F read)
{
    try {
        read();
        return true;
    } catch (IException *e) {
        Owned<IException> refusal(e);
        return false;
    }
}

inline std::string_view asText(const uint8_t *data, size_t size)
{
    return {reinterpret_cast<const char *>(data), size};
}
