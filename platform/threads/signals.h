#pragma once

#include "platform/core/error.h"
#include "platform/core/refcount.h"

// ---- Termination requests (SIGTERM, SIGINT) --------------------------------------------------------------------
/// A request calls every abort handler, newest first, on the signal thread. When none of them answers true, the signal
/// does what it does by default. A request is remembered: a handler that is added later is called at once.

class IAbortHandler : public IInterface
{
public:
    virtual bool onAbort() = 0; // true = handled
};

void addAbortHandler(IAbortHandler *handler); // borrowed
void addAbortHandler(bool (*handler)());
/// Returns after a call in progress has ended. An unknown handler is no error.
void removeAbortHandler(IAbortHandler *handler);
void removeAbortHandler(bool (*handler)());
void clearAbortRequest(); // forgets a remembered request, at the end of a run

// ---- Other signals ---------------------------------------------------------------------------------------------

/// The handler runs on the signal thread, not inside the signal: it may log and lock.
void handleSignal(int signalNumber, void (*handler)(int));

// ---- Hardware faults -------------------------------------------------------------------------------------------
/// SIGSEGV, SIGBUS, SIGFPE and SIGILL are written to standard error, shown to the exception handler (for at most two
/// seconds) as an IFatalSignalException, and then end the process as they would have without this.

void enableSEHtoExceptionMapping();                        // may be called again
void setTerminateOnSEH(bool terminate);                    // kept for callers; a fault always ends the process
void setSEHtoExceptionHandler(IExceptionHandler *handler); // borrowed; null removes it
