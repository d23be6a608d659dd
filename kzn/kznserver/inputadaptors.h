#pragma once

#include "kzn/kznplan/input.h"
#include "platform/runtime/meta.h"
#include "platform/threads/lock.h"

// Inputs that are not activities.

/// Base of inputs that have nothing to start, stop or reset.
class CPseudoQuirnInput : public CInterface, public IEngineRowStream, public IFinalQuirnInput
{
public:
    COUNT_THROUGH(CInterface)

    void stop() override {}
    void resetEOF() override {}
    QuirnSourceCharacteristics getSourceCharacteristics() const override { return QuirnSourceCharacteristics::none; }
    void start(unsigned, const byte *, bool) override {}
    void reset() override {}
    uint64_t queryTotalCycles() const override { return 0; }
    IStrandJunction *getOutputStreams(IQuirnAgentContext *ctx, unsigned idx, UnownedArrayOf<IEngineRowStream> &streams,
                                      const StrandOptions *consumerOptions, bool consumerOrdered,
                                      IOrderedCallbackCollection *orderedCallbacks) override;
    virtual void checkAbort() {}

    // Not supported
    IQuirnServerActivity *queryActivity() override;
    IIndexReadActivityInfo *queryIndexReadActivity() override;
    IOutputMetaData *queryOutputMeta() const override;
};

/// Passes all calls on to another input, and reads one stream of it.
class CIndirectQuirnInput : public CPseudoQuirnInput
{
public:
    void setInput(unsigned newSourceIdx, IFinalQuirnInput *borrowed)
    {
        sourceIdx = newSourceIdx;
        input = borrowed;
    }
    IFinalQuirnInput *queryInput() const { return input; }

    const void *nextRow() override { return stream->nextRow(); }
    const void *nextRowGE(const void *seek, unsigned numFields, bool &wasCompleteMatch,
                          const SmartStepExtra &extra) override
    {
        return stream->nextRowGE(seek, numFields, wasCompleteMatch, extra);
    }
    void stop() override
    {
        if (stream)
            stream->stop();
    }
    void resetEOF() override { stream->resetEOF(); }
    void start(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        input->start(parentExtractSize, parentExtract, paused);
        startJunction(junction.get());
    }
    void reset() override
    {
        if (input)
            input->reset();
        resetJunction(junction.get());
    }
    uint64_t queryTotalCycles() const override { return input ? input->queryTotalCycles() : 0; }
    bool gatherConjunctions(ISteppedConjunctionCollector &collector) override
    {
        return input->gatherConjunctions(collector);
    }
    unsigned numConcreteOutputs() const override { return input->numConcreteOutputs(); }
    IFinalQuirnInput *queryConcreteInput(unsigned idx) override { return input->queryConcreteInput(idx); }
    IEngineRowStream *queryConcreteOutputStream(unsigned idx) override { return input->queryConcreteOutputStream(idx); }
    IStrandJunction *queryConcreteOutputJunction(unsigned idx) const override
    {
        return input->queryConcreteOutputJunction(idx);
    }
    IOutputMetaData *queryOutputMeta() const override { return input->queryOutputMeta(); }
    IQuirnServerActivity *queryActivity() override { return input->queryActivity(); }
    IStrandJunction *getOutputStreams(IQuirnAgentContext *ctx, unsigned idx, UnownedArrayOf<IEngineRowStream> &streams,
                                      const StrandOptions *consumerOptions, bool consumerOrdered,
                                      IOrderedCallbackCollection *orderedCallbacks) override;

protected:
    unsigned sourceIdx = 0;
    IFinalQuirnInput *input = nullptr;  // borrowed, like the stream
    IEngineRowStream *stream = nullptr; // null until the streams are connected
    Owned<IStrandJunction> junction;
};

/// Starts its input with an extract that its owner has set, instead of the consumer's extract.
class CExtractMapperInput : public CIndirectQuirnInput
{
public:
    void setParentExtract(unsigned size, const byte *borrowed)
    {
        savedParentExtractSize = size;
        savedParentExtract = borrowed;
    }
    void start(unsigned, const byte *, bool paused) override
    {
        CIndirectQuirnInput::start(savedParentExtractSize, savedParentExtract, paused);
    }

protected:
    unsigned savedParentExtractSize = 0;
    const byte *savedParentExtract = nullptr;
};

/// Returns the rows of a borrowed array. A null entry ends a group.
class CPointerArrayQuirnInput : public CPseudoQuirnInput
{
public:
    void init(size_t count, const void *const *rows)
    {
        rowcount = count;
        rowset = rows;
        curRow = 0;
    }
    const void *nextRow() override;

private:
    const void *const *rowset = nullptr;
    size_t rowcount = 0, curRow = 0;
};

/// Describes the format of a loop's counter: one unsigned number.
class CCounterRowMetaData : public CFixedRowMeta
{
public:
    CCounterRowMetaData() : CFixedRowMeta(sizeof(unsigned)) {}
};
