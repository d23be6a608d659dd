#pragma once

#include "platform/core/text.h"
#include "platform/core/types.h"

/// What is useful to know about an output before it is started. The values are bits.
enum class QuirnSourceCharacteristics : byte
{
    none = 0,
    urgentStart = 1,   // start it before the others
    hasRowLatency = 2, // rows arrive with a long delay, as from a web service
    hasDependencies = 4,
    slowDependencies = 8, // a dependency has a bit of `worthStartingEarly`
    actsAtEnd = 16,       // something happens only after all of its rows were read
    isLongWork = 32,      // for a sink: it is worth a thread of its own
    asksAgents = 64       // for a sink: it is worth a thread of its own if it takes long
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

/// Outputs with one of these run early, or in parallel with others.
constexpr QuirnSourceCharacteristics worthStartingEarly = QuirnSourceCharacteristics::urgentStart |
                                                          QuirnSourceCharacteristics::hasRowLatency |
                                                          QuirnSourceCharacteristics::slowDependencies;

StringBuffer &getText(QuirnSourceCharacteristics characteristics, StringBuffer &out); // "urgentStart|hasDependencies"
