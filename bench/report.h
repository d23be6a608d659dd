#pragma once

#include <cstdio>

/// The figures of one benchmark program: one line each, "name measured bound ok|FALLS SHORT".
/// main returns exitStatus(), which is not 0 when a figure falls short.
enum Bound
{
    atMost,
    atLeast
};

inline bool &anyFallsShort()
{
    static bool any = false;
    return any;
}

inline void report(const char *name, double measured, Bound kind, double bound)
{
    bool holds = kind == atMost ? measured <= bound : measured >= bound; // false for NaN
    if (!holds)
        anyFallsShort() = true;
    std::printf("%s %.2f %s%g %s\n", name, measured, kind == atMost ? "<=" : ">=", bound, holds ? "ok" : "FALLS SHORT");
    std::fflush(stdout);
}

inline int exitStatus() { return anyFallsShort() ? 1 : 0; }
