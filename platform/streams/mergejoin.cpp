#include "platform/streams/mergejoin.h"
#include "platform/core/error.h"
#include "platform/core/keptfailure.h"
#include "platform/core/runscope.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/activities/relational.h"
#include "platform/streams/rowbatch.h"

using quirnmem::OwnedRow;

static constexpr int errorNotSorted = 3221;

// ---- One input -------------------------------------------------------------------------------------------------

/// One input with its next row, and the group of the current match as far as it was read.
class CMergeJoinProcessor::Input : private IMultipleStepSeekInfo
{
public:
    Input(ISteppedInput *stream, unsigned index, IHVundNWayMergeJoinArg &helper)
        : stream(stream), index(index), helper(helper), compare(*helper.queryStepping()->queryRangeCompare()),
          numFields(helper.queryStepping()->countFields()), assertsOrder(helper.getJoinFlags() & MJFassertsorted)
    {
    }

    /// Returns the next row, which is borrowed, or null at the end.
    const void *peek()
    {
        if (!next && !ended)
            take(arrived.length() ? arrived.takeFirst() : readOn().nextInputRow());
        return next.get();
    }
    /// Returns the next row, which the caller then owns.
    const void *takeNext()
    {
        peek();
        return next.detach();
    }
    /// Returns null if the rows have to be taken one by one.
    IEngineRowStream *queryRows() const { return next || ended || assertsOrder ? nullptr : stream->queryRows(); }
    /// Moves to the first row whose first `keyFields` fields are not before those of `key`. If `guide` is given, it is
    /// at that key, and rows between its keys may be left out.
    void seek(const void *key, unsigned keyFields, Input *guide = nullptr)
    {
        while (peek() && compare.docompare(next.get(), key, keyFields) < 0) {
            IInputSteppingMeta *meta = arrived.length() ? nullptr : stream->queryInputSteppingMeta();
            if (meta && meta->countFields() >= keyFields) {
                bool wasCompleteMatch = true;
                const SmartStepExtra extra(SSEFreadAhead, guide);
                take(readOn().nextInputRowGE(key, keyFields, wasCompleteMatch, extra));
            } else {
                next.clear();
            }
        }
    }
    /// Seeks by key bytes if the stream is sought by exactly the fields of the join's key, which have `keyLength` bytes
    /// in all.
    void useKeySteps(ISteppingMeta &wanted)
    {
        CSteppingMeta common;
        IInputSteppingMeta *const given = stream->queryInputSteppingMeta();
        common.init(&wanted, false);
        common.intersect(given);
        if (given && given->countFields() && !common.countFields())
            throwErrorf(MSGAUD_user, errorNotSorted,
                        "Input %u of the merge join steps by other fields than the join. A SteppedRead needs the "
                        "fields of its MatchAll",
                        index);
        if (common.countFields() < numFields || assertsOrder)
            return;
        const SteppedField *fields = wanted.queryFields();
        size32_t end = fields[0].offset;
        for (unsigned i = 0; i < numFields; end += fields[i++].size)
            if (fields[i].offset != end)
                return;
        keyOffset = fields[0].offset;
        keyLength = end - keyOffset;
        steps = stream->queryKeySteps();
    }
    bool stepsByKeys() const { return steps; }
    const byte *keyOf(const void *row) const { return static_cast<const byte *>(row) + keyOffset; }
    bool isSameKey(const byte *one, const byte *other) const { return memcmp(one, other, keyLength) == 0; }
    /// Works like `seek`, but by the bytes of a key, and makes no row. Returns the bytes of the next key, or null at
    /// the end.
    const byte *seekKey(const byte *least)
    {
        if (next && (!least || memcmp(keyOf(next.get()), least, keyLength) >= 0))
            return keyOf(next.get());
        next.clear();
        return ended ? nullptr : steps->seekKey(least, keyLength);
    }
    bool matches(const void *key) { return peek() && compare.docompare(next.get(), key, numFields) == 0; }

    /// Reads all rows of the match at once.
    void readGroup(const void *key)
    {
        while (matches(key))
            group.append(next.detach());
    }
    /// Reads one row of the match, which is then the only row in the group.
    bool readOne(const void *key)
    {
        group.clear();
        if (!matches(key))
            return false;
        group.append(next.detach());
        return true;
    }
    /// Skips the rest of the match.
    void skipGroup(const void *key)
    {
        group.clear();
        while (matches(key))
            next.clear();
    }
    void resetEOF()
    {
        ended = hasAll = false;
        last.clear();
        stream->resetEOF();
    }

    const Owned<ISteppedInput> stream;
    quirnmem::RowArray group;
    size_t at = 0; // the index of the chosen row

private:
    void ensureFilled(const void *, unsigned, unsigned maximum) override
    try {
        while (arrived.length() < maximum && !hasAll && !failure && stream->isNextHere())
            if (const void *row = stream->nextInputRow())
                arrived.append(row);
            else
                hasAll = true;
    } catch (...) {
        failure.keepCurrent();
    }
    bool isComplete() const override { return hasAll; }
    unsigned ordinality() const override { return unsigned(arrived.length()); }
    const void *querySeek(unsigned i) const override { return arrived.item(i); }

