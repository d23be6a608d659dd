// Commands for the process itself: its life, its memory, its configuration, and its measurements.
#include "kzn/kzn/process.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kzn/signals.h"
#include "kzn/kzncontrol/command.h"
#include "kzn/kzncontrol/handlers.h"
#include "kzn/kznmain/metrics.h"
#include "kzn/kznstate/eventrecording.h"
#include "platform/core/buildhash.h"
#include "platform/core/clock.h"
#include "platform/core/process.h"
#include "platform/observe/monitor.h"
#include "platform/observe/timing.h"
#include "platform/rowmem/rowmem.h"
#include "platform/tree/xml.h"
#include "platform/udp/messages.h"
#include "platform/udp/topology.h"

#include <algorithm>

void getAlive(const ControlCall &call) { call.reply.appendFormat("<Alive restarts='%u'/>", restarts.get()); }

void getBuildVersion(const ControlCall &call)
{
    encodeXML(queryBuildVersion(), call.reply.append("<version id='"))
        .append("' build='")
        .append(getBuildHash().c_str())
        .append("'/>");
}

void getClusterName(const ControlCall &call)
{
    encodeXML(quirnName.text(), call.reply.append("<clusterName id='")).append("'/>");
}

void closedownNode(const ControlCall &) { closedown(); }
void restartNode(const ControlCall &) { FatalError("Quirn process restarted by operator request"); }

void getTopologyText(const ControlCall &call)
{
    Owned<IPropertyTree> shown;
    {
        LockScope block(topologyCrit);
        shown.take(copyPTreeWithoutSecrets(topology.get()));
    }
    toXML(shown.get(), call.reply);
}

void getTopoServer(const ControlCall &call)
{
    if (call.request.queryAttribute("@freeze"))
        return freezeTopology(call.request.readBool("@freeze"));
    Owned<const ITopologyServer> servers(getTopology());
    servers->getReport(call.reply.append("<Toposerver>")).append("</Toposerver>");
}

// ---- Memory ----------------------------------------------------------------------------------------------------

void getMemLocked(const ControlCall &call)
{
    call.reply.appendFormat(" <heapLockMemory locked='%d'/>\n", quirnmem::getQuirnMemLocked());
}

static void changeMemoryLock(bool lock, const ControlCall &call)
{
    if (int error = quirnmem::lockQuirnMem(lock)) {
        call.reply.appendFormat(" <heapLockMemory locked='%d' error='%d' descr='unable to %s quirn memory'/>\n",
                                quirnmem::getQuirnMemLocked(), error, lock ? "lock" : "unlock");
        return;
    }
    {
        LockScope block(topologyCrit);
        topology->writeBool("@heapLockMemory", lock);
    }
    call.reply.appendFormat(" <heapLockMemory locked='%d'/>\n", lock);
}
void lockMemory(const ControlCall &call) { changeMemoryLock(true, call); }
void unlockMemory(const ControlCall &call) { changeMemoryLock(false, call); }

void getMemoryStats(const ControlCall &call)
{
    call.reply.append("<MemoryStats>");
    queryMemoryPoolStats(call.reply).append("</MemoryStats>\n");
}

// ---- Measurements ----------------------------------------------------------------------------------------------

void getMetrics(const ControlCall &call) { quirnMetrics->getMetrics(call.reply); }
void resetMetrics(const ControlCall &) { quirnMetrics->resetMetrics(); }

void addUserMetric(const ControlCall &call)
{
    const char *name = call.request.queryAttribute("@name"), *regex = call.request.queryAttribute("@regex");
    if (!name || !regex)
        throwError(errorArgumentMissing, "Metric name or regex missing");
    quirnMetrics->addUserMetric(name, regex);
}

void getTimings(const ControlCall &call)
{
    queryActiveTimer()->getReport(call.reply.append("<Timings>")).append("</Timings>");
    if (call.request.readBool("@reset"))
        queryActiveTimer()->reset();
}

void setSystemMonitor(const ControlCall &call)
{
    if (call.request.readBool("@enable", true))
        startPerformanceMonitor(unsigned(call.request.readInt("@interval", 60000)), PerfMonStandard, perfMonHook.get());
    else
        stopPerformanceMonitor();
}

void profile(const ControlCall &call)
{
    PerfTracer tracer;
    tracer.setInterval(call.request.readReal("@interval", 0.2));
    constexpr int64_t maxSeconds = 600;
    constexpr unsigned slicesOfSecond = 10;
    const int64_t seconds = std::clamp<int64_t>(call.request.readInt64("@time", 60), 0, maxSeconds);
    tracer.start();
    for (int64_t left = seconds * slicesOfSecond; left && tracer.isRunning() && !shuttingDown; --left)
        sleepMs(1000 / slicesOfSecond);
    tracer.stop();
    encodeXML(tracer.queryResult().text(), call.reply);
}

// ---- The event recorder ----------------------------------------------------------------------------------------

static void appendSuccess(bool success, const ControlCall &call)
{
    call.reply.appendFormat("<EventRecording success='%s'/>", success ? "true" : "false");
}

static void holdEventRecording(bool hold, const ControlCall &call)
{
    appendSuccess(queryEventRecorder().pauseRecording(hold, call.request.readBool("@audit")), call);
}
void pauseEventRecording(const ControlCall &call) { holdEventRecording(true, call); }
void resumeEventRecording(const ControlCall &call) { holdEventRecording(false, call); }

void startEventRecording(const ControlCall &call)
{
    const char *options = call.request.queryAttribute("@options");
    appendSuccess(startQuirnEventRecording(options, call.request.queryAttribute("@filename")), call);
}

void stopEventRecording(const ControlCall &call)
{
    EventRecordingSummary summary;
    if (!stopQuirnEventRecording(&summary))
        return appendSuccess(false, call);
    call.reply.appendFormat("<EventRecording success='true' numEvents='%u' filename='", summary.numEvents);
    encodeXML(summary.filename.get(), call.reply);
    call.reply.appendFormat("' size='%llu'/>", (unsigned long long)summary.totalSize);
}
