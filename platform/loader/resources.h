#pragma once

// What a query library holds beside its code. quirnembed writes it.

#include "platform/core/types.h"

struct QueryResource
{
    unsigned id;
    const char *type; // "WORKUNIT" 1, "MADEFROM" 1, "DATA" n, or that of manifest files; null ends the table
    const char *name; // of manifest files, else null
    const byte *begin;
    const byte *end; // a zero byte stands here
};
extern "C" __attribute__((visibility("default"))) const QueryResource quirnQueryResources[];

/// See StaticObjects. `library` is where it begins in memory, `asking` the first of its constructors.
extern "C" void quirnMakeStaticObjects(const void *library, void (*asking)());
extern "C" __attribute__((visibility("hidden"))) const byte __ehdr_start[]; // from the linker

/// Counts the changes in what the engine and query libraries mean to each other that no other code of these headers
/// shows, such as another unit of a helper's answer. It is a part of the stamp, as that code is.
constexpr unsigned interfaceMeaning = 1;

/// Once in each library. The loader reads the stamp (headerStamp) before it opens the file.
#define QUIRN_LIBRARY(stamp)                                                                                           \
    __attribute__((section("quirn_headers"), used)) static const char quirnHeaders[] = stamp;                          \
    __attribute__((constructor(101))) static void quirnBegin() { quirnMakeStaticObjects(__ehdr_start, quirnBegin); }
