#pragma once

// What a query library holds beside its code. quirnembed writes the table.

#include "platform/core/types.h"

struct QueryResource
{
    unsigned id;
    const char *type; // "WORKUNIT" 1, "DATA" n, or the type of manifest files; null ends the table
    const char *name; // of manifest files, else null
    const byte *begin;
    const byte *end; // a zero byte stands here
};
extern "C" __attribute__((visibility("default"))) const QueryResource quirnQueryResources[];
