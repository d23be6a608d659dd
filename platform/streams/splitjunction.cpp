// Junctions that feed strands.

#include "platform/core/error.h"
#include "platform/core/keptfailure.h"
#include "platform/rowmem/rowmem.h"
#include "platform/streams/junctions.h"
#include "platform/threads/lock.h"

#include <thread>
#include <vector>

using quirnmem::RowArray;

namespace {

/// Calls the callback of one strand. The strand may be created after its junction, so the callback is requested only
/// with the first row.
class StrandCallback
{
public:
    StrandCallback(IOrderedCallbackCollection *callbacks, unsigned strand) : callbacks(callbacks), strand(strand) {}
    bool noteEndOfChunk() { return !query() || callback->noteEndOfInputChunk(); }
    void noteEnd()
    {
        if (query())
            callback->noteEndOfInput();
    }

private:
    IOrderedOutputCallback *query()
    {
        if (!callback && callbacks)
            callback = callbacks->queryCallback(strand);
        return callback;
    }

    IOrderedCallbackCollection *const callbacks; // may be null
    const unsigned strand;
    IOrderedOutputCallback *callback = nullptr;
};

/// Hands out the rows of its input in blocks, on the threads that read the outputs: an output that has no rows locks
/// the input and takes the next block.
class Splitter : public CInterfaceOf<IStrandJunction>
{
public:
    Splitter(const JunctionOptions &options, unsigned numOutputs, StrandOrder *order,
             IOrderedCallbackCollection *callbacks);

    void setInputStream(unsigned i, IEngineRowStream *stream) override
    {
        REQUIRE(i == 0);
        input = stream;
    }
    IEngineRowStream *queryOutputStream(unsigned i) override
    {
        REQUIRE(i < outputs.size());
        return outputs[i].get();
    }
    void start() override { reset(); }
    void reset() override UNCHECKED_LOCKS; // nobody reads during the call

private:
    /// One thread reads an output. Another thread may stop it during a read.
    class Output : public CInterfaceOf<IEngineRowStream>
    {
    public:
        Output(Splitter &owner, unsigned index, IOrderedCallbackCollection *callbacks)
            : left(&owner.options.rowManager), owner(owner), index(index), callback(callbacks, index),
              rows(&owner.options.rowManager)
        {
        }

        const void *nextRow() override
        {
            while (inUse.exchange(true, std::memory_order_acquire)) // only a stop can hold it, and only briefly
                std::this_thread::yield();
            struct Leave
            {
                ~Leave() { inUse.store(false, std::memory_order_release); }
                std::atomic<bool> &inUse;
            } leave{inUse};
            if (__builtin_expect(stopped.load(std::memory_order_relaxed), 0)) {
                owner.giveBack(rows, left);
                return nullptr;
            }
            if (!rows.length() && !refill())
                return nullptr;
            return rows.takeFirst();
        }
        void stop() override
        {
            if (stopped.exchange(true))
                return;
            if (!inUse.exchange(true, std::memory_order_acquire)) {
                owner.giveBack(rows, left);
                inUse.store(false, std::memory_order_release);
            }
            owner.noteStopped();
        }
        void resetEOF() override { throwUnexpectedCall("resetEOF"); }

        void reset()
        {
            for (RowArray *used : {&rows, &left}) {
                RowArray none(&owner.options.rowManager);
                used->swap(none); // releases its memory, too, because the junction outlives the run
            }
            hasBlock = ended = false;
            stopped = false;
        }

        RowArray left; // the rows that this output gave back, once per run

    private:
        bool refill()
        {
            if (ended)
                return false;
            rows.clear();
            bool wanted = !hasBlock || callback.noteEndOfChunk();
            if (wanted && owner.takeBlock(index, hasBlock, rows)) {
                hasBlock = true;
                return true;
            }
            ended = true;
            callback.noteEnd();
            return false;
        }

        Splitter &owner;
        const unsigned index;
        StrandCallback callback;
        std::atomic<bool> inUse{false}, stopped{false};
        RowArray rows; // the rest of the current block
        bool hasBlock = false, ended = false;
    };

    bool takeBlock(unsigned output, bool hadBlock, RowArray &rows);
    void readBlock(RowArray &rows) NEEDS_LOCK(lock);
    void giveBack(RowArray &rows, RowArray &left) noexcept;
    bool takeReturned(RowArray &rows);
    void noteStopped()
    {
        if (open.fetch_sub(1) != 1)
            return;
        {
            LockScope block(returnedLock);
            for (RowArray *unread : returned)
                unread->clear();
            returned.clear();
        }
        if (input)
            input->stop();
    }

    const JunctionOptions options;
    Linked<StrandOrder> order;
    IEngineRowStream *input = nullptr;
    std::vector<Owned<Output>> outputs;
    std::atomic<unsigned> open; // how many outputs are not stopped

    Mutex returnedLock; // never held while the input is read
    // The rows that stopped outputs gave back; has room for all outputs.
    std::vector<RowArray *> returned GUARDED_BY(returnedLock);

