// Functions that queries call and that no file defines yet. The linker prefers a real one to the one here, which then
// can go; this file goes with the last of them.
#include "kzn/kznactivities/activities.h"
#include "kzn/kzncontext/agentcontext.h"
#include "kzn/kzncontext/resultstore.h"
#include "kzn/kzncontext/servercontext.h"
#include "kzn/kzncontext/workflow.h"
#include "platform/core/error.h"

#define UNBUILT __attribute__((weak))

UNBUILT IQuirnAgentContext *createAgentContext(const IQueryFactory *, const AgentContextLogger &, IQuirnQueryPacket *,
                                               bool)
{
    throwUnimplemented("createAgentContext");
}
UNBUILT IQuirnServerContext *createQuirnServerContext(IPropertyTree *, IZorvProtocolResponse *, const IQueryFactory *,
                                                      unsigned, const ContextLogger &, PTreeReaderOptions, const char *)
{
    throwUnimplemented("createQuirnServerContext");
}
UNBUILT IQuirnServerContext *createWorkUnitServerContext(IConstWorkUnit *, const IQueryFactory *, const ContextLogger &)
{
    throwUnimplemented("createWorkUnitServerContext");
}
UNBUILT IQuirnServerContext *createOnceServerContext(const IQueryFactory *, const IQuirnContextLogger &)
{
    throwUnimplemented("createOnceServerContext");
}
UNBUILT IDeserializedResultStore *createDeserializedResultStore()
{
    throwUnimplemented("createDeserializedResultStore");
}
UNBUILT CQuirnWorkflowMachine *createQuirnWorkflowMachine(const IPropertyTree *, IConstWorkUnit *, bool, bool, unsigned,
                                                          const IQuirnContextLogger &)
{
    throwUnimplemented("createQuirnWorkflowMachine");
}
UNBUILT IAgentActivityFactory *createQuirnKeyedJoinFetchActivityFactory(const ActivityNode &)
{
    throwUnimplemented("createQuirnKeyedJoinFetchActivityFactory");
}
UNBUILT IAgentActivityFactory *createQuirnDummyActivityFactory(const ActivityNode &)
{
    throwUnimplemented("createQuirnDummyActivityFactory");
}
