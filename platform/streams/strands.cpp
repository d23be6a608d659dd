/*
 * Builds the junctions that spread rows over strands and bring them together again, and runs
 * strands on threads. A branch without callbacks gives both of its junctions the same StrandOrder,
 * through which the output side can restore the order. The barrier lists its threads under a lock.
 * A strand that throws leaves its exception there and stops the others, and waitForStrands throws
 * it once the threads are joined.
 */
#include "platform/streams/strands.h"
#include "platform/core/error.h"
#include "platform/core/keptfailure.h"
#include "platform/streams/junctions.h"
#include "platform/threads/readingrun.h"
#include "platform/threads/thread.h"

#include <vector>

IStrandJunction *createStrandJunction(quirnmem::IRowManager &rowManager, unsigned numInputs, unsigned numOutputs,
                                      unsigned blockSize, bool isOrdered)
{
    REQUIRE(numInputs && numOutputs && blockSize);
    JunctionOptions options{rowManager, blockSize};
    if (numOutputs == 1)
        return createCollector(options, numInputs, isOrdered ? CollectOrder::byMarkers : CollectOrder::asTheyCome,
                               nullptr);
    // This splitter gets no StrandOrder, so it cannot serve ordered rows; createStrandBranch does
    // that.
    REQUIRE(numInputs == 1 && !isOrdered);
    return createSplitter(options, numOutputs, nullptr, nullptr);
}

namespace {
class StrandBranch : public CInterfaceOf<IStrandBranch>
{
public:
    StrandBranch(const JunctionOptions &options, unsigned numStrands, bool isSource,
                 IOrderedCallbackCollection *callbacks)
    {
        // With callbacks there is neither an order object nor an output junction. Otherwise a
        // source's sections count as taken in turn, while blocks split from one input follow the
        // order in which the strands report taking them.
        Owned<StrandOrder> order(callbacks ? nullptr : new StrandOrder(numStrands, isSource));
        input.take(isSource ? createSectionReader(numStrands, options.isGrouped, order.get(), callbacks)
                            : createSplitter(options, numStrands, order.get(), callbacks));
        if (order)
            output.take(createCollector(options, numStrands, CollectOrder::byOrder, order.get()));
    }
    IStrandJunction *getInputJunction() override { return input.getLink(); }
    IStrandJunction *getOutputJunction() override { return output.getLink(); }

private:
    Owned<IStrandJunction> input, output;
};
} // namespace

IStrandBranch *createStrandBranch(quirnmem::IRowManager &rowManager, unsigned numStrands, unsigned blockSize,
                                  bool isOrdered, bool isGrouped, bool isSource, IOrderedCallbackCollection *callbacks)
{
    REQUIRE(numStrands && blockSize && isOrdered);
    return new StrandBranch({rowManager, blockSize, isGrouped}, numStrands, isSource, callbacks);
}

// Null is allowed because a branch with callbacks has no output junction.
void startJunction(IStrandJunction *junction)
{
    if (junction)
        junction->start();
}

void resetJunction(IStrandJunction *junction)
{
    if (junction)
        junction->reset();
}

namespace {
class StrandBarrier : public CInterfaceOf<IStrandBarrier>
{
public:
    StrandBarrier() { reading.begin(); }
    // The threads use this object, so they have to end before its members are destroyed.
    ~StrandBarrier() override { joinAll(); }

    void startStrand(IStrandThreaded &strand) override
    {
        Owned<StrandThread> thread(new StrandThread(*this, strand));
        {
            LockScope block(lock);
            // The thread is listed before it starts, so that joinAll and a failing strand can find
            // it from its first moment.
            threads.push_back(Owned<StrandThread>(thread.getLink()));
        }
        RunScope scope(&reading);
        thread->start(true);
    }
    void giveUp() override { reading.giveUp(); }
    void waitForStrands() override
    {
        joinAll();
        LockScope block(lock);
        failure.throwIfAny();
    }

private:
    class StrandThread : public Thread
    {
    public:
        StrandThread(StrandBarrier &barrier, IStrandThreaded &strand)
            : Thread("Strand"), barrier(barrier), strand(strand)
        {
        }
        int run() override
        {
            try {
                strand.threadmain();
            } catch (...) {
                barrier.noteFailure(*this);
            }
            return 0;
        }
        StrandBarrier &barrier;
        // Borrowed. It has to exist until the other strands have ended, too, because their failure
        // calls its stopStream.
        IStrandThreaded &strand;
    };

    /// Has to be called while the exception is handled. Only the first failure stops the others.
    void noteFailure(const StrandThread &failed)
    {
        // Links are collected under the lock, but stopStream is called without it, because a
        // stopped strand may fail and then needs the lock here itself. If strand 1 of three fails
        // first, strands 0 and 2 are stopped; if strand 2 then fails, nobody is stopped again.
        std::vector<Linked<StrandThread>> others;
        {
            LockScope block(lock);
            bool isFirst = !failure;
            failure.keepCurrent();
            reading.giveUp();
            if (isFirst)
                for (auto &thread : threads)
                    if (thread.get() != &failed)
                        others.emplace_back(thread.get());
        }
        for (auto &thread : others) {
            try {
                // This may reach a strand whose threadmain has already returned, because ended
                // threads stay in the list.
                thread->strand.stopStream();
            } catch (...) {
                LockScope block(lock);
                failure.keepCurrent();
            }
        }
    }
    void joinAll()
    {
        for (size_t i = 0;; ++i) {
            // The lock is free during the join, since a failing strand needs it in noteFailure.
            // The size is read anew in each round, so threads added meanwhile are joined, too.
            Linked<StrandThread> thread;
            {
                LockScope block(lock);
                if (i == threads.size())
                    return;
                thread.set(threads[i].get());
            }
            thread->join();
        }
    }

    ReadingRun reading; // the run that the strands work for
    Mutex lock;
    std::vector<Owned<StrandThread>> threads GUARDED_BY(lock);
    KeptFailure failure GUARDED_BY(lock);
};
} // namespace

IStrandBarrier *createStrandBarrier() { return new StrandBarrier; }
