#include "platform/runtime/contextbases.h"
#include "platform/core/error.h"

#define CODE_CONTEXT_OPERATION(result, name, parameters, arguments, constness) +1
static_assert(0
#include "platform/runtime/codecontextops.h"
              == NumCodeContextSlots);

#define CODE_CONTEXT_OPERATION(result, name, parameters, arguments, constness)                                         \
    result IndirectCodeContext::name parameters constness                                                              \
    {                                                                                                                  \
        if (!inner)                                                                                                    \
            throwUnexpectedCall(#name);                                                                                \
        return inner->name arguments;                                                                                  \
    }                                                                                                                  \
    result CRefusingCodeContext::name parameters constness { throwUnexpectedCall(#name); }
#include "platform/runtime/codecontextops.h"

GlobalCodeContextExtra::GlobalCodeContextExtra(IGlobalCodeContext *outer, unsigned wfid)
    : outer(outer), codeContext(outer->queryCodeContext(), wfid)
{
}
