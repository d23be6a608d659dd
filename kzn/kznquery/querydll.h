// Loaded query libraries.
#pragma once

#include "platform/core/refcount.h"

class IQueryDll : public IInterface
{
};

/// The library of that name; throws when it cannot be loaded.
IQueryDll *createQueryDll(const char *name);
/// The query compiled into the program at `path` (its first argument), or null when it carries none.
IQueryDll *getEmbeddedQueryDll(const char *path);