    Mutex lock; // held while the input is read
    KeptFailure failure GUARDED_BY(lock);
    bool inGroup GUARDED_BY(lock) = false; // whether a row came after the last null
    bool inputEnded GUARDED_BY(lock) = false;
};

Splitter::Splitter(const JunctionOptions &options, unsigned numOutputs, StrandOrder *order,
                   IOrderedCallbackCollection *callbacks)
    : options(options), order(order), open(numOutputs)
{
    for (unsigned i = 0; i < numOutputs; ++i)
        outputs.emplace_back(new Output(*this, i, callbacks));
    returned.reserve(numOutputs);
}

void Splitter::reset()
{
    for (auto &output : outputs)
        output->reset();
    open = unsigned(outputs.size());
    if (order)
        order->reset();
    returned.clear();
    failure.clear();
    inGroup = inputEnded = false;
}

bool Splitter::takeBlock(unsigned output, bool hadBlock, RowArray &rows)
{
    LockScope block(lock);
    failure.throwIfAny();
    if (!takeReturned(rows) && !inputEnded) {
        try {
            readBlock(rows);
        } catch (...) {
            failure.keepCurrent();
            rows.clear();
            failure.throwAgain();
        }
    }
    if (!rows.length())
        return false;
    if (order) {
        if (hadBlock)
            order->noteSectionsEnded(output);
        order->noteTaken(output);
    }
    return true;
}

/// Reads the next block. If the input is grouped, a block has only whole groups. If it is not, nulls are left out.
void Splitter::readBlock(RowArray &rows)
{
    while (rows.length() < options.blockSize || (options.isGrouped && inGroup)) {
        quirnmem::OwnedRow row(input->nextRow());
        if (row) {
            rows.append(row.detach());
            inGroup = true;
        } else if (inGroup) {
            inGroup = false;
            if (options.isGrouped)
                rows.append(nullptr);
        } else {
            inputEnded = true;
            return;
        }
    }
}

/// Gives back rows that an output did not use. It must not allocate memory: an output that could not be stopped would
/// make its readers wait for ever.
void Splitter::giveBack(RowArray &rows, RowArray &left) noexcept
{
    if (!rows.length())
        return;
    left.swap(rows);
    LockScope block(returnedLock);
    returned.push_back(&left);
}

bool Splitter::takeReturned(RowArray &rows)
{
    LockScope block(returnedLock);
    if (returned.empty())
        return false;
    rows.swap(*returned.back());
    returned.pop_back();
    return true;
}

/// Sources mark the ends of sections in their rows. This junction removes the marks, because its readers must not see
/// them.
class SectionReader : public CInterfaceOf<IStrandJunction>
{
public:
    SectionReader(unsigned numStreams, bool isGrouped, StrandOrder *order, IOrderedCallbackCollection *callbacks)
        : isGrouped(isGrouped), order(order)
    {
        for (unsigned i = 0; i < numStreams; ++i)
            outputs.emplace_back(new Output(*this, i, callbacks));
    }

    void setInputStream(unsigned i, IEngineRowStream *stream) override { output(i).input = stream; }
    IEngineRowStream *queryOutputStream(unsigned i) override { return &output(i); }
    void start() override { reset(); }
    void reset() override
    {
        for (auto &output : outputs) {
            output->endedSections = 0;
            output->inGroup = output->ended = false;
        }
        if (order)
            order->reset();
    }

private:
    class Output : public CInterfaceOf<IEngineRowStream>
    {
    public:
        Output(SectionReader &owner, unsigned index, IOrderedCallbackCollection *callbacks)
            : owner(owner), index(index), callback(callbacks, index)
        {
        }

        const void *nextRow() override
        {
            if (ended)
                return nullptr;
            const void *row;
            while ((row = input->nextRow()) == queryEndOfSectionMarker()) {
                ++endedSections;
                if (!callback.noteEndOfChunk()) {
                    ended = true;
                    callback.noteEnd();
                    return nullptr;
                }
            }
            if (row)
                inGroup = true;
            else if (!std::exchange(inGroup, false) || !owner.isGrouped) {
                ended = true;
                callback.noteEnd();
                return nullptr;
            }
            // Rows that come after the last section's end belong to that section, so an end counts only after a row has
            // followed.
            if (row && endedSections && owner.order)
                owner.order->noteSectionsEnded(index, std::exchange(endedSections, 0));
            return row;
        }
        void stop() override { input->stop(); }
        void resetEOF() override { throwUnexpectedCall("resetEOF"); }

        SectionReader &owner;
        const unsigned index;
        StrandCallback callback;
        IEngineRowStream *input = nullptr;
        unsigned endedSections = 0;
        bool inGroup = false, ended = false;
    };

    Output &output(unsigned i)
    {
        REQUIRE(i < outputs.size());
        return *outputs[i];
    }

    const bool isGrouped;
    Linked<StrandOrder> order;
    std::vector<Owned<Output>> outputs;
};

} // namespace

IStrandJunction *createSplitter(const JunctionOptions &options, unsigned numOutputs, StrandOrder *order,
                                IOrderedCallbackCollection *callbacks)
{
    return new Splitter(options, numOutputs, order, callbacks);
}

IStrandJunction *createSectionReader(unsigned numStreams, bool isGrouped, StrandOrder *order,
                                     IOrderedCallbackCollection *callbacks)
{
    return new SectionReader(numStreams, isGrouped, order, callbacks);
}
