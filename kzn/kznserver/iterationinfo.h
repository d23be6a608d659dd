#pragma once

#include "kzn/kznplan/input.h"
#include "kzn/kznplan/probe.h"
#include "kzn/kznplan/serveractivity.h"
#include "kzn/kznplan/serverfactory.h"

/// Connects the result of one iteration of a parallel graph loop to the later iterations that read it. Call noteUsed
/// for each reader first, then createSplitter, which creates a splitter if there are several readers, and then
/// connectOutput for each reader.
class CGraphIterationInfo : public CInterface
{
public:
    CGraphIterationInfo(IQuirnServerActivity *sourceAct, IFinalQuirnInput *sourceInput, unsigned sourceIdx,
                        unsigned iteration)
        : sourceIdx(sourceIdx), sourceAct(sourceAct), sourceInput(sourceInput), iteration(iteration)
    {
    }
    void noteUsed() { numUses++; }
    void createSplitter(IQuirnAgentContext *ctx, IProbeManager *probeManager, IArrayOf<IQuirnProbe> &probes);
    IFinalQuirnInput *connectOutput(IProbeManager *probeManager, IArrayOf<IQuirnProbe> &probes,
                                    IQuirnServerActivity *targetAct, unsigned targetIdx); // borrowed

private:
    Owned<IQuirnServerActivityFactory> factory; // the splitter's
    unsigned sourceIdx;                         // output that the next consumer reads
    Linked<IQuirnServerActivity> sourceAct;     // declared after its factory, so that it is released first
    Linked<IFinalQuirnInput> sourceInput;
    unsigned numUses = 0;
    const unsigned iteration;
};
