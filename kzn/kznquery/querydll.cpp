#include "kzn/kznquery/querydll.h"
#include "platform/core/error.h"

// Query libraries cannot be loaded yet, and so no program carries one.

IQueryDll *createQueryDll(const char *name)
{
    throwErrorf(MSGAUD_operator, errorUnimplemented, "Query library %s cannot be loaded by this build", name);
}

IQueryDll *getEmbeddedQueryDll(const char *) { return nullptr; }
