#include "platform/runtime/helperbase.h"
#include "platform/runtime/activities.h"

void *rtlClear(void *bytes, size_t size) { return memset(bytes, 0, size); }

CVundProcess::CVundProcess(std::initializer_list<const char *> graphs) : graphs(graphs) {}

void CVundProcess::perform(IGlobalCodeContext *context, unsigned wfid)
{
    if (wfid)
        throwUnexpected("workflow item of a query without a workflow");
    for (const char *graph : graphs)
        context->queryCodeContext()->executeGraph(graph, false, 0, nullptr);
}
