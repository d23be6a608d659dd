#pragma once

#include "kzn/kznserver/activity.h"
#include "kzn/kznserver/readahead.h"

/// Starts inputs in the order that costs the least time: urgent ones, slow ones all at once, the rest. Null entries are
/// left out.
void startInputsByCharacteristics(const UnownedArrayOf<IFinalQuirnInput> &inputs, bool sequentially,
                                  unsigned parentExtractSize, const byte *parentExtract, bool paused);

/// 1447, with the caller's place: setInput with a number that the activity does not have.
[[noreturn]] void throwInputOutOfBounds(const char *file = __builtin_FILE(), unsigned line = __builtin_LINE());

/// Input 0 is the base's.
class CQuirnServerTwoInputActivity : public CQuirnServerActivity
{
public:
    CQuirnServerTwoInputActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                 IProbeManager *probeManager);

    void setInput(unsigned idx, unsigned newSourceIdx, IFinalQuirnInput *borrowed) override;
    IFinalQuirnInput *queryInput(unsigned idx) const override { return idx == 0 ? input : idx == 1 ? input1 : nullptr; }
    IStrandJunction *getOutputStreams(IQuirnAgentContext *ctx, unsigned idx, UnownedArrayOf<IEngineRowStream> &streams,
                                      const StrandOptions *consumerOptions, bool consumerOrdered,
                                      IOrderedCallbackCollection *orderedCallbacks) override;
    void stop() override;
    void reset() override;
    uint64_t queryLocalCycles() const override;

protected:
    void startInputs(unsigned parentExtractSize, const byte *parentExtract, bool paused) override;
    QuirnSourceCharacteristics getAllInputsCharacteristics() const override;

    IFinalQuirnInput *input1 = nullptr;       // borrowed, as the stream
    IEngineRowStream *inputStream1 = nullptr; // null until the streams are connected
    Owned<IStrandJunction> junction1;
    unsigned sourceIdx1 = 0;
    Owned<CQuirnServerReadAheadInput> puller; // a kind may put it before input 0
    const bool startInputsSequentially;
};

/// Any number of inputs, which it does not start.
class CQuirnServerMultiInputBaseActivity : public CQuirnServerActivity
{
public:
    CQuirnServerMultiInputBaseActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                       IProbeManager *probeManager, unsigned numInputs)
        : CQuirnServerActivity(ctx, factory, probeManager), inputs(numInputs)
    {
    }

    void setInput(unsigned idx, unsigned newSourceIdx, IFinalQuirnInput *borrowed) override;
    IFinalQuirnInput *queryInput(unsigned idx) const override
    {
        return idx < inputs.size() ? inputs[idx].input : nullptr;
    }
    IFinalQuirnInput *queryConcreteInput(unsigned idx) override { return queryInput(idx); }
    IEngineRowStream *queryConcreteOutputStream(unsigned idx) override
    {
        return idx < inputs.size() ? inputs[idx].stream : nullptr;
    }
    IStrandJunction *queryConcreteOutputJunction(unsigned idx) const override
    {
        return idx < inputs.size() ? inputs[idx].junction.get() : nullptr;
    }
    void connectInputStreams(bool consumerOrdered) override;
    void stop() override;
    void reset() override;
    uint64_t queryLocalCycles() const override;

protected:
    void startInputs(unsigned, const byte *, bool) override {}
    QuirnSourceCharacteristics getAllInputsCharacteristics() const override;
    unsigned numInputs() const { return unsigned(inputs.size()); }

    struct Input
    {
        IFinalQuirnInput *input = nullptr; // borrowed, as the stream
        unsigned sourceIdx = 0;
        IEngineRowStream *stream = nullptr; // null until the streams are connected
        Owned<IStrandJunction> junction;
    };
    std::vector<Input> inputs; // as many as at construction
};

/// Starts all of its inputs when it starts.
class CQuirnServerMultiInputActivity : public CQuirnServerMultiInputBaseActivity
{
public:
    CQuirnServerMultiInputActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                   IProbeManager *probeManager, unsigned numInputs);

protected:
    void startInputs(unsigned parentExtractSize, const byte *parentExtract, bool paused) override;

    const bool startInputsSequentially;
};

/// Selects some of its inputs at each start. Its consumer starts it, and then starts and reads those inputs itself, as
/// its concrete outputs; it returns no rows.
class CQuirnServerNWayInputBaseActivity : public CQuirnServerMultiInputBaseActivity
{
public:
    using CQuirnServerMultiInputBaseActivity::CQuirnServerMultiInputBaseActivity;

    IFinalQuirnInput *queryInput(unsigned idx) const override
    {
        return idx < selected.size() ? selected[idx].input : nullptr;
    }
    IFinalQuirnInput *queryConcreteInput(unsigned idx) override { return queryInput(idx); }
    unsigned numConcreteOutputs() const override { return unsigned(selected.size()); }
    IEngineRowStream *queryConcreteOutputStream(unsigned idx) override
    {
        return idx < selected.size() ? selected[idx].stream : nullptr;
    }
    IStrandJunction *queryConcreteOutputJunction(unsigned idx) const override
    {
        return idx < selected.size() ? selected[idx].junction : nullptr;
    }
    uint64_t queryLocalCycles() const override;
    void reset() override;
    const void *nextRow() override; // not supported

protected:
    struct Selected // all borrowed
    {
        IFinalQuirnInput *input;
        IEngineRowStream *stream;
        IStrandJunction *junction;
    };
    std::vector<Selected> selected;
};
