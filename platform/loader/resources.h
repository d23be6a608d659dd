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

/// Query libraries and the engine call each other's virtual functions and read each other's members. So a node opens
/// only libraries that have its own number here. Raise it if libraries that exist would fail or answer wrongly, for
/// example after another unit for a value that helpers return. All queries then have to be built and published again.
/// tests/querylib/check-interface finds most of these changes. The version of the build follows, because libraries of
/// newer builds may use what this one does not have.
constexpr const char *libraryInterface = "Quirn interface 1, version ";

/// Needed once in each library. The loader reads the text before it opens the file.
#define QUIRN_LIBRARY(interface)                                                                                       \
    __attribute__((section("quirn_interface"), used)) static const char quirnInterface[] = interface;                  \
    __attribute__((constructor(101))) static void quirnBegin() { quirnMakeStaticObjects(__ehdr_start, quirnBegin); }
