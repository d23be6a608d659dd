#pragma once

#include "platform/core/keptfailure.h"
#include "platform/core/runscope.h"
#include "platform/core/sort.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/meta.h"
#include "platform/streams/streams.h"
#include "platform/streams/writtenrows.h"

#include <algorithm>
#include <vector>

// Reads several rows of a stream at once, so that the costs of clocks, locks and calls arise only once.
//
// A reader says what it wants, and the stream puts rows into the reader's batch. An activity that only selects rows, or
// a stream that joins others, lets its input fill the same batch and works on the rows in it.

constexpr unsigned allRows = ~0u; // the caller wants all rows of a stream or group

/// Describes which of the next rows a reader wants. A source must not return more than `most` rows. The other members
/// allow it to do less work, and it may ignore them.
///
/// A stream may pass the demand of its reader on to its input, but only the parts that also hold for the input's rows.
/// For example, a stream that counts its input's rows must not pass on `bound`, because the input could then leave rows
/// out. A source that leaves out all rows of a group also leaves out the null at its end.
struct RowDemand
{
    unsigned most;                   // the reader takes all rows that it gets, up to this number
    bool areKept = true;             // false: the reader looks at each row once, in order, and does not keep it
    unsigned expected = 0;           // how many the reader will probably want from now on, if more than `most`
    const ICompare *order = nullptr; // not null: rows that do not come before `bound` in this order may be left out
    const void *bound = nullptr;     // a borrowed row
    bool severalGroups = false;      // the reader takes rows of several groups at once: see RowBatch::groupEnds

    /// Returns what an activity wants of its input if it drops or changes rows to make those that are wanted of it.
    RowDemand ofInput(bool keepsInput) const { return {.most = most, .areKept = keepsInput, .expected = expected}; }
    /// Returns whether rows of a format with these flags need no row memory.
    bool allowsWritten(unsigned metaFlags) const { return !areKept && !(metaFlags & MDFneeddestruct); }
    /// Returns whether it is worth checking which rows are wanted. See ChosenRows.
    bool allowsChoice(unsigned metaFlags) const { return bound && areKept && !(metaFlags & MDFneeddestruct); }
};

/// Says how far a source may work ahead of its reader, so that it does little for rows that nobody wants. Whoever looks
/// rows up ahead, or has other threads do it, has to ask this first.
class RowsAhead
{
public:
    /// The reader takes only the first `rows` of this run.
    void limit(uint64_t rows) { most = rows; }
    /// Call this whenever the reader wants rows. `taken` is the number of rows that it has got in this run. If it comes
    /// back for as many rows again, it does not say how many it wants: then twice as many as the last time are likely.
    void expect(uint64_t taken, unsigned expected)
    {
        if (taken + expected <= last)
            return;
        const uint64_t more = expected < lastExpected ? 0 : 2 * likely;
        likely = std::clamp<uint64_t>(more, expected, allRows);
        last = std::min(taken + likely, most);
        lastExpected = expected;
    }
    /// Returns how many rows after those that were taken are probably wanted.
    uint64_t count(uint64_t taken) const { return last - std::min(last, taken); }
    /// Estimates how many more rows of an input are needed for these, if the first `read` rows of the input have given
    /// the rows that were taken. Returns at least 1.
    uint64_t countInput(uint64_t taken, uint64_t read) const
    {
        const uint64_t wanted = count(taken);
        return std::max<uint64_t>(read ? wanted * read / std::max<uint64_t>(taken, 1) : wanted, 1);
    }

private:
    uint64_t most = ~uint64_t(0);
    uint64_t last = 0;   // number of the last row that is probably wanted
    uint64_t likely = 0; // how many rows were likely the last time
    unsigned lastExpected = 0;
};

/// Makes rows for one call of nextBatch and drops those that are not wanted. The dropped rows share the memory of a
/// single row, so rows must not own other rows.
class ChosenRows
{
public:
    ChosenRows(IEngineRowAllocator *allocator, const RowDemand &wanted)
        : builder(allocator), wanted(wanted) {} // borrowed

    /// Makes a row with `write`, as RowBatch::make does. Returns false if there is no row. If the row is not wanted,
    /// `row` does not change.
    template <class Write> bool make(Write write, quirnmem::OwnedRow &row)
    {
        const size32_t size = write(static_cast<ARowBuilder &>(builder));
        if (size && wanted.order->docompare(builder.row(), wanted.bound) < 0)
            row.take(builder.finish(size));
        return size;
    }

private:
    RtlDynamicRowBuilder builder;
    const RowDemand &wanted;
};

