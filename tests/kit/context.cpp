/*
 * Implements the parts of TestContext that do more than return a value: logging, failures,
 * debugging, and finding graphs and files. Log lines and the pending exception are shared between
 * threads and are accessed here under crit. A failure is stored by notifyAbort and thrown later,
 * when the run calls checkAbort.
 */
#include "tests/kit/context.h"
#include "kzn/kzncontext/filecallback.h"
#include "kzn/kznplan/debugging.h"
#include "kzn/kznplan/serveractivity.h"
#include "kzn/kznplan/serverfactory.h"
#include "kzn/kznstate/package.h"

TestContext::TestContext(const QueryOptions &options, bool checkRows)
    : options(options), allocators(createRowAllocatorCache(this)),
      rowManager(quirnmem::createRowManager(options.memoryLimit, nullptr, *this, allocators.get(), checkRows))
{
}

void TestContext::addLine(const std::string &text) const
{
    LockScope block(crit);
    log += text + "\n";
}

void TestContext::CTXLOGa(TracingCategory, const LogMsgCategory &, LogMsgCode, const char *prefix,
                          const char *text) const
{
    addLine(std::string("[") + prefix + "] " + text);
}

void TestContext::CTXLOGaeva(IException *e, const char *, unsigned, const char *prefix, const char *format,
                             va_list args) const
{
    StringBuffer text;
    // With an exception "full" and a format giving "disk 3", the line is "[prefix] ERROR full:
    // disk 3"; either part may be missing.
    if (e)
        e->errorMessage(text);
    if (format)
        text.append(": ").appendFormatV(format, args);
    addLine(std::string("[") + prefix + "] ERROR " + text.text());
}

void TestContext::setDebugger(IDebuggableContext *borrowed)
{
    debugger = borrowed;
    probeManager.take(debugger ? createDebugManager(debugger, "test") : nullptr);
}

void TestContext::checkAbort() { throwPendingException(); }

void TestContext::notifyAbort(IException *e)
{
    LockScope block(crit);
    // The first exception wins; later ones are often mere consequences of it.
    if (!pending)
        pending.set(e);
}

void TestContext::throwPendingException()
{
    LockScope block(crit);
    // The exception stays pending, so every further check throws it again until clearFailure.
    if (pending)
        throw pending.getLink();
}

IActivityGraph *TestContext::queryChildGraph(unsigned id)
{
    // Id 0 stands for the graph from setGraph, other ids for graphs that noteChildGraph has
    // stored.
    IActivityGraph *found = id ? childGraphs.getValue(id) : graph;
    REQUIRE(found);
    return found;
}

IActivityGraph *TestContext::getLibraryGraph(const LibraryCallFactoryExtra &, IQuirnServerActivity *call)
{
    unsigned id = 0;
    ActivityArray *library = call->queryFactory()->queryChildQuery(0, id);
    REQUIRE(library);
    return createActivityGraph(this, "library", id, *library, call, nullptr, 1);
}

const IResolvedFile *TestContext::resolveLFN(const char *name, bool isOpt, bool isPrivilegedUser)
{
    REQUIRE(package);
    return package->lookupFileName(name, isOpt, true, true, nullptr, true, isPrivilegedUser);
}

void TestContext::onFileCallback(const QuirnPacketHeader &header, const char *name, bool isOpt, bool isLocal,
                                 bool isPrivilegedUser)
{
    answerFileCallback(*this, header, name, isOpt, isLocal, isPrivilegedUser);
}
