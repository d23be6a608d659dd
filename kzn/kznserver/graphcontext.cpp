/*
 * Stands between a graph and the context around it, adding a log prefix, an abort state and a map
 * of child graphs. notifyAbort stores the first error, and checkAbort throws it on each call until
 * forgetAbort clears it. The code context resolves activity ids through the same map, after
 * checking for its own graph.
 */
#include "kzn/kznserver/graphcontext.h"
#include "kzn/kznserver/activitygraph.h"
#include "platform/threads/semaphore.h"

StringBuffer &ActivityGraphAgentContext::getLogPrefix(StringBuffer &out) const
{
    ctx.getLogPrefix(out);
    // With prefix "sum" and loopCounter 3 this appends ":sum{3}"; a counter of 0 adds nothing.
    if (prefix.get())
        out.append(":").append(prefix.get());
    if (loopCounter)
        out.appendFormat("{%u}", loopCounter);
    return out;
}

void ActivityGraphAgentContext::checkAbort()
{
    if (!aborted.load(std::memory_order_acquire)) {
        ctx.checkAbort();
        return;
    }
    LockScope block(abortLock);
    // If notifyAbort was given a null error, one is made here and kept for later calls.
    if (!exception)
        exception.take(makeError(errorInternal, "Query was aborted"));
    throw exception.getLink();
}

void ActivityGraphAgentContext::notifyAbort(IException *e)
{
    // An interrupted wait must not become the stored error, as only the first one is kept.
    if (dynamic_cast<InterruptedSemaphoreException *>(e))
        return;
    LockScope block(abortLock);
    if (!aborted) {
        exception.set(e);
        aborted.store(true, std::memory_order_release);
    }
}

void ActivityGraphAgentContext::forgetAbort()
{
    if (!aborted.load(std::memory_order_acquire))
        return;
    LockScope block(abortLock);
    exception.clear();
    aborted.store(false, std::memory_order_release);
}

IActivityGraph *ActivityGraphAgentContext::queryChildGraph(unsigned id)
{
    IActivityGraph *graph = childGraphs.getValue(id);
    REQUIRE(graph);
    return graph;
}

void ActivityGraphAgentContext::noteChildGraph(unsigned id, IActivityGraph *graph) { childGraphs.setValue(id, graph); }

/// Agents find the values that all runs of a library share themselves. What comes first are those of the caller.
void ActivityGraphAgentContext::serializeValues(MemoryBuffer &out, bool stored)
{
    if (onceSequence == sharedByRuns)
        return ctx.serializeValues(out, stored);
    if (!stored)
        return;
    MemoryBuffer all;
    ctx.serializeValues(all, true);
    // Reading the tree moves the position in all past the caller's values. A null tree takes their
    // place in out, and the rest is copied unchanged.
    const Owned<IPropertyTree> ofCaller(deserializePTree(all));
    serializePTree(nullptr, out);
    const unsigned length = all.remaining();
    out.append(length, all.take(length));
}

IOxtGraphResults *ActivityGraphCodeContext::resolveLocalQuery(int64_t activityId)
{
    unsigned id = unsigned(activityId);
    if (id == container.queryId())
        return container.queryLocalGraph();
    return agentContext.queryChildGraph(id)->queryLocalGraph();
}

IVundChildGraph *ActivityGraphCodeContext::resolveChildQuery(int64_t activityId, IHVundArg *)
{
    return linked(agentContext.queryChildGraph(unsigned(activityId))->queryChildGraph());
}

unsigned ActivityGraphCodeContext::getGraphLoopCounter() const { return container.queryLoopCounter(); }
