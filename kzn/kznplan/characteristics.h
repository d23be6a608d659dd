#pragma once

#include "platform/core/text.h"
#include "platform/core/types.h"

/// What is worth knowing of an output before it is started. Bits.
enum class QuirnSourceCharacteristics : byte
{
    none = 0,
    urgentStart = 1,   // start it before the others
    hasRowLatency = 2, // rows arrive with a delay
    hasDependencies = 4,
    slowDependencies = 8, // one of them has a bit of `worthStartingEarly`
    actsAtEnd = 16,       // something is done only when all of its rows were read
    isLongWork = 32       // of a sink: a thread of its own pays
};

constexpr QuirnSourceCharacteristics operator|(QuirnSourceCharacteristics a, QuirnSourceCharacteristics b)
{
    return QuirnSourceCharacteristics(byte(a) | byte(b));
}
constexpr QuirnSourceCharacteristics &operator|=(QuirnSourceCharacteristics &a, QuirnSourceCharacteristics b)
{
    return a = a | b;
}
constexpr bool hasAny(QuirnSourceCharacteristics characteristics, QuirnSourceCharacteristics mask)
{
    return byte(characteristics) & byte(mask);
}

/// Such outputs run early, or beside others.
constexpr QuirnSourceCharacteristics worthStartingEarly = QuirnSourceCharacteristics::urgentStart |
                                                          QuirnSourceCharacteristics::hasRowLatency |
                                                          QuirnSourceCharacteristics::slowDependencies;

StringBuffer &getText(QuirnSourceCharacteristics characteristics, StringBuffer &out); // "urgentStart|hasDependencies"
