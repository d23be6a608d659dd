#pragma once

#include "kzn/kznplan/input.h"
#include "kzn/kznplan/probe.h"
#include "kzn/kznplan/serveractivity.h"
#include "kzn/kznplan/serverfactory.h"

/// The result of one iteration of a parallel graph loop, for the later iterations that read it. First all of them are
/// noted, then a splitter is made if there are several, then each gets its output.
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
    unsigned sourceIdx;                         // of the next consumer
    Linked<IQuirnServerActivity> sourceAct;     // declared behind its factory, so released before it
    Linked<IFinalQuirnInput> sourceInput;
    unsigned numUses = 0;
    const unsigned iteration;
};
