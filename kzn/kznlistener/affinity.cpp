#include "kzn/kznprotocol/listener.h"
#include "platform/observe/log.h"
#include "platform/threads/cpu.h"
#include "platform/threads/lock.h"

#include <climits>

namespace {

/// The cores on which the process may run. Requests that bind their threads read this while an operator may change it.
struct
{
    Mutex crit;
    CpuSet cpuMask GUARDED_BY(crit);
    unsigned cpuCores GUARDED_BY(crit) = 0;     // 0: unknown, no thread is bound
    unsigned lastCore[2] GUARDED_BY(crit) = {}; // where the next thread of each kind begins to search
} affinityRecord;

void traceAffinitySettings(const CpuSet &cores)
{
    StringBuffer list;
    for (unsigned core = 0; core < cores.size(); core++)
        if (cores[core])
            list.append(list.isEmpty() ? "" : ",").append(core);
    if (!list.isEmpty())
        DBGLOG("Process affinity is set to use core(s) %s", list.text());
}

/// Successive threads take successive groups of the allowed cores, and start over after the last core.
CpuSet nextCores(unsigned count, unsigned &lastCore) NEEDS_LOCK(affinityRecord.crit)
{
    const CpuSet allowed = affinityRecord.cpuMask;
    CpuSet chosen;
    for (unsigned i = 0, start = lastCore; i < allowed.size() && count; i++) {
        unsigned core = (start + i) % unsigned(allowed.size());
        if (!allowed[core])
            continue;
        chosen.set(core);
        count--;
        lastCore = core + 1;
    }
    return chosen;
}

} // namespace

void updateAffinity(uint64_t affinity)
{
    if (affinity) {
        if (int error = setProcessCpus(CpuSet(affinity)))
            throwError(MSGAUD_operator, error, "Failed to set affinity");
        clearAffinityCpusCache();
    }
    CpuSet cores;
    bool isKnown = readProcessCpus(cores);
    {
        LockScope block(affinityRecord.crit);
        affinityRecord.cpuMask = isKnown ? cores : CpuSet();
        affinityRecord.cpuCores = unsigned(affinityRecord.cpuMask.count());
        if (!isKnown)
            affinityRecord.lastCore[0] = affinityRecord.lastCore[1] = 0;
    }
    if (!traceLevel)
        return;
    if (isKnown)
        traceAffinitySettings(cores);
    else
        DBGLOG("Unable to get CPU affinity - thread affinity settings will be ignored");
}

void setThreadAffinity(int bindCores, WorkerKind kind)
{
    CpuSet cores;
    {
        LockScope block(affinityRecord.crit);
        if (!affinityRecord.cpuCores)
            return;
        bool isPart = unsigned(bindCores) < affinityRecord.cpuCores;
        cores = isPart ? nextCores(unsigned(bindCores), affinityRecord.lastCore[int(kind)]) : affinityRecord.cpuMask;
    }
    if (doTrace(traceAffinity))
        traceAffinitySettings(cores);
    if (int error = bindCurrentThread(cores))
        logOperatorWarning(error, "Could not bind a thread to %d cores", bindCores);
}

void clearThreadAffinity() { setThreadAffinity(INT_MAX, WorkerKind::socket); }
