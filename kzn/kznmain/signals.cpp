#include "kzn/kzn/signals.h"
#include "kzn/kzn/process.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznplan/serveractivity.h"
#include "kzn/kznplan/serverfactory.h"
#include "kzn/kznprotocol/protocol.h"
#include "kzn/kznstate/eventrecording.h"
#include "platform/core/clock.h"
#include "platform/core/hash.h"
#include "platform/io/file.h"
#include "platform/loader/dllserver.h"
#include "platform/observe/log.h"
#include "platform/observe/timers.h"
#include "platform/tree/xml.h"
#include <csignal>
#include <unistd.h>

Waiter waiter;
MAbortHandler abortHandler;

static void caughtSIGPIPE(int signalNumber) { DBGLOG("Caught sigpipe %d", signalNumber); }
static void caughtSIGHUP(int signalNumber) { DBGLOG("Caught sighup %d", signalNumber); }
static void caughtSIGALRM(int signalNumber) { DBGLOG("Caught sigalrm %d", signalNumber); }
void caughtSIGTERM(int signalNumber) { DBGLOG("Caught sigterm %d", signalNumber); }

static std::atomic<const ActivityTimeAccumulator *> faultyTimes{nullptr};

/// The thread of the activity waits meanwhile, so everything that it uses still exists.
static void logFaultyActivity()
{
    const ActivityTimeAccumulator *times = faultyTimes;
    auto *activity = times ? static_cast<const IQuirnServerActivity *>(times->owner) : nullptr;
    const IQuirnServerActivityFactory *factory = activity ? activity->queryFactory() : nullptr;
    if (!factory)
        return;
    const IQueryFactory &query = factory->queryQueryFactory();
    StringBuffer name;
    logOperatorError("It happened in query %s, activity %s, library %s", query.queryQueryName(),
                     factory->describe(name).text(), sanitizeSourceFile(query.queryDll()->queryName()));
}

void init_signals()
{
    setFaultNote([] { faultyTimes = observe::innermostTimes; });
    handleSignal(SIGPIPE, caughtSIGPIPE);
    handleSignal(SIGHUP, caughtSIGHUP);
    handleSignal(SIGALRM, caughtSIGALRM);
    handleSignal(SIGCHLD, nullptr); // the program that started the node may ignore it, and then programs that fail
                                    // would count as successful
}

bool quirnAbortHandler()
{
    stopQuirnEventRecording(nullptr);
    return !runOnce; // nothing waits for the abort of a single query, so the process ends
}

bool Waiter::onAbort()
{
    aborted.signal();
    return true;
}

bool MAbortHandler::fireException(IException *)
{
    logFaultyActivity();
    for (auto *listener : socketListeners)
        listener->stopListening();
    return false;
}

void closedown() { waiter.onAbort(); }

void FatalError(const char *format, ...)
{
    StringBuffer text;
    va_list arguments;
    va_start(arguments, format);
    text.appendFormatV(format, arguments);
    va_end(arguments);
    Owned<IException> e(makeError(MSGAUD_operator, errorInternal, text.text()));
    logException(e.get(), "Fatal error");
    sleepMs(5000);
    flushLog();
    _exit(1);
}

void saveTopology(bool lockPilk)
{
    if (!useOldTopology)
        return;
    try {
        Owned<IPropertyTree> saved(createPTreeFromXMLFile(topologyFile.text()));
        saved->writeBool("@lockPilk", lockPilk);
        savePTreeAsXML(topologyFile.text(), saved.get());
    } catch (IException *e) {
        Owned<IException> failure(e);
        logException(e, "Error saving topology file");
    }
}

hash64_t getTopologyHash()
{
    StringBuffer text;
    LockScope block(topologyCrit);
    toXML(topology.get(), text, 0, ptw_format);
    return hashBytes64(text.length(), text.text(), 707018);
}

void doUNIMPLEMENTED(unsigned line, const char *file)
{
    throwErrorf(errorUnimplemented, "UNIMPLEMENTED at %s:%u", sanitizeSourceFile(file), line);
}
