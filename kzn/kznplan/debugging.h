#pragma once

// The parts of the query debugger that runs, listeners and commands use.

#include "platform/core/refcount.h"

#include <functional>

class IDebuggerContext;
class IProbeManager;
struct IDebuggableContext;

/// Returns a new manager for one graph of a run that is debugged. The context is borrowed.
IProbeManager *createDebugManager(IDebuggableContext *debugContext, const char *graphName);

/// The runs that are being debugged, by the ids that their clients gave them. Any thread.
class IQuirnDebugSessionManager : public IInterface
{
public:
    // links; replaces another run with the same id
    virtual void registerDebugId(const char *id, IDebuggerContext *context) = 0;
    // unless another run has taken over the id
    virtual void deregisterDebugId(const char *id, const IDebuggerContext *context) = 0;
    virtual IDebuggerContext *lookupDebuggerContext(const char *id) = 0;            // new reference or null
    virtual void forEach(const std::function<void(IDebuggerContext &)> &visit) = 0; // in the order of their ids
};
IQuirnDebugSessionManager *queryQuirnDebugSessionManager(); // borrowed; there is only one
