#pragma once

// What the local joins have in common. Each join finds the candidates for a left row in its own way. Testing the
// candidates and making the rows of the output is the same for all joins.

#include "kzn/kzn/errors.h"
#include "kzn/kznserver/multiinput.h"
#include "platform/debugger/debugger.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/relational.h"
#include "platform/runtime/textwriters.h"
#include "platform/streams/countedmemory.h"
#include "platform/streams/rowbatch.h"
#include "platform/streams/sortalgorithm.h"

#include <algorithm>
#include <deque>
#include <vector>

enum class JoinForm
{
    rows,        // one row for each match
    denormalize, // the left row, changed by each match in turn
    group        // one row for all matches
};

inline JoinForm getJoinForm(VundActivityKind kind)
{
    switch (kind) {
    case VAKjoin:
    case VAKjoinlight:
    case VAKselfjoin:
    case VAKselfjoinlight:
    case VAKlookupjoin:
    case VAKsmartjoin:
    case VAKalljoin:
        return JoinForm::rows;
    case VAKdenormalize:
    case VAKlookupdenormalize:
    case VAKsmartdenormalize:
    case VAKalldenormalize:
        return JoinForm::denormalize;
    case VAKdenormalizegroup:
    case VAKlookupdenormalizegroup:
    case VAKsmartdenormalizegroup:
    case VAKalldenormalizegroup:
        return JoinForm::group;
    default:
        throwInternalError();
    }
}

/// Returns the limit of a helper, for which 0 means that there is no limit.
inline unsigned limitOrNone(unsigned limit) { return limit ? limit : UINT32_MAX; }

/// Passes all rows of a stream to `take`, and ignores its groups. `prepare` gets each batch before.
template <class Take, class Prepare> void readDegrouped(IEngineRowStream &input, Take take, Prepare prepare)
{
    RowBatch batch;
    for (bool groupEnded = false;;) {
        batch.fill(input, {.most = allRows});
        prepare(batch);
        groupEnded &= !batch.countRows();
        while (batch.countRows())
            take(batch.take());
        if (batch.hasEnd() && std::exchange(groupEnded, true))
            return;
    }
}

/// Right rows in order, each with a mark whether a left row has matched it. They also serve as the candidates for a
/// left row.
class RightRows
{
public:
    void append(const void *taken)
    {
        quirnmem::OwnedRow row(taken);
        matched.push_back(false);
        rows.append(row.detach());
    }
    void removeFirst(size_t count)
    {
        rows.removeFirst(count);
        matched.erase(matched.begin(), matched.begin() + ptrdiff_t(count));
    }
    void clear()
    {
        rows.clear();
        matched.clear();
    }
    size_t length() const { return rows.length(); }
    const void *item(size_t pos) const { return rows.item(pos); }
    const void **begin() { return rows.begin(); }
    bool isMatched(size_t pos) const { return matched[pos]; }
    void markAll(size_t count) { std::fill_n(matched.begin(), count, true); }

    /// Makes the first `count` rows the candidates.
    void startScan(size_t count)
    {
        checkStep();
        next = blockEnd = 0;
        end = count;
    }
    const void *nextCandidate() { return next < blockEnd || beginBlock() ? rows.item(next++) : nullptr; }
    void noteMatch() { matched[next - 1] = true; }

private:
    /// There may be very many candidates, so the check for the end of the run is done once for each block. Returns
    /// false if there are no more candidates.
    bool beginBlock()
    {
        constexpr size_t blockSize = 256;
        if (next == end)
            return false;
        if (next)
            checkRun();
        blockEnd = std::min(end, next + blockSize);
        return true;
    }

    quirnmem::RowArray rows;
    std::deque<bool> matched;
    size_t next = 0, blockEnd = 0, end = 0; // positions among the candidates
};

/// The left row that is being joined. The join owns it, or borrows it from a batch.
class LeftRow
{
public:
    LeftRow() = default;
    LeftRow(LeftRow &&other) noexcept : own(std::move(other.own)), row(std::exchange(other.row, nullptr)) {}
    void take(const void *taken)
    {
        own.take(taken);
        row = taken;
    }
    void borrow(const void *borrowed) { row = borrowed; } // for joins that read batches of borrowed rows
    void clear() { take(nullptr); }
    const void *get() const { return row; }
    explicit operator bool() const { return row != nullptr; }

private:
    quirnmem::OwnedRow own;
    const void *row = nullptr;
};

