#pragma once

// Joins of any number of inputs that are sorted by common stepping fields.
//
// A match is one set of values of those fields; its rows in one input are that input's group. All inputs are moved on
// together: the highest current key is sought in the inputs behind it until all agree (or, where an input may lack a
// match, the leading key is sought in the others). Only groups of the current match are in memory, and of the first
// input one row at a time.
//
// Inputs that are read from indexes are moved on by their keys' bytes, and rows are made where these agree. That only
// saves rows: whether they match is decided as for any other input.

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
    virtual IEngineRowStream *queryRows() { return nullptr; } // as nextInputRow returns them; null: only that has them
    virtual IKeySteps *queryKeySteps() { return nullptr; }    // null: it can only be sought by making rows
};

class CMergeJoinProcessor
{
public:
    explicit CMergeJoinProcessor(IHVundNWayMergeJoinArg &helper);
    virtual ~CMergeJoinProcessor();

    void addInput(ISteppedInput *input); // links; in input order
    void beforeProcessing(IEngineRowAllocator *inputAllocator, IEngineRowAllocator *outputAllocator);
    const void *nextRow();
    void nextBatch(RowBatch &batch, const RowDemand &wanted); // as a stream's
    const void *nextGE(const void *seek, unsigned numFields, bool &wasCompleteMatch, const SmartStepExtra &extra);
    IInputSteppingMeta *queryInputSteppingMeta(); // null: cannot be sought
    bool gatherConjunctions(ISteppedConjunctionCollector &) { return false; }
    void queryResetEOF();
    void afterProcessing(); // releases rows and inputs; at any time

protected:
    class Input;

    /// Moves the inputs to the next match and names those whose groups are combined. False at the end.
    virtual bool findMatch(std::vector<Input *> &members) = 0;
    /// Whether each row of an only input is a match.
    virtual bool matchesAlone() const { return true; }
    /// Whether this choice of rows goes into the output.
    virtual bool accepts(unsigned count, const void *const *rows) { return true; }
    virtual void offerStepping(CSteppingMeta &offered) = 0;

    /// Moves every input to the same key. False when one has ended.
    bool alignAll();
    /// Passes over what cannot match, as far as keys tell. False when an input has ended.
    bool alignKeys();
    /// Moves the input to the key of that row. True when it has a group there.
    bool moveTo(Input &input, const void *key);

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
    bool passesRows = false; // each row of the only input is one of the output
    IEngineRowAllocator *outputAllocator = nullptr;
    std::vector<Input *> members; // of the current match; the first one is streamed
    quirnmem::OwnedRow key;       // a row of the current match; null between matches
    std::vector<const void *> chosen;
    CSteppingMeta stepping;
    bool steppingKnown = false;
};

/// Every combination of one row from each input; the last input changes fastest.
class CAndMergeJoinProcessor : public CMergeJoinProcessor
{
public:
    using CMergeJoinProcessor::CMergeJoinProcessor;

private:
    bool findMatch(std::vector<Input *> &members) override;
    void offerStepping(CSteppingMeta &offered) override;
};

/// Left only: rows of the first input that match in no other. Left outer: its rows with one row of each other input
/// that has a match.
class CAndLeftMergeJoinProcessor : public CMergeJoinProcessor
{
public:
    using CMergeJoinProcessor::CMergeJoinProcessor;

private:
    bool findMatch(std::vector<Input *> &members) override;
    void offerStepping(CSteppingMeta &offered) override;
};

/// Combinations over the inputs that have a match, when there are enough of them and not too many.
class CMofNMergeJoinProcessor : public CMergeJoinProcessor
{
public:
    using CMergeJoinProcessor::CMergeJoinProcessor;

private:
    bool matchesAlone() const override;
    bool findMatch(std::vector<Input *> &members) override;
    void offerStepping(CSteppingMeta &offered) override;
};

/// As And, where each row's position lies in a range behind that of the input before.
class CProximityJoinProcessor : public CAndMergeJoinProcessor
{
public:
    using CAndMergeJoinProcessor::CAndMergeJoinProcessor;

private:
    bool accepts(unsigned count, const void *const *rows) override;
};
