#include "kzn/kznplan/agentrequests.h"
#include "platform/core/error.h"

// Agents have no debugger yet. The linker prefers a real function to this one.
__attribute__((weak)) void doDebugRequest(const IQuirnQueryPacket &, const AgentContextLogger &)
{
    throwUnimplemented("doDebugRequest");
}
