#pragma once

// What the local joins have in common. A join finds the candidates of a left row in its own way; testing them and
// making the rows of the output is the same for all.

#include "kzn/kzn/errors.h"
#include "kzn/kznserver/multiinput.h"
#include "platform/debugger/debugger.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/relational.h"
#include "platform/runtime/xmlwriter.h"
#include "platform/streams/countedmemory.h"
#include "platform/streams/rowbatch.h"
#include "platform/streams/sortalgorithm.h"

#include <algorithm>
#include <deque>
#include <vector>

enum class JoinForm
{
    rows,        // a row for each match
    denormalize, // the left row, changed by one match after the other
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

/// Limits that a helper answers: 0 stands for none.
inline unsigned limitOrNone(unsigned limit) { return limit ? limit : UINT32_MAX; }

/// Hands over all rows of a stream, whatever its groups.
template <class F> void readDegrouped(IEngineRowStream &input, F take)
{
    BatchReader rows(input);
    for (;;) {
        const void *row = rows.nextRow(allRows);
        if (!row)
            row = rows.nextRow(allRows);
        if (!row)
            return;
        take(row);
    }
}

/// Right rows in order, each with a mark that some left row matched it. Serves as the candidates of a left row.
class RightRows
{
public:
    void append(const void *taken)
    {
        quirnmem::OwnedRow row(taken);
        matched.push_back(false);
        rows.append(row.get());
        (void)row.detach();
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

    /// The first `count` rows are the candidates.
    void startScan(size_t count)
    {
        checkStep();
        next = blockEnd = 0;
        end = count;
    }
    const void *nextCandidate() { return next < blockEnd || beginBlock() ? rows.item(next++) : nullptr; }
    void noteMatch() { matched[next - 1] = true; }

private:
    /// There may be any number of candidates, and for each the least is done. False: all were given.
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
    size_t next = 0, blockEnd = 0, end = 0; // of the candidates
};

/// The left row that is being joined: the join's own, or one that a batch has.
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
    void borrow(const void *borrowed) { row = borrowed; } // by who takes none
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

    /// While it lives, the rows of matches that the reader of a batch does not want are left out.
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

    /// At each start, after the base's and before startJoin.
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
        filteredRight = CountedVector<const void *>(CountedMemory<const void *>(this->rowAllocator.get()));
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
    /// Some of its rows are left rows, or what denormalizing begins with.
    bool passesLeft() const { return cloneLeft || form == JoinForm::denormalize; }
    void beginLeft()
    {
        matchedLeft = false;
        joinCounter = 0;
        joinLimit = keepLimit;
    }

    /// The next row for the left row and its candidates; null when there are no more.
    template <class Candidates> const void *nextMatched(Candidates &candidates)
    {
        if (form == JoinForm::rows)
            return nextPair(candidates);
        return form == JoinForm::denormalize ? denormalized(candidates) : grouped(candidates);
    }

    /// The next row that the left row makes, with its candidates or alone; null when it is done, and gone.
    template <class Candidates> const void *nextOfLeft(Candidates &candidates)
    {
        const void *row = nextMatched(candidates);
        if (!row) {
            row = leftOnly();
            left.clear();
        }
        return row;
    }

    /// The row for a left row without a match; may be null.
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

    /// Takes off the first `count` right rows and returns the row for those without a match; may be null. A join has a
    /// row for each: it gives them one by one.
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

    Helper &helper = this->template kindHelper<Helper>();
    const JoinForm form;
    unsigned joinFlags = 0; // of the run, as these
    bool leftOuterJoin = false;
    bool rightOuterJoin = false;
    bool exclude = false;
    bool cloneLeft = false;
    bool keepCountsMatches = false; // DENORMALIZE: also matches whose transform gives no row
    unsigned keepLimit = 0;
    unsigned joinLimit = 0;   // what is left of it for the left row
    unsigned joinCounter = 0; // of the left row's transforms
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
    const void *denormalizeRecords(const void *leftRow, unsigned flags) // with filteredRight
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

    ChosenRows *chosen = nullptr;              // borrowed; null: all rows are wanted
    CountedVector<const void *> filteredRight; // borrowed
    Owned<IEngineRowAllocator> defaultLeftAllocator, defaultRightAllocator;
};

/// A join that may limit the candidates of a left row.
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

    /// Raises 1408. No row, or a request whose data must not be seen: without its text.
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
    /// There are too many candidates: fails, or returns the failure for ONFAIL, or null when they are to be skipped.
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

/// The inputs of a join: left and right. The left one may be read ahead.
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
    void setInput(unsigned idx, unsigned source, unsigned sourceidx) override;
    unsigned getInput(unsigned idx, unsigned &sourceidx) const override;
    unsigned numInputs() const override { return 2; }
    bool isLeftReadAhead() const { return readsAhead; }

protected:
    void refuseFlags(unsigned refused, const char *message);

    unsigned input2 = 0;
    unsigned input2idx = 0;
    const bool readsAhead; // of the left input: only the speed depends on it
    const bool forceSpill;
};

QuirnSortAlgorithm getJoinSort(bool maySpill, unsigned joinFlags);
