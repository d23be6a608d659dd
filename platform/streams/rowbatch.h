#pragma once

#include "platform/core/keptfailure.h"
#include "platform/core/sort.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/meta.h"
#include "platform/streams/streams.h"
#include "platform/streams/writtenrows.h"

#include <algorithm>

// Several rows of a stream at once: they pay only once for its clocks, locks and calls.
//
// A reader says what he wants, and the stream puts rows into his batch. Who only chooses rows, or joins streams, has
// his input fill that same batch, and works on what is there.

/// What a reader wants of the next rows of a stream. A source has to heed `most`; the rest may save it work. Who hands
/// a demand on to his input hands on what is true of the input's rows: not `last` when rows that are left out would
/// count. Who leaves out a whole group leaves out its end, too.
struct RowDemand
{
    unsigned most;                   // he takes as many in any case
    bool areKept = true;             // false: he looks at each of them once, in order
    const ICompare *order = nullptr; // not null: rows that do not come before `last` in it may be left out
    const void *last = nullptr;      // borrowed

    /// Rows of a format with these flags need no row memory.
    bool allowsWritten(unsigned metaFlags) const { return !areKept && !(metaFlags & MDFneeddestruct); }
    /// Whether it is worth looking which of them are wanted: see ChosenRows.
    bool allowsChoice(unsigned metaFlags) const { return last && areKept && !(metaFlags & MDFneeddestruct); }
};

/// Makes rows for one call of nextBatch and leaves out those that are not wanted. The memory of one row serves for all
/// of these, so they own no others.
class ChosenRows
{
public:
    ChosenRows(IEngineRowAllocator *allocator, const RowDemand &wanted)
        : builder(allocator), wanted(wanted) {} // borrowed

    /// `write` as for RowBatch::make. False: there is no row. `row` stays as it is when that row is left out.
    template <class Write> bool make(Write write, quirnmem::OwnedRow &row)
    {
        const size32_t size = write(static_cast<ARowBuilder &>(builder));
        if (size && wanted.order->docompare(builder.row(), wanted.last) < 0)
            row.take(builder.finish(size));
        return size;
    }

private:
    RtlDynamicRowBuilder builder;
    const RowDemand &wanted;
};

/// The next rows of a stream, as its source has them: in row memory, or written here for a reader who does not keep
/// them. Behind them stands nothing, the null that nextRow would return, or a failure.
class RowBatch
{
public:
    // For the reader
    bool isEmpty() const { return !rows.length() && written.isEmpty() && !isEnded; }
    /// Reads at least one entry into the batch, which has no rows. What fails behind rows is thrown after them, and
    /// from then on: the stream is not read again.
    void fill(IEngineRowStream &from, RowDemand wanted)
    {
        failure.throwIfAny();
        clearRows();
        pagesWhenFull = quirnmem::heap::pagesBegun + mostBytes / quirnmem::heap::pageSize;
        wanted.most = std::min(wanted.most, wanted.areKept ? mostKept : mostWritten);
        if (wanted.areKept)
            rows.ensure(wanted.most);
        try {
            from.nextBatch(*this, wanted);
        } catch (...) {
            failure.keepCurrent();
            if (isEmpty())
                failure.throwAgain();
        }
    }
    /// The next entry, which is the caller's. Of rows that are kept.
    const void *take()
    {
        if (rows.length())
            return rows.takeFirst();
        isEnded = false;
        return nullptr;
    }
    /// The next entry, valid until the next call.
    const void *look()
    {
        if (const void *row = written.next())
            return row;
        seen.take(take());
        return seen.get();
    }
    /// All entries, in place of what is in that array.
    void takeAll(quirnmem::RowArray &out)
    {
        out.clear();
        out.swap(rows);
        if (std::exchange(isEnded, false))
            out.append(nullptr);
    }
    /// Also forgets a failure.
    void clear()
    {
        clearRows();
        seen.clear();
        failure.clear();
    }

    // For the source
    void add(const void *taken)
    {
        quirnmem::OwnedRow row(taken);
        rows.append(taken);
        (void)row.detach();
    }
    void addEnd() { isEnded = true; }
    /// The rows since the last `fill` are large, or own many others. Whoever adds rows asks behind each, and returns
    /// then, however many are wanted.
    bool isFull() const { return quirnmem::heap::pagesBegun >= pagesWhenFull || written.countBytes() >= mostBytes; }
    /// What `nextRow` returns, up to a null.
    template <class NextRow> void addFrom(unsigned most, NextRow nextRow)
    {
        do
            if (const void *row = nextRow())
                add(row);
            else
                isEnded = true;
        while (--most && !isEnded && !isFull());
    }
    /// `write` puts a row into a builder and returns its size. Without an allocator that row stands here, which is for
    /// readers who do not keep it, and for rows that own no others. False: the size was 0, there is no row.
    template <class Write> bool make(IEngineRowAllocator *allocator, size32_t initialSize, Write write)
    {
        if (!allocator)
            return written.add(initialSize, write);
        RtlDynamicRowBuilder builder(allocator);
        const size32_t size = write(static_cast<ARowBuilder &>(builder));
        if (size)
            add(builder.finish(size));
        return size;
    }

    void throwFailure() { failure.throwIfAny(); } // before the rows are taken

    // For who works on the rows of his input
    /// Looks at each row, which stays.
    template <class Look> void forEach(Look look)
    {
        written.forEach(look);
        std::for_each(rows.begin(), rows.end(), look);
    }
    unsigned countRows() const { return unsigned(rows.length()) + written.countRows(); }
    bool hasEnd() const { return isEnded; }
    void dropEnd() { isEnded = false; }
    /// Leaves out the rows that `accept` does not want. When it throws, that is the failure behind the rows before.
    template <class Accept> void keepOnly(Accept accept)
    {
        try {
            written.keepOnly(accept);
            rows.keepOnly(accept);
        } catch (...) {
            isEnded = false;
            failure.clear(); // which came later
            throw;
        }
    }

private:
    // Readers may ask for any number. Rows that are written here should still be in the processor's cache when they are
    // looked at, and no limit of memory counts them.
    static constexpr unsigned mostKept = 256, mostWritten = 32;
    static constexpr uint64_t mostBytes = 512 * 1024;

    void clearRows()
    {
        written.clear();
        rows.clear();
        isEnded = false;
    }

    WrittenRows written; // or
    quirnmem::RowArray rows;
    bool isEnded = false;       // a null comes behind them
    uint64_t pagesWhenFull = 0; // as pagesBegun counts them
    KeptFailure failure;
    quirnmem::OwnedRow seen;
};

constexpr unsigned allRows = ~0u; // of a stream or group: the caller wants them to the end

/// Reads a stream row by row, but in batches. What was not taken in the end is released.
class BatchReader
{
public:
    explicit BatchReader(IEngineRowStream &stream, bool areKept = true)
        : stream(stream), areKept(areKept) {} // borrowed

    /// `most`: no more than the caller will still take, for what he leaves is lost.
    const void *nextRow(unsigned most)
    {
        readAhead(most);
        return batch.take();
    }
    /// The same, valid until the next call: for rows that are not kept.
    const void *lookAtNext(unsigned most)
    {
        readAhead(most);
        return batch.look();
    }

private:
    void readAhead(unsigned most)
    {
        if (batch.isEmpty())
            batch.fill(stream, {.most = most, .areKept = areKept});
    }

    IEngineRowStream &stream;
    const bool areKept;
    RowBatch batch;
};
