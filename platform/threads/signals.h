#pragma once

#include "platform/core/error.h"
#include "platform/core/refcount.h"

// ---- Termination requests (SIGTERM, SIGINT) --------------------------------------------------------------------
/// A request calls every abort handler, newest first, on the signal thread. When none of them answers true, the signal
/// does what it does by default. A request is remembered: a handler that is added later is called at once, and a second
/// request, more than a second later, ends the process.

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
/// SIGSEGV, SIGBUS, SIGFPE, SIGILL and SIGABRT are written to standard error, shown to the exception handler (for at
/// most two seconds) as an IFatalSignalException, followed by the thread's stack, and then end the process as they
/// would have without this.

/// Asked first about each SIGBUS, on the faulting thread, where it may do no more than system calls: true when the
/// memory can be read now, and the thread goes on.
void setBusErrorHandler(bool (*handler)(const void *address));

void enableSEHtoExceptionMapping();                        // may be called again
void setTerminateOnSEH(bool terminate);                    // kept for callers; a fault always ends the process
void setSEHtoExceptionHandler(IExceptionHandler *handler); // borrowed; null removes it
void setFaultNote(void (*note)()); // called on the faulting thread, before the handler: it may do no more than copy
void setFaultEnd(void (*end)());   // called after each of the reports, to have it written
