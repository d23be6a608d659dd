#pragma once

// Joins any number of inputs that are sorted by common stepping fields.
//
// A match is one set of values of those fields. Its rows in one input are called that input's group. All inputs advance
// together: the join seeks the highest current key in the inputs that have not reached it, until all agree. If an input
// may lack a match, the join seeks the leading key in the others. Memory holds only the groups of the current match,
// and only one row at a time of the first input.
//
// Inputs that are read from indexes advance by the bytes of their keys, and rows are made only where these agree. This
// only saves rows: whether they match is decided as for any other input.
//
// If agents read the inputs, a seek tells them which keys the input before has next, and they leave out most others.

#include "platform/rowmem/row.h"
#include "platform/streams/streams.h"

#include <memory>
#include <vector>

struct IEngineRowAllocator;
struct IHVundNWayMergeJoinArg;

class ISteppedInput : public IInterface
{
public:
    virtual const void *nextInputRow() = 0;
    virtual const void *nextInputRowGE(const void *seek, unsigned numFields, bool &wasCompleteMatch,
                                       const SmartStepExtra &extra) = 0;
    virtual bool gatherConjunctions(ISteppedConjunctionCollector &collector) = 0;
    virtual IInputSteppingMeta *queryInputSteppingMeta() = 0;
    virtual void resetEOF() = 0;
    /// The stream that nextInputRow reads; null: rows can only be read by nextInputRow.
    virtual IEngineRowStream *queryRows() { return nullptr; }
    virtual IKeySteps *queryKeySteps() { return nullptr; } // null: a seek has to make rows
    virtual bool isNextHere() const { return false; }      // as for IEngineRowStream
};

class CMergeJoinProcessor
{
public:
    explicit CMergeJoinProcessor(IHVundNWayMergeJoinArg &helper);
    virtual ~CMergeJoinProcessor();

    void addInput(ISteppedInput *input); // links the input; call it in input order
    void beforeProcessing(IEngineRowAllocator *inputAllocator, IEngineRowAllocator *outputAllocator);
    const void *nextRow();
    void nextBatch(RowBatch &batch, const RowDemand &wanted); // the same as IEngineRowStream::nextBatch
    const void *nextGE(const void *seek, unsigned numFields, bool &wasCompleteMatch, const SmartStepExtra &extra);
    IInputSteppingMeta *queryInputSteppingMeta(); // null: the join's output cannot be sought
    bool gatherConjunctions(ISteppedConjunctionCollector &) { return false; }
    void queryResetEOF();
    void afterProcessing(); // releases rows and inputs; allowed at any time

protected:
    class Input;

    /// Moves the inputs to the next match and collects those whose groups are combined. Returns false at the end.
    virtual bool findMatch(std::vector<Input *> &members) = 0;
    /// Returns whether each row is a match if there is only one input.
    virtual bool matchesAlone() const { return true; }
    /// Returns whether this combination of rows goes into the output.
    virtual bool accepts(unsigned count, const void *const *rows) { return true; }
    virtual void offerStepping(CSteppingMeta &offered) = 0;

    /// Moves every input to the same key. Returns false if an input has ended.
    bool alignAll();
    /// Skips what cannot match, as far as the keys show it. Returns false if an input has ended.
    bool alignKeys();
    /// Moves the input to the key of the row `key`, which `guide` is at. Returns true if the input has a group there.
    bool moveTo(Input &input, const void *key, Input &guide);

    IHVundNWayMergeJoinArg &helper;
    std::vector<std::unique_ptr<Input>> inputs;

private:
    bool nextMatch();
    bool nextChoice();
    const void *makeRow();
    void leaveMatch();

    const unsigned flags;
    unsigned numFields = 0;
    bool allStepByKeys = false;
    bool passesRows = false; // each row of the only input is a row of the output
    IEngineRowAllocator *outputAllocator = nullptr;
    std::vector<Input *> members; // the inputs of the current match; the first one is read row by row
    quirnmem::OwnedRow key;       // a row of the current match; null between matches
    std::vector<const void *> chosen;
    CSteppingMeta stepping;
    bool steppingKnown = false;
};

/// Returns every combination of one row from each input. The last input changes fastest.
class CAndMergeJoinProcessor : public CMergeJoinProcessor
{
public:
    using CMergeJoinProcessor::CMergeJoinProcessor;

private:
    bool findMatch(std::vector<Input *> &members) override;
    void offerStepping(CSteppingMeta &offered) override;
};

/// A left-only join returns the rows of the first input that match in no other input. A left outer join returns the
/// rows of the first input, each with one row of every other input that has a match.
class CAndLeftMergeJoinProcessor : public CMergeJoinProcessor
{
public:
    using CMergeJoinProcessor::CMergeJoinProcessor;

private:
    bool findMatch(std::vector<Input *> &members) override;
    void offerStepping(CSteppingMeta &offered) override;
};

/// Combines the inputs that have a match, if there are enough of them and not too many.
class CMofNMergeJoinProcessor : public CMergeJoinProcessor
{
public:
    using CMergeJoinProcessor::CMergeJoinProcessor;

private:
    bool matchesAlone() const override;
    bool findMatch(std::vector<Input *> &members) override;
    void offerStepping(CSteppingMeta &offered) override;
};

/// Works like CAndMergeJoinProcessor, but the position of each row must be within a range after the position of the row
/// from the input before.
class CProximityJoinProcessor : public CAndMergeJoinProcessor
{
public:
    using CAndMergeJoinProcessor::CAndMergeJoinProcessor;

private:
    bool accepts(unsigned count, const void *const *rows) override;
};
