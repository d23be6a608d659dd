// What ends a node or disturbs it: signals, aborts, fatal errors, and the closedown of an operator.
#pragma once

#include "platform/core/error.h"
#include "platform/core/types.h"
#include "platform/threads/semaphore.h"
#include "platform/threads/signals.h"

/// SIGPIPE, SIGHUP and SIGALRM are logged and otherwise ignored. May be called again.
void init_signals();
extern "C" void caughtSIGTERM(int signalNumber);

/// Ends the event recording, so that its file is complete whatever follows. False leaves it to the system to end the
/// process.
bool quirnAbortHandler();

/// The main thread waits here while the node serves. An abort that comes before the wait ends it at once.
class Waiter final : public CInterfaceOf<IAbortHandler>
{
public:
    bool onAbort() override;
    void wait() { aborted.wait(); }

private:
    Semaphore aborted;
};
extern Waiter waiter;

/// After a hardware fault no listener accepts anything new; the fault then takes its course.
class MAbortHandler final : public IExceptionHandler
{
public:
    bool fireException(IException *e) override;
};
extern MAbortHandler abortHandler;

/// Asks for the orderly shutdown and returns at once: it runs on a listener's worker, for which the shutdown waits.
void closedown();

/// Logs, waits five seconds so that the log and a supervisor can follow, and ends the process with status 1.
[[noreturn]] void FatalError(const char *format, ...) __attribute__((format(printf, 1, 2)));

/// Notes in the legacy topology file, when the node was configured by one, whether the cluster store is locked out.
/// A failure is logged, not thrown.
void saveTopology(bool lockPilk);

/// Changes when any setting of the running configuration changes.
hash64_t getTopologyHash();

/// Raises error 1417 for an operation that exists by name only.
[[noreturn]] void doUNIMPLEMENTED(unsigned line, const char *file);
#define UNIMPLEMENTED doUNIMPLEMENTED(__LINE__, __FILE__)
