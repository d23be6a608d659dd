#pragma once

// What runs, listeners and commands use of the query debugger.

#include "platform/core/refcount.h"

#include <functional>

class IDebuggerContext;
class IProbeManager;
struct IDebuggableContext;

/// New: for one graph of a run that is debugged. The context is borrowed.
IProbeManager *createDebugManager(IDebuggableContext *debugContext, const char *graphName);

/// The runs that are debugged, by the ids that their clients gave them. Any thread.
class IQuirnDebugSessionManager : public IInterface
{
public:
    virtual void registerDebugId(const char *id, IDebuggerContext *context) = 0; // links; takes over the id of another
    virtual void deregisterDebugId(const char *id, const IDebuggerContext *context) = 0; // unless another has taken it
    virtual IDebuggerContext *lookupDebuggerContext(const char *id) = 0;                 // new reference or null
    virtual void forEach(const std::function<void(IDebuggerContext &)> &visit) = 0;      // in the order of their ids
};
IQuirnDebugSessionManager *queryQuirnDebugSessionManager(); // borrowed; there is one