/// Holds the next rows of a stream in the form in which the source has them: in row memory, or written into the batch
/// for a reader that does not keep them. After the rows there can be the null that nextRow would return, or a failure.
class RowBatch
{
public:
    /// If the reader takes several groups, a group ends before each row with one of these numbers. The first row is 0.
    std::vector<unsigned> groupEnds;

    // The reader calls these functions.
    bool isEmpty() const { return !rows.length() && written.isEmpty() && !isEnded; }
    /// Reads at least one entry into the batch, which must have no rows. If reading fails after some rows, the next
    /// call throws the failure, and so does every later call: the stream is not read again.
    void fill(IEngineRowStream &from, RowDemand wanted)
    {
        failure.throwIfAny();
        clearRows();
        pagesWhenFull = quirnmem::heap::pagesBegun + mostBytes / quirnmem::heap::pageSize;
        wanted.expected = std::max(wanted.expected, wanted.most);
        wanted.most = std::min(wanted.most, wanted.areKept ? mostKept : mostWritten);
        try {
            from.nextBatch(*this, wanted);
        } catch (...) {
            failure.keepCurrent();
            if (isEmpty())
                failure.throwAgain();
        }
    }
    /// Returns the next entry, which the caller then owns. Only for rows that are kept.
    const void *take()
    {
        if (rows.length())
            return rows.takeFirst();
        isEnded = false;
        return nullptr;
    }
    /// Returns the next entry, which is valid until the next call.
    const void *look()
    {
        checkStep();
        if (const void *row = written.next())
            return row;
        seen.take(take());
        return seen.get();
    }
    /// Moves the rows to the end of `out`. The null after them stays.
    void moveRows(quirnmem::RowArray &out)
    {
        if (out.length())
            out.appendAll(rows);
        else
            out.swap(rows);
    }
    /// Moves all entries to the end of `out`.
    void moveAll(quirnmem::RowArray &out)
    {
        moveRows(out);
        if (std::exchange(isEnded, false))
            out.append(nullptr);
    }
    /// Releases all rows and forgets a failure.
    void clear()
    {
        clearRows();
        seen.clear();
        failure.clear();
    }

    // The source calls these functions.
    void add(const void *taken) { rows.append(taken); }
    void addEnd() { isEnded = true; }
    /// Returns whether the rows since the last `fill` are large, own many others, or take long. A source has to ask
    /// this after each row that it adds, and each row is a step of the run. If the batch is full, it has to return,
    /// even if more rows are wanted: the reader need not wait for many slow rows.
    bool isFull() const
    {
        if (checkedMoment == currentMoment.load(std::memory_order_relaxed))
            return quirnmem::heap::pagesBegun >= pagesWhenFull;
        checkRunInNewMoment();
        return true;
    }
    /// Adds what `nextRow` returns, up to a null.
    template <class NextRow> void addFrom(unsigned most, NextRow nextRow)
    {
        do {
            const void *row = nextRow();
            if (!row)
                return addEnd();
            add(row);
        } while (--most && !isFull());
    }
    /// Adds a row. `write` puts the row into a builder and returns its size. Without an allocator the row is written
    /// into the batch, which is only for readers that do not keep rows, and for rows that own no others. Returns false
    /// if the size was 0: then there is no row.
    template <class Write> bool make(IEngineRowAllocator *allocator, const BorrowedOutputMetaData &format, Write write)
    {
        if (!allocator) {
            const bool isRow = written.add(format.getInitialSize(), write, format);
            if (written.countBytes() >= mostBytes)
                pagesWhenFull = 0;
            return isRow;
        }
        RtlDynamicRowBuilder builder(allocator);
        const size32_t size = write(static_cast<ARowBuilder &>(builder));
        if (size)
            add(builder.finish(size));
        return size;
    }

    void throwFailure() { failure.throwIfAny(); } // call this before taking the rows