    /// Returns the stream if reading it has not failed yet.
    ISteppedInput &readOn() const
    {
        failure.throwIfAny();
        return *stream;
    }
    void take(const void *row)
    {
        next.take(row);
        ended = !row;
        if (!assertsOrder || !row)
            return;
        if (last && helper.queryRowCompare()->docompare(last.get(), row) > 0)
            throwErrorf(errorNotSorted, "Input %u of merge join is not sorted", index);
        last.link(row);
    }

    const unsigned index;
    IHVundNWayMergeJoinArg &helper;
    IRangeCompare &compare;
    const unsigned numFields;
    const bool assertsOrder;
    IKeySteps *steps = nullptr; // borrowed from the stream; null: a seek has to make rows
    size32_t keyOffset = 0, keyLength = 0;
    OwnedRow next, last;        // `last` is set only if the order is checked
    quirnmem::RowArray arrived; // the rows after `next`, as far as they were read to guide another input
    KeptFailure failure;        // comes after these rows
    bool hasAll = false;        // whether no other rows follow
    bool ended = false;
};

// ---- What all joins share --------------------------------------------------------------------------------------

CMergeJoinProcessor::CMergeJoinProcessor(IHVundNWayMergeJoinArg &helper) : helper(helper), flags(helper.getJoinFlags())
{
}

CMergeJoinProcessor::~CMergeJoinProcessor() = default;

void CMergeJoinProcessor::addInput(ISteppedInput *input)
{
    inputs.emplace_back(new Input(linked(input), unsigned(inputs.size()), helper));
    steppingKnown = false;
}

void CMergeJoinProcessor::beforeProcessing(IEngineRowAllocator *, IEngineRowAllocator *allocator)
{
    outputAllocator = allocator;
    numFields = helper.queryStepping()->countFields();
    allStepByKeys = numFields && inputs.size() > 1;
    if (allStepByKeys)
        for (auto &input : inputs) {
            input->useKeySteps(*helper.queryStepping());
            allStepByKeys &= input->stepsByKeys();
        }
    passesRows = inputs.size() == 1 && !(flags & (MJFtransform | MJFdedup)) && matchesAlone();
}

void CMergeJoinProcessor::afterProcessing()
{
    members.clear();
    key.clear();
    inputs.clear();
    steppingKnown = false;
}

void CMergeJoinProcessor::queryResetEOF()
{
    leaveMatch();
    for (auto &input : inputs)
        input->resetEOF();
}

IInputSteppingMeta *CMergeJoinProcessor::queryInputSteppingMeta()
{
    if (!std::exchange(steppingKnown, true)) {
        stepping.init(helper.queryStepping(), false);
        offerStepping(stepping);
    }
    return stepping.countFields() ? &stepping : nullptr;
}

bool CMergeJoinProcessor::moveTo(Input &input, const void *wanted, Input &guide)
{
    if (input.stepsByKeys()) {
        const byte *key = input.keyOf(wanted), *found = input.seekKey(key);
        if (!found || !input.isSameKey(found, key))
            return false;
    }
    input.seek(wanted, numFields, &guide);
    return input.matches(wanted);
}

bool CMergeJoinProcessor::alignKeys()
{
    const byte *highest = inputs.front()->seekKey(nullptr);
    size_t agreeing = 1; // how many successive inputs are at this key
    for (size_t i = 1; highest && agreeing < inputs.size(); i = (i + 1) % inputs.size()) {
        checkStep();
        const byte *found = inputs[i]->seekKey(highest);
        agreeing = found && inputs[i]->isSameKey(found, highest) ? agreeing + 1 : 1;
        highest = found;
    }
    return highest;
}

bool CMergeJoinProcessor::alignAll()
{
    if (allStepByKeys && !alignKeys())
        return false;
    IRangeCompare &compare = *helper.queryStepping()->queryRangeCompare();
    size_t agreeing = 0; // how many successive inputs are at the key of the last input that moved beyond it
    OwnedRow highest;
    Input *before = nullptr;
    for (size_t i = 0; agreeing < inputs.size(); i = (i + 1) % inputs.size()) {
        Input &input = *inputs[i];
        if (highest)
            input.seek(highest.get(), numFields, before);
        before = &input;
        const void *row = input.peek();
        if (!row)
            return false;
        if (highest && compare.docompare(row, highest.get(), numFields) == 0) {
            ++agreeing;
        } else {
            highest.link(row);
            agreeing = 1;
        }
    }
    return !inputs.empty();
}

/// Finds the next match. Reads the rows of its first member one by one, and all rows of the others.
bool CMergeJoinProcessor::nextMatch()
{
    members.clear();
    if (!findMatch(members))
        return false;
    key.link(members.front()->peek());
    for (size_t i = 1; i < members.size(); ++i)
        members[i]->readGroup(key.get());
    members.front()->readOne(key.get());
    for (Input *member : members)
        member->at = 0;
    return true;
}

void CMergeJoinProcessor::leaveMatch()
{
    if (key)
        for (Input *member : members)
            member->skipGroup(key.get());
    members.clear();
    key.clear();
}

