#include "kzn/kznlistener/listener.h"
#include "platform/observe/log.h"
#include "platform/threads/cpu.h"

static void traceAffinitySettings(const CpuSet &cores)
{
    StringBuffer list;
    for (unsigned core = 0; core < cores.size(); core++)
        if (cores[core])
            list.append(list.isEmpty() ? "" : ",").append(core);
    if (!list.isEmpty())
        DBGLOG("Process affinity is set to use core(s) %s", list.text());
}

void updateAffinity(uint64_t affinity)
{
    if (affinity) {
        if (int error = setProcessCpus(CpuSet(affinity)))
            throwError(MSGAUD_operator, error, "Failed to set affinity");
        clearAffinityCpusCache();
    }
    if (!traceLevel)
        return;
    CpuSet cores;
    if (readProcessCpus(cores))
        traceAffinitySettings(cores);
    else
        DBGLOG("Unable to get CPU affinity - thread affinity settings will be ignored");
}
