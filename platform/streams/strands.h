#pragma once

// Processes the rows of one activity on several threads at once.

#include "platform/core/error.h"
#include "platform/streams/streams.h"

namespace quirnmem {
class IRowManager;
}

/// Tells the owner of a strand where the blocks end that the strand gets. Not counted.
class IOrderedOutputCallback
{
public:
    virtual bool noteEndOfInputChunk() = 0; // returns false if the strand wants no further block
    virtual void noteEndOfInput() = 0;

protected:
    ~IOrderedOutputCallback() = default;
};

class IOrderedCallbackCollection
{
public:
    virtual IOrderedOutputCallback *queryCallback(unsigned strand) = 0; // borrowed

protected:
    ~IOrderedCallbackCollection() = default;
};

/// Passes the rows of its inputs to its outputs, each row to exactly one. An output ends after its inputs.
///
/// Set the inputs and get the outputs once. Each run begins with start and ends with reset. If an input throws, the
/// readers get the exception, and get it again on every later read.
class IStrandJunction : public IInterface
{
public:
    virtual void setInputStream(unsigned i, IEngineRowStream *borrowed) = 0;
    /// borrowed; stays the same as long as the junction exists.
    virtual IEngineRowStream *queryOutputStream(unsigned i) = 0;
    /// Tells a junction with one output that an activity before it has turned the groups into ungrouped rows. Call it
    /// before the first start.
    virtual void forgetGroups() { throwUnexpectedCall("forgetGroups"); }
    virtual void start() = 0;
    virtual void reset() = 0; // allowed without start; all threads have ended when it returns
};

/// Two junctions that belong together. The output junction restores the order in which the input junction handed the
/// rows out.
class IStrandBranch : public IInterface
{
public:
    [[nodiscard]] virtual IStrandJunction *getInputJunction() = 0;  // new reference
    [[nodiscard]] virtual IStrandJunction *getOutputJunction() = 0; // new reference; null if there are callbacks
};

/// Creates a junction from n inputs to 1 output, which is unordered or follows the end-of-section markers of its
/// inputs, or an unordered junction from 1 input to n outputs.
IStrandJunction *createStrandJunction(quirnmem::IRowManager &rowManager, unsigned numInputs, unsigned numOutputs,
                                      unsigned blockSize, bool isOrdered);
/// Creates an ordered branch. Its input junction goes from n to n for sources, otherwise from 1 to n. The callbacks are
/// borrowed and may be null.
IStrandBranch *createStrandBranch(quirnmem::IRowManager &rowManager, unsigned numStrands, unsigned blockSize,
                                  bool isOrdered, bool isGrouped, bool isSource, IOrderedCallbackCollection *callbacks);

// Both allow null.
void startJunction(IStrandJunction *junction);
void resetJunction(IStrandJunction *junction);

/// A piece of work that runs in parallel with others. Not counted.
class IStrandThreaded
{
public:
    virtual void threadmain() = 0; // has to stop the strand's own input before it returns
    /// Called if another strand failed, on that strand's thread; threadmain still has to stop the input.
    virtual void stopStream() = 0;

protected:
    ~IStrandThreaded() = default;
};

/// Runs strands on threads of their own and waits for all of them. Releasing the last reference waits, too.
class IStrandBarrier : public IInterface
{
public:
    virtual void startStrand(IStrandThreaded &strand) = 0;
    virtual void giveUp() = 0; // nobody wants the results any more: the strands end soon, with a failure
    /// Waits until all strands have ended, and then throws the exception of the first one that failed.
    virtual void waitForStrands() = 0;
};
IStrandBarrier *createStrandBarrier();
