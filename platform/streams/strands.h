#pragma once

// Rows of one activity through several threads at once.

#include "platform/core/error.h"
#include "platform/streams/streams.h"

namespace quirnmem {
class IRowManager;
}

/// Tells the owner of a strand where the blocks end that the strand was given. Not counted.
class IOrderedOutputCallback
{
public:
    virtual bool noteEndOfInputChunk() = 0; // false: this strand gets no further chunk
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

/// Brings the rows of its inputs to its outputs, each row to exactly one. An output ends after its inputs.
///
/// Inputs are set and outputs taken once; start and reset frame each run. An input's exception reaches whoever reads,
/// again on every later read.
class IStrandJunction : public IInterface
{
public:
    virtual void setInputStream(unsigned i, IEngineRowStream *borrowed) = 0;
    virtual IEngineRowStream *queryOutputStream(unsigned i) = 0; // borrowed, the same one for the junction's life
    /// Of n to 1, before the first start: an activity between has made ungrouped rows of the groups.
    virtual void forgetGroups() { throwUnexpectedCall("forgetGroups"); }
    virtual void start() = 0;
    virtual void reset() = 0; // also without start; no thread is left when it returns
};

/// Two junctions that belong together: the output one brings back the order in which the input one gave rows out.
class IStrandBranch : public IInterface
{
public:
    [[nodiscard]] virtual IStrandJunction *getInputJunction() = 0;  // new reference
    [[nodiscard]] virtual IStrandJunction *getOutputJunction() = 0; // new reference; null with callbacks
};

/// n to 1, ordered by the end-of-section markers of its inputs or unordered; or 1 to n, unordered.
IStrandJunction *createStrandJunction(quirnmem::IRowManager &rowManager, unsigned numInputs, unsigned numOutputs,
                                      unsigned blockSize, bool isOrdered);
/// Ordered. For sources the input junction is n to n, else 1 to n. The callbacks are borrowed and may be null.
IStrandBranch *createStrandBranch(quirnmem::IRowManager &rowManager, unsigned numStrands, unsigned blockSize,
                                  bool isOrdered, bool isGrouped, bool isSource, IOrderedCallbackCollection *callbacks);

// Null is allowed.
void startJunction(IStrandJunction *junction);
void resetJunction(IStrandJunction *junction);

/// One piece of work beside others. Not counted.
class IStrandThreaded
{
public:
    virtual void threadmain() = 0; // ends with its own input stopped
    virtual void stopStream() = 0; // another strand failed; on its thread. The strand stops its input itself

protected:
    ~IStrandThreaded() = default;
};

/// Runs strands on threads of their own and waits for all of them. The last release waits too.
class IStrandBarrier : public IInterface
{
public:
    virtual void startStrand(IStrandThreaded &strand) = 0;
    virtual void giveUp() = 0; // nobody wants what the strands make: they end soon, with a failure
    /// Throws the first strand's exception when all have ended.
    virtual void waitForStrands() = 0;
};
IStrandBarrier *createStrandBarrier();
