/*
 * Generates the bodies of IndirectCodeContext and CRefusingCodeContext from one list of
 * operations, which is included again after each new definition of the macro. One expansion only
 * counts the list, the other writes both bodies for each entry. The context behind rtlNoRequest is
 * a forwarder with a null target, so its calls end in failWithoutRequest.
 */
#include "platform/runtime/contextbases.h"
#include "platform/core/error.h"

#define CODE_CONTEXT_OPERATION(result, name, parameters, arguments, constness) +1
// Each entry becomes +1, so the build stops if the list and the number of slots differ.
static_assert(0
#include "platform/runtime/codecontextops.h"
              == NumCodeContextSlots);

[[noreturn]] static void failWithoutRequest(const char *operation)
{
    throwErrorf(errorInternal, "%s needs a request. The constructor of a helper has none: call it in onStart or later",
                operation);
}

#define CODE_CONTEXT_OPERATION(result, name, parameters, arguments, constness)                                         \
    result IndirectCodeContext::name parameters constness                                                              \
    {                                                                                                                  \
        if (!inner)                                                                                                    \
            failWithoutRequest(#name);                                                                                 \
        return inner->name arguments;                                                                                  \
    }                                                                                                                  \
    result CRefusingCodeContext::name parameters constness { throwUnexpectedCall(#name); }
#include "platform/runtime/codecontextops.h"

static IndirectCodeContext withoutRequest;
ICodeContext *const rtlNoRequest = &withoutRequest;
ICodeContext *rtlEarlyRequest = nullptr;

// The code context is fetched once, here. A later change of it in `outer` is not seen.
GlobalCodeContextExtra::GlobalCodeContextExtra(IGlobalCodeContext *outer, unsigned wfid)
    : outer(outer), codeContext(outer->queryCodeContext(), wfid)
{
}
