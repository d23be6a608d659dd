#include "platform/runtime/helperbase.h"
#include "platform/runtime/activities.h"

CVundProcess::CVundProcess(std::initializer_list<const char *> graphs) : graphs(graphs) {}

void CVundProcess::perform(IGlobalCodeContext *context, unsigned wfid)
{
    if (wfid)
        throwUnexpected("workflow item of a query without a workflow");
    for (const char *graph : graphs)
        context->queryCodeContext()->executeGraph(graph, false, 0, nullptr);
}
