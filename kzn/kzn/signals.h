// What stops or disturbs a node: signals, aborts, fatal errors, and a shutdown by an operator.
#pragma once

#include "platform/core/error.h"
#include "platform/core/types.h"
#include "platform/threads/semaphore.h"
#include "platform/threads/signals.h"

/// Installs the signal handlers. SIGPIPE, SIGHUP and SIGALRM are logged and otherwise ignored. May be called again.
void init_signals();
extern "C" void caughtSIGTERM(int signalNumber);

/// Stops the event recording, so that its file is complete in any case. Returns false to let the system end the
/// process.
bool quirnAbortHandler();

/// The main thread waits here while the node serves. If an abort comes before the wait, the wait ends at once.
class Waiter final : public CInterfaceOf<IAbortHandler>
{
public:
    bool onAbort() override;
    void wait() { aborted.wait(); }

private:
    Semaphore aborted;
};
extern Waiter waiter;

/// After a hardware fault, no listener accepts anything new. The fault is then handled as usual.
class MAbortHandler final : public IExceptionHandler
{
public:
    bool fireException(IException *e) override;
};
extern MAbortHandler abortHandler;

/// Asks for an orderly shutdown and returns at once. It cannot wait, because it runs on a listener's worker, for which
/// the shutdown waits.
void closedown();

/// Logs the message, waits five seconds so that the log and a supervisor can handle it, and ends the process with
/// status 1.
[[noreturn]] void FatalError(const char *format, ...) __attribute__((format(printf, 1, 2)));

/// If the node was configured by the legacy topology file, notes there whether the cluster store is locked out. A
/// failure is logged, not thrown.
void saveTopology(bool lockPilk);

/// Returns a hash that changes when any setting of the running configuration changes.
hash64_t getTopologyHash();

/// Throws error 1417 for an operation that is not implemented.
[[noreturn]] void doUNIMPLEMENTED(unsigned line, const char *file);
#define UNIMPLEMENTED doUNIMPLEMENTED(__LINE__, __FILE__)