    // An activity that works on the rows of its input calls these functions.
    /// Calls `look` with each row. The rows stay in the batch.
    template <class Look> void forEach(Look look)
    {
        const auto step = [&](const void *row) {
            checkStep();
            look(row);
        };
        written.forEach(step);
        std::for_each(rows.begin(), rows.end(), step);
    }
    unsigned countRows() const { return unsigned(rows.length()) + written.countRows(); }
    bool hasEnd() const { return isEnded; }
    void dropEnd() { isEnded = false; }
    bool areWritten() const { return written.countRows(); } // whether the rows are in the batch, not in row memory
    /// Removes the rows that `accept` does not want. If `accept` throws, the rows before that one stay, and the
    /// exception is the failure after them.
    template <class Accept> void keepOnly(Accept accept)
    {
        const auto step = [&](const void *row) {
            checkStep();
            return accept(row);
        };
        try {
            written.keepOnly(step);
            rows.keepOnly(step);
        } catch (...) {
            isEnded = false;
            failure.clear(); // it would have come later
            throw;
        }
    }

private:
    // Readers may ask for any number of rows. Rows that are written into the batch should still be in the processor's
    // cache when they are read, and they do not count towards any memory limit.
    static constexpr unsigned mostKept = 256, mostWritten = 32;
    static constexpr uint64_t mostBytes = 512 * 1024;

    void clearRows()
    {
        written.clear();
        rows.clear();
        groupEnds.clear();
        isEnded = false;
    }

    WrittenRows written; // only one of these has rows
    quirnmem::RowArray rows;
    bool isEnded = false;       // a null comes after the rows
    uint64_t pagesWhenFull = 0; // the value of pagesBegun at which the batch is full
    KeptFailure failure;
    quirnmem::OwnedRow seen;
};

/// Reads the rows of all groups of a stream, and looks at each of them once.
class GroupReader
{
public:
    /// Returns the next row, which is valid until the next call, or what nextRow would return at the end of a group.
    const void *lookAtNext(IEngineRowStream &stream)
    {
        if (batch.isEmpty())
            fill(stream);
        if (nextEnd != batch.groupEnds.size() && batch.groupEnds[nextEnd] == numTaken) {
            ++nextEnd;
            return nullptr;
        }
        ++numTaken;
        return batch.look();
    }
    void clear()
    {
        batch.clear();
        numTaken = nextEnd = 0;
    }

private:
    void fill(IEngineRowStream &stream)
    {
        numTaken = nextEnd = 0;
        batch.fill(stream, {.most = allRows, .areKept = false, .severalGroups = true});
    }

    RowBatch batch;
    unsigned numTaken = 0; // of the rows in the batch
    size_t nextEnd = 0;
};

/// Reads whole streams, one after another. Its arrays stay for the next stream.
class RowCollector
{
public:
    /// Appends all rows. Null rows end groups, except for the last one. Without groups, the first null is the end.
    void readAll(IEngineRowStream &stream, bool isGrouped)
    try {
        for (bool groupEnded = false;;) {
            batch.fill(stream, {.most = allRows});
            if (batch.countRows()) {
                if (groupEnded && rows.length())
                    rows.append(nullptr);
                groupEnded = false;
                batch.moveRows(rows);
            }
            if (batch.hasEnd()) {
                if (groupEnded || !isGrouped)
                    return;
                groupEnded = true;
            }
        }
    } catch (...) {
        batch.clear();
        rows.clear();
        throw;
    }

    quirnmem::RowArray rows; // the reader takes them

private:
    RowBatch batch;
};

/// Reads a stream row by row, but fetches the rows in batches. The destructor releases rows that were not taken.
class BatchReader
{
public:
    explicit BatchReader(IEngineRowStream &stream, bool areKept = true)
        : stream(stream), areKept(areKept) {} // borrowed

    /// `most` must not exceed the number of rows that the caller will still take, because rows that are left are lost.
    /// For `expected`, see RowDemand.
    const void *nextRow(unsigned most, unsigned expected = 0)
    {
        readAhead(most, expected);
        return batch.take();
    }
    /// Returns the next row, which is valid until the next call. For rows that are not kept.
    const void *lookAtNext(unsigned most)
    {
        readAhead(most);
        return batch.look();
    }

private:
    void readAhead(unsigned most, unsigned expected = 0)
    {
        if (batch.isEmpty())
            batch.fill(stream, {.most = most, .areKept = areKept, .expected = expected});
    }

    IEngineRowStream &stream;
    const bool areKept;
    RowBatch batch;
};
