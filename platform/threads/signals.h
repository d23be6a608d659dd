#pragma once

#include "platform/core/error.h"
#include "platform/core/refcount.h"

// ---- Termination requests (SIGTERM, SIGINT) --------------------------------------------------------------------
/// A request calls every abort handler on the signal thread, the newest one first. If none of them returns true, the
/// signal has its default effect. A request is remembered: a handler that is added later is called immediately. A
/// second request ends the process if it comes more than a second after the first.

class IAbortHandler : public IInterface
{
public:
    virtual bool onAbort() = 0; // returns true if it has handled the request
};

void addAbortHandler(IAbortHandler *handler); // borrowed
void addAbortHandler(bool (*handler)());
/// Waits for a call in progress to end. An unknown handler is not an error.
void removeAbortHandler(IAbortHandler *handler);
void removeAbortHandler(bool (*handler)());
void clearAbortRequest(); // forgets a remembered request; call it at the end of a run

// ---- Other signals ---------------------------------------------------------------------------------------------

/// The handler runs on the signal thread, not inside the signal, so it may log and take locks.
void handleSignal(int signalNumber, void (*handler)(int));

// ---- Hardware faults -------------------------------------------------------------------------------------------
/// If SIGSEGV, SIGBUS, SIGFPE, SIGILL or SIGABRT occurs, the fault is written to standard error. The exception handler
/// gets it as an IFatalSignalException, and has at most two seconds. Then the stack of the thread is logged, and the
/// process ends in the same way as without this handling.

/// Sets a function that is called first for each SIGBUS, on the faulting thread. It may only make system calls. If it
/// returns true, the memory can be read now, and the thread continues.
void setBusErrorHandler(bool (*handler)(const void *address));

void enableSEHtoExceptionMapping();                        // may be called again
void setSEHtoExceptionHandler(IExceptionHandler *handler); // borrowed; null removes it
void setFaultNote(void (*note)()); // called on the faulting thread, before the handler; it may only copy data
void setFaultEnd(void (*end)());   // called after each report, to make sure that it is written
