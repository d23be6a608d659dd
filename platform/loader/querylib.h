#pragma once

// What an author of query libraries includes: the contract with the engine, and the table that quirnembed writes.

#include "platform/runtime/runtime.h"

#include <string>

/// The bytes of a resource end before `end`, where a zero byte stands.
struct QueryResource
{
    unsigned id;
    const char *type; // "WORKUNIT" 1, "DATA" n, or the type of a manifest file; null ends the table
    const char *name; // of manifest files, else null
    const byte *begin;
    const byte *end;
};
extern "C" __attribute__((visibility("default"))) const QueryResource quirnQueryResources[];
