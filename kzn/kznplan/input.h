#pragma once

#include "kzn/kznplan/characteristics.h"
#include "platform/core/containers.h"
#include "platform/streams/strands.h"

class IIndexReadActivityInfo;
class IQuirnAgentContext;
class IQuirnServerActivity;
struct StrandOptions;

/// The rows of an activity's output, as its consumer sees them. Starting comes before reading, resetting ends a run;
/// the streams are asked for once and serve all runs.
class IFinalQuirnInput : public IInputBase
{
public:
    virtual QuirnSourceCharacteristics getSourceCharacteristics() const = 0;
    virtual void start(unsigned parentExtractSize, const byte *parentExtract, bool paused) = 0;
    virtual void reset() = 0;
    virtual uint64_t queryTotalCycles() const = 0;
    /// True when it offered itself to a stepping join.
    virtual bool gatherConjunctions(ISteppedConjunctionCollector &collector) { return false; }

    // What really stands behind it: several inputs when an activity only selects among its own
    virtual unsigned numConcreteOutputs() const { return 1; }
    virtual IFinalQuirnInput *queryConcreteInput(unsigned idx)
    {
        REQUIRE(idx == 0);
        return this;
    }
    virtual IEngineRowStream *queryConcreteOutputStream(unsigned idx) = 0;
    virtual IStrandJunction *queryConcreteOutputJunction(unsigned idx) const = 0;
    virtual IQuirnServerActivity *queryActivity() = 0;
    virtual IIndexReadActivityInfo *queryIndexReadActivity() = 0;

    /// Appends the streams of output idx, borrowed. Options: the consumer can read several; null: it cannot, or does
    /// not care. The junction that is returned is new and may be null: the consumer brings the streams together in it,
    /// starts it after the input and resets it with it.
    virtual IStrandJunction *getOutputStreams(IQuirnAgentContext *ctx, unsigned idx,
                                              UnownedArrayOf<IEngineRowStream> &streams,
                                              const StrandOptions *consumerOptions, bool consumerOrdered,
                                              IOrderedCallbackCollection *orderedCallbacks) = 0;
};

/// For a consumer that reads one stream, borrowed; a null input gives null. The consumer keeps the junction, which may
/// stay null, starts it after the input and resets it with it.
IEngineRowStream *connectSingleStream(IQuirnAgentContext *ctx, IFinalQuirnInput *input, unsigned idx,
                                      Owned<IStrandJunction> &junction, bool consumerOrdered);
/// The same where no junction can be kept: an assertion failure when one is needed.
IEngineRowStream *connectSingleStream(IQuirnAgentContext *ctx, IFinalQuirnInput *input, unsigned idx,
                                      bool consumerOrdered);
/// Joins several streams in the junction, or in a new unordered one when it is null.
IEngineRowStream *ensureSingleStream(IQuirnAgentContext *ctx, const UnownedArrayOf<IEngineRowStream> &streams,
                                     Owned<IStrandJunction> &junction);