template <class Base, class Helper> class JoinActivity : public Base
{
public:
    JoinActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probeManager)
        : Base(ctx, factory, probeManager), form(getJoinForm(factory->getKind()))
    {
    }
    void reset() override
    {
        Base::reset();
        left.clear();
        defaultLeft.clear();
        defaultRight.clear();
    }

protected:
    bool needsAllocator() const override { return true; }

    /// While an object of this class exists, the join drops rows that the reader of a batch does not want.
    class Choice
    {
    public:
        Choice(JoinActivity &join, const RowDemand &wanted) : join(join), rows(join.rowAllocator.get(), wanted)
        {
            const bool areMade = join.form == JoinForm::rows && !join.cloneLeft;
            if (areMade && wanted.allowsChoice(join.meta.getMetaFlags()))
                join.chosen = &rows;
        }
        ~Choice() { join.chosen = nullptr; }
        Choice(const Choice &) = delete;
        Choice &operator=(const Choice &) = delete;

    private:
        JoinActivity &join;
        ChosenRows rows;
    };

    /// Call this at each start, after the base's doStart and before startJoin.
    void readFlags()
    {
        joinFlags = helper.getJoinFlags();
        leftOuterJoin = joinFlags & JFleftouter;
        rightOuterJoin = joinFlags & JFrightouter;
        exclude = joinFlags & JFexclude;
        cloneLeft = joinFlags & JFtransformmatchesleft;
    }
    void startJoin(IOutputMetaData *leftMeta, IOutputMetaData *rightMeta, bool failureNeedsRight = false)
    {
        filteredRight.countFor(*this->rowAllocator);
        keepLimit = limitOrNone(helper.getKeepLimit());
        left.clear();
        if (rightOuterJoin)
            makeDefault(defaultLeft, defaultLeftAllocator, leftMeta, &Helper::createDefaultLeft);
        if ((leftOuterJoin && form != JoinForm::denormalize) || failureNeedsRight)
            makeDefault(defaultRight, defaultRightAllocator, rightMeta, &Helper::createDefaultRight);
    }

    void startLeft(const void *taken)
    {
        left.take(taken);
        beginLeft();
    }
    /// Whether rows of the output can be left rows, or begin as one in a denormalize.
    bool passesLeft() const { return cloneLeft || form == JoinForm::denormalize; }
    void beginLeft()
    {
        matchedLeft = false;
        joinCounter = 0;
        joinLimit = keepLimit;
    }

    /// Returns the next row for the left row and its candidates, or null if there are no more.
    template <class Candidates> const void *nextMatched(Candidates &candidates)
    {
        if (form == JoinForm::rows)
            return nextPair(candidates);
        return form == JoinForm::denormalize ? denormalized(candidates) : grouped(candidates);
    }

    /// Returns the next row for the left row, with its candidates or alone. Returns null, and drops the left row, if
    /// there are no more.
    template <class Candidates> const void *nextOfLeft(Candidates &candidates)
    {
        const void *row = nextMatched(candidates);
        if (!row) {
            row = leftOnly();
            left.clear();
        }
        return row;
    }

    /// Returns the row for a left row without a match. It may be null.
    const void *leftOnly()
    {
        if (!leftOuterJoin || matchedLeft)
            return nullptr;
        matchedLeft = true;
        if (form == JoinForm::rows)
            return joinRecords(left.get(), defaultRight.get(), 0, JTFmatchedleft);
        if (form == JoinForm::denormalize) {
            quirnmem::linkRow(left.get());
            return left.get();
        }
        filteredRight.clear();
        return denormalizeRecords(left.get(), JTFmatchedleft);
    }

    /// Removes the first `count` right rows, and returns the row for those without a match. It may be null. A join of
    /// the form `rows` has to pass right rows one by one, as it makes a row for each.
    const void *rightOnly(RightRows &right, size_t count)
    {
        checkStep();
        filteredRight.clear();
        for (size_t i = 0; i < count; ++i)
            if (!right.isMatched(i))
                filteredRight.push_back(right.item(i));
        quirnmem::OwnedRow row;
        if (!filteredRight.empty())
            row.take(rightOnlyRow());
        right.removeFirst(count);
        return row.detach();
    }

    const void *joinRecords(const void *leftRow, const void *rightRow, unsigned counter, unsigned flags)
    {
        if (cloneLeft) {
            quirnmem::linkRow(leftRow);
            return leftRow;
        }
        return transformed(leftRow, rightRow, counter, flags);
    }

    const void *returned(const void *row)
    {
        ++this->processed;
        return row;
    }

    Helper &helper = this->template helperOf<Helper>();
    const JoinForm form;
    unsigned joinFlags = 0; // flags of this run, like the following ones
    bool leftOuterJoin = false;
    bool rightOuterJoin = false;
    bool exclude = false;
    bool cloneLeft = false;
    bool keepCountsMatches = false; // for DENORMALIZE: also counts matches whose transform returns no row
    unsigned keepLimit = 0;
    unsigned joinLimit = 0;   // number of matches that the left row may still have
    unsigned joinCounter = 0; // number of transforms for the left row
    bool matchedLeft = false;
    LeftRow left;
    quirnmem::OwnedRow defaultLeft, defaultRight;