/// Moves on to the next combination of rows. Returns false if there are no more in this match.
bool CMergeJoinProcessor::nextChoice()
{
    for (size_t i = members.size(); --i;) {
        if (++members[i]->at < members[i]->group.length())
            return true;
        members[i]->at = 0;
    }
    return members.front()->readOne(key.get());
}

/// Returns null if the transform skipped the row.
const void *CMergeJoinProcessor::makeRow()
{
    chosen.clear();
    for (Input *member : members)
        chosen.push_back(member->group.item(member->at));
    if (!accepts(unsigned(chosen.size()), chosen.data()))
        return nullptr;
    if (!(flags & MJFtransform)) {
        quirnmem::linkRow(chosen.front());
        return chosen.front();
    }
    RtlDynamicRowBuilder builder(outputAllocator);
    size32_t size = helper.transform(builder, unsigned(chosen.size()), chosen.data());
    return size ? builder.finish(size) : nullptr;
}

const void *CMergeJoinProcessor::nextRow()
{
    if (passesRows)
        return inputs.front()->takeNext();
    for (;;) {
        checkStep();
        if (!key && !nextMatch())
            return nullptr;
        OwnedRow row(makeRow());
        bool isDone = (row && (flags & MJFdedup)) || !nextChoice();
        if (isDone)
            leaveMatch();
        if (row)
            return row.detach();
    }
}

void CMergeJoinProcessor::nextBatch(RowBatch &batch, const RowDemand &wanted)
{
    if (IEngineRowStream *rows = passesRows ? inputs.front()->queryRows() : nullptr)
        batch.fill(*rows, wanted);
    else
        batch.addFrom(wanted.most, [this] { return nextRow(); });
}

const void *CMergeJoinProcessor::nextGE(const void *seek, unsigned seekFields, bool &, const SmartStepExtra &)
{
    if (seek && seekFields) {
        if (key && helper.queryStepping()->queryRangeCompare()->docompare(key.get(), seek, seekFields) < 0)
            leaveMatch();
        if (!key)
            for (auto &input : inputs)
                input->seek(seek, seekFields);
    }
    return nextRow();
}

// ---- The kinds -------------------------------------------------------------------------------------------------

bool CAndMergeJoinProcessor::findMatch(std::vector<Input *> &members)
{
    if (!alignAll())
        return false;
    for (auto &input : inputs)
        members.push_back(input.get());
    return true;
}

void CAndMergeJoinProcessor::offerStepping(CSteppingMeta &offered)
{
    for (auto &input : inputs)
        offered.intersect(input->stream->queryInputSteppingMeta());
}

bool CAndLeftMergeJoinProcessor::findMatch(std::vector<Input *> &members)
{
    bool leftOnly = (helper.getJoinFlags() & MJFkindmask) == MJFleftonly;
    while (!inputs.empty()) {
        Input &left = *inputs.front();
        const void *row = left.peek();
        if (!row)
            return false;
        members.assign(1, &left);
        for (size_t i = 1; i < inputs.size(); ++i)
            if (moveTo(*inputs[i], row, left))
                members.push_back(inputs[i].get());
        if (!leftOnly || members.size() == 1)
            return true;
        OwnedRow matched;
        matched.link(row);
        left.skipGroup(matched.get());
    }
    return false;
}

void CAndLeftMergeJoinProcessor::offerStepping(CSteppingMeta &offered)
{
    offered.intersect(inputs.empty() ? nullptr : inputs.front()->stream->queryInputSteppingMeta());
}

bool CMofNMergeJoinProcessor::matchesAlone() const { return helper.getMinMatches() <= 1; }

bool CMofNMergeJoinProcessor::findMatch(std::vector<Input *> &members)
{
    IRangeCompare &compare = *helper.queryStepping()->queryRangeCompare();
    unsigned numFields = helper.queryStepping()->countFields();
    unsigned least = std::max(helper.getMinMatches(), 1u), most = helper.getMaxMatches();
    for (;;) {
        const void *lowest = nullptr;
        members.clear();
        for (auto &input : inputs) {
            const void *row = input->peek();
            int order = !row ? 1 : lowest ? compare.docompare(row, lowest, numFields) : -1;
            if (order < 0) {
                lowest = row;
                members.clear();
            }
            if (order <= 0)
                members.push_back(input.get());
        }
        if (!lowest)
            return false;
        if (members.size() >= least && (!most || members.size() <= most))
            return true;
        OwnedRow skipped;
        skipped.link(lowest);
        for (Input *member : members)
            member->skipGroup(skipped.get());
    }
}

void CMofNMergeJoinProcessor::offerStepping(CSteppingMeta &offered) { offered.intersect(nullptr); }

bool CProximityJoinProcessor::accepts(unsigned count, const void *const *rows)
{
    for (unsigned i = 1; i < count; ++i) {
        int64_t low, high;
        helper.getRange(i, low, high);
        __int128 distance = __int128(helper.getPosition(rows[i])) - helper.getPosition(rows[i - 1]);
        if (distance < low || distance > high)
            return false;
    }
    return true;
}
