#include "platform/runtime/helperbase.h"
#include "platform/runtime/activities.h"

void rtlThrowWrongHelper(unsigned activityId, VundActivityKind kind)
{
    throwErrorf(RtlErrWrongHelper, "Activity %u (%s) has a helper for another kind of activity", activityId,
                getActivityText(kind));
}

CVundProcess::CVundProcess(std::initializer_list<const char *> graphs) : graphs(graphs) {}

void CVundProcess::perform(IGlobalCodeContext *context, unsigned wfid)
{
    if (wfid)
        throwUnexpected("workflow item of a query without a workflow");
    for (const char *graph : graphs)
        context->queryCodeContext()->executeGraph(graph, false, 0, nullptr);
}