private:
    void makeDefault(quirnmem::OwnedRow &row, Owned<IEngineRowAllocator> &allocator, IOutputMetaData *rowMeta,
                     size32_t (Helper::*create)(ARowBuilder &))
    {
        if (row)
            return;
        if (!allocator)
            allocator.take(this->createRowAllocator(rowMeta));
        RtlDynamicRowBuilder builder(allocator.get());
        size32_t size = (helper.*create)(builder);
        row.take(builder.finish(size));
    }

    template <class Candidates> const void *nextMatch(Candidates &candidates)
    {
        while (const void *row = candidates.nextCandidate()) {
            if (!helper.match(left.get(), row))
                continue;
            matchedLeft = true;
            candidates.noteMatch();
            if (!exclude)
                return row;
            if (!rightOuterJoin)
                break;
        }
        return nullptr;
    }
    template <class Candidates> const void *nextPair(Candidates &candidates)
    {
        while (joinLimit) {
            const void *right = nextMatch(candidates);
            if (!right)
                break;
            constexpr unsigned flags = JTFmatchedleft | JTFmatchedright;
            quirnmem::OwnedRow row;
            if (!chosen)
                row.take(joinRecords(left.get(), right, ++joinCounter, flags));
            else if (chosen->make(
                         [&](ARowBuilder &out) { return transform(out, left.get(), right, ++joinCounter, flags); },
                         row) &&
                     !row) { // made, but not wanted
                --joinLimit;
                ++this->processed;
            }
            if (row) {
                --joinLimit;
                return row.detach();
            }
        }
        return nullptr;
    }
    template <class Candidates> const void *denormalized(Candidates &candidates)
    {
        quirnmem::OwnedRow current;
        while (joinLimit) {
            const void *right = nextMatch(candidates);
            if (!right)
                break;
            const void *row = transformed(current ? current.get() : left.get(), right, ++joinCounter,
                                          JTFmatchedleft | JTFmatchedright);
            if (row)
                current.take(row);
            if (row || keepCountsMatches)
                --joinLimit;
        }
        joinLimit = 0;
        return current.detach();
    }
    template <class Candidates> const void *grouped(Candidates &candidates)
    {
        filteredRight.clear();
        for (; joinLimit; --joinLimit) {
            const void *right = nextMatch(candidates);
            if (!right)
                break;
            filteredRight.push_back(right);
        }
        joinLimit = 0;
        return filteredRight.empty() ? nullptr : denormalizeRecords(left.get(), JTFmatchedleft);
    }
    const void *rightOnlyRow()
    {
        if (form == JoinForm::rows)
            return joinRecords(defaultLeft.get(), filteredRight[0], 0, JTFmatchedright);
        if (form == JoinForm::group)
            return denormalizeRecords(defaultLeft.get(), 0);
        quirnmem::OwnedRow current;
        unsigned counter = 0;
        for (const void *right : filteredRight)
            if (const void *row =
                    transformed(current ? current.get() : defaultLeft.get(), right, ++counter, JTFmatchedright))
                current.take(row);
        return current.detach();
    }

    size32_t transform(ARowBuilder &out, const void *leftRow, const void *rightRow, unsigned counter, unsigned flags)
    {
        return this->wrapped([&] { return helper.transform(out, leftRow, rightRow, counter, flags); });
    }
    const void *transformed(const void *leftRow, const void *rightRow, unsigned counter, unsigned flags)
    {
        RtlDynamicRowBuilder builder(this->rowAllocator.get());
        const size32_t size = transform(builder, leftRow, rightRow, counter, flags);
        return size ? builder.finish(size) : nullptr;
    }
    const void *denormalizeRecords(const void *leftRow, unsigned flags) // uses filteredRight
    {
        const auto count = unsigned(filteredRight.size());
        const void *first = count ? filteredRight[0] : defaultRight.get();
        RtlDynamicRowBuilder builder(this->rowAllocator.get());
        size32_t size = this->wrapped([&] {
            return helper.transformGroup(builder, leftRow, first, count, filteredRight.data(),
                                         count ? flags | JTFmatchedright : flags);
        });
        return size ? builder.finish(size) : nullptr;
    }

    ChosenRows *chosen = nullptr;            // borrowed; null if all rows are wanted
    CountedList<const void *> filteredRight; // borrowed rows
    Owned<IEngineRowAllocator> defaultLeftAllocator, defaultRightAllocator;
};

