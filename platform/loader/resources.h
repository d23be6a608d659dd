#pragma once

// The resources that a query library contains beside its code. quirnembed writes them.

#include "platform/core/types.h"

struct QueryResource
{
    unsigned id;
    const char *type; // "WORKUNIT" 1, "MADEFROM" 1, "DATA" n, or a type of manifest files; null ends the table
    const char *name; // set for manifest files only
    const byte *begin;
    const byte *end; // there is a zero byte at this address
};
extern "C" __attribute__((visibility("default"))) const QueryResource quirnQueryResources[];

/// See StaticObjects. `library` is the library's address in memory. `asking` is the first of its constructors.
extern "C" void quirnMakeStaticObjects(const void *library, void (*asking)());
extern "C" __attribute__((visibility("hidden"))) const byte __ehdr_start[]; // set by the linker

/// Raise this if the engine and query libraries understand something in a new way, and no other code of these headers
/// shows it. An example is another unit for a value that helpers return. The number is part of the stamp, as is all
/// code here.
constexpr unsigned interfaceMeaning = 1;

/// Needed once in each library. The loader reads the stamp (headerStamp) before it opens the file.
#define QUIRN_LIBRARY(stamp)                                                                                           \
    __attribute__((section("quirn_headers"), used)) static const char quirnHeaders[] = stamp;                          \
    __attribute__((constructor(101))) static void quirnBegin() { quirnMakeStaticObjects(__ehdr_start, quirnBegin); }
