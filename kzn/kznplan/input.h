#pragma once

#include "kzn/kznplan/characteristics.h"
#include "platform/core/containers.h"
#include "platform/runtime/meta.h"
#include "platform/streams/strands.h"

class IIndexReadActivityInfo;
class IQuirnAgentContext;
class IQuirnServerActivity;
struct StrandOptions;

/// The rows of an activity's output, as its consumer sees them. It has to be started before rows are read, and a reset
/// ends the run. The streams are asked for only once, and serve all runs.
class IFinalQuirnInput : public IInputBase
{
public:
    virtual QuirnSourceCharacteristics getSourceCharacteristics() const = 0;
    virtual void start(unsigned parentExtractSize, const byte *parentExtract, bool paused) = 0;
    virtual void reset() = 0;
    virtual uint64_t queryTotalCycles() const = 0;
    /// Returns true if it has offered itself to a stepping join.
    virtual bool gatherConjunctions(ISteppedConjunctionCollector &collector) { return false; }

    // The inputs that are really behind this one. There are several if an activity only selects among its own inputs.
    virtual unsigned numConcreteOutputs() const { return 1; }
    virtual IFinalQuirnInput *queryConcreteInput(unsigned idx)
    {
        REQUIRE(idx == 0);
        return this;
    }
    virtual IEngineRowStream *queryConcreteOutputStream(unsigned idx)
    {
        REQUIRE(idx == 0);
        return dynamic_cast<IEngineRowStream *>(this);
    }
    virtual IStrandJunction *queryConcreteOutputJunction(unsigned idx) const
    {
        REQUIRE(idx == 0);
        return nullptr;
    }
    virtual IQuirnServerActivity *queryActivity() = 0;
    virtual IIndexReadActivityInfo *queryIndexReadActivity() = 0;

    /// Appends the borrowed streams of output idx. With options, the consumer can read several streams. If they are
    /// null, it cannot, or does not care. Returns a new junction, or null. The consumer joins the streams in the
    /// junction, starts it after the input, and resets it with the input.
    virtual IStrandJunction *getOutputStreams(IQuirnAgentContext *ctx, unsigned idx,
                                              UnownedArrayOf<IEngineRowStream> &streams,
                                              const StrandOptions *consumerOptions, bool consumerOrdered,
                                              IOrderedCallbackCollection *orderedCallbacks) = 0;
};

/// Returns a borrowed stream for a consumer that reads only one. Returns null if the input is null. The consumer keeps
/// the junction, which may stay null, starts it after the input, and resets it with the input.
IEngineRowStream *connectSingleStream(IQuirnAgentContext *ctx, IFinalQuirnInput *input, unsigned idx,
                                      Owned<IStrandJunction> &junction, bool consumerOrdered);
/// Like the function above, for a consumer that cannot keep a junction. An assertion fails if one is needed.
IEngineRowStream *connectSingleStream(IQuirnAgentContext *ctx, IFinalQuirnInput *input, unsigned idx,
                                      bool consumerOrdered);
/// Joins several streams in the junction. If the junction is null, it makes an unordered one.
IEngineRowStream *ensureSingleStream(IQuirnAgentContext *ctx, const UnownedArrayOf<IEngineRowStream> &streams,
                                     Owned<IStrandJunction> &junction);

/// Returns whether the rows of an input come in groups. If they do not, the first null is the end of its stream.
inline bool hasGroups(const IInputBase &input)
{
    IOutputMetaData *format = input.queryOutputMeta();
    return format && format->isGrouped();
}