/// Base of joins that can limit the number of candidates for a left row.
template <class Base, class Helper> class LimitedJoinActivity : public JoinActivity<Base, Helper>
{
public:
    using JoinActivity<Base, Helper>::JoinActivity;

protected:
    void startLimitedJoin(IOutputMetaData *leftMeta, IOutputMetaData *rightMeta)
    {
        this->readFlags();
        const unsigned onLimit = this->joinFlags & (JFonfail | JFmatchAbortLimitSkips);
        limitOnFail = onLimit == JFonfail;
        limitFail = !onLimit;
        atmostLimit = limitOrNone(this->helper.getAtMostLimit());
        abortLimit = limitOrNone(this->helper.getMatchLimit());
        this->startJoin(leftMeta, rightMeta, limitOnFail);
    }
    void noteAtmost() { this->stats.add(StNumAtmostTriggered, 1); }

    /// Throws error 1408. The message contains the row, unless there is none or the data of the request must not be
    /// seen.
    [[noreturn]] void failLimit(const void *row, IOutputMetaData *rowMeta, unsigned xmlFlags = XWFtrim | XWFopt,
                                const char *join = "join")
    {
        this->helper.onMatchLimitExceeded();
        CommonXmlWriter xml(xmlFlags);
        if (row && !this->isBlind() && rowMeta->hasXML())
            rowMeta->toXML(static_cast<const byte *>(row), xml);
        throwErrorf(errorMatchLimit, "More than %u match candidates in %s %u for row %s", abortLimit, join,
                    this->activityId, xml.str());
    }
    /// Call this if there are too many candidates. It throws, or returns the exception for ONFAIL, or returns null if
    /// the row has to be skipped.
    template <class Fail> IException *limitExceeded(Fail fail)
    {
        if (limitFail)
            fail();
        if (IDebuggableContext *debugger = this->ctx->queryDebugContext())
            debugger->checkBreakpoint(DebugStateLimit, nullptr, this);
        if (limitOnFail) {
            try {
                fail();
            } catch (IException *e) {
                return e;
            }
        }
        return nullptr;
    }
    const void *joinException(const void *leftRow, IException *failure)
    {
        RtlDynamicRowBuilder builder(this->rowAllocator.get());
        size32_t size = this->wrapped([&] {
            return this->helper.transformOnFail(builder, leftRow, this->defaultRight.get(), failure, JTFmatchedleft);
        });
        return size ? builder.finish(size) : nullptr;
    }

    bool limitOnFail = false;
    bool limitFail = true;
    unsigned atmostLimit = 0;
    unsigned abortLimit = 0;
};

/// The two inputs of a join, left and right. The left input may be read ahead.
class JoinInputs : public CQuirnServerTwoInputActivity
{
public:
    using CQuirnServerTwoInputActivity::CQuirnServerTwoInputActivity;
    void setInput(unsigned idx, unsigned newSourceIdx, IFinalQuirnInput *borrowed) override;
};

class CQuirnServerJoinActivityFactory : public CQuirnServerActivityFactory
{
public:
    explicit CQuirnServerJoinActivityFactory(const ActivityNode &node);
    bool isLeftReadAhead() const { return readsAhead; }

protected:
    void refuseFlags(unsigned refused, const char *message);

    const bool readsAhead; // whether the left input is read ahead; affects only the speed
    const bool forceSpill;
};

QuirnSortAlgorithm getJoinSort(bool maySpill, unsigned joinFlags);
