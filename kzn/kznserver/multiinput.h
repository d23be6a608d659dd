#pragma once

#include "kzn/kznserver/activity.h"
#include "kzn/kznserver/readahead.h"

/// Throws error 1447 with the caller's file and line. Call it if setInput gets a number that the activity does not
/// have.
[[noreturn]] void throwInputOutOfBounds(const char *file = __builtin_FILE(), unsigned line = __builtin_LINE());

/// Base of activities with two inputs. The base class holds input 0.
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

protected:
    uint64_t queryInputCycles() const override;
    void startInputs(unsigned parentExtractSize, const byte *parentExtract, bool paused) override;
    QuirnSourceCharacteristics getAllInputsCharacteristics() const override;

    IFinalQuirnInput *input1 = nullptr;       // borrowed, like the stream
    IEngineRowStream *inputStream1 = nullptr; // null until the streams are connected
    Owned<IStrandJunction> junction1;
    unsigned sourceIdx1 = 0;
    Owned<CQuirnServerReadAheadInput> puller; // a kind may insert it before input 0
    const bool startInputsSequentially;
};

/// Base of activities with any number of inputs. It does not start them.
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

protected:
    void startInputs(unsigned, const byte *, bool) override {}
    QuirnSourceCharacteristics getAllInputsCharacteristics() const override;
    uint64_t queryInputCycles() const override;
    unsigned numInputs() const { return unsigned(inputs.size()); }

    struct Input
    {
        IFinalQuirnInput *input = nullptr; // borrowed, like the stream
        unsigned sourceIdx = 0;
        IEngineRowStream *stream = nullptr; // null until the streams are connected
        Owned<IStrandJunction> junction;
    };
    std::vector<Input> inputs; // their number is fixed at construction
};

/// Base of activities that start all their inputs when they start.
class CQuirnServerMultiInputActivity : public CQuirnServerMultiInputBaseActivity
{
public:
    CQuirnServerMultiInputActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                   IProbeManager *probeManager, unsigned numInputs);

protected:
    void startInputs(unsigned parentExtractSize, const byte *parentExtract, bool paused) override;

    const bool startInputsSequentially;
};

/// Base of activities that select some of their inputs at each start. The consumer starts this activity, and then
/// starts and reads the selected inputs itself, as concrete outputs of this activity. The activity returns no rows.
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
    void reset() override;
    const void *nextRow() override; // not supported

protected:
    uint64_t queryInputCycles() const override;
    struct Selected // all borrowed
    {
        IFinalQuirnInput *input;
        IEngineRowStream *stream;
        IStrandJunction *junction;
    };
    std::vector<Selected> selected;
};
