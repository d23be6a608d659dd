#include "kzn/kznfile/dynamicfiles.h"
#include "platform/core/error.h"

// Agents cannot ask for files yet. The linker prefers a real function to this one.
__attribute__((weak)) IAgentDynamicFileCache *queryAgentDynamicFileCache()
{
    throwUnimplemented("queryAgentDynamicFileCache");
}
