#pragma once

#include "platform/core/keptfailure.h"
#include "platform/rowmem/row.h"
#include "platform/streams/rowbatch.h"
#include "platform/streams/streams.h"

#include <algorithm>

constexpr unsigned allRows = ~0u; // of a stream or group: the caller wants them to the end

/// A failure in the middle of a run comes behind the rows before it.
class FailureBehindRows
{
protected:
    template <class Rows, class Read> void refill(Rows &rows, Read read)
    {
        failure.throwIfAny();
        rows.clear();
        try {
            read();
        } catch (...) {
            if (!rows.length())
                throw;
            failure.keepCurrent();
        }
    }

private:
    KeptFailure failure;
};

/// Reads a stream row by row, but in runs where it has them. What was not taken in the end is released.
class RunReader : FailureBehindRows
{
public:
    RunReader(IEngineRowStream &stream, bool inRuns) // borrowed
        : stream(stream), runs(inRuns ? stream.queryRowRuns() : nullptr)
    {
    }

    /// `most`: no more than the caller will still take, for what he leaves is lost.
    const void *nextRow(unsigned most)
    {
        if (!runs)
            return stream.nextRow();
        if (!rows.length())
            refill(rows, [&] { runs->nextRows(rows, std::min(most, longestRun)); });
        return rows.takeFirst();
    }

private:
    static constexpr unsigned longestRun = 256; // callers may ask for any number

    IEngineRowStream &stream;
    IRowRuns *const runs;
    quirnmem::RowArray rows;
};

/// Reads the rows that a stream writes for it.
class PassingReader : FailureBehindRows
{
public:
    explicit PassingReader(IPassingRows &source) : source(source) {} // borrowed

    /// Null at the end. Valid until the next call.
    const byte *nextRow(unsigned atOnce)
    {
        const byte *row = rows.next();
        if (row || !hasMore)
            return row;
        refill(rows, [&] { hasMore = source.passRows(rows, atOnce); });
        return rows.next();
    }

private:
    IPassingRows &source;
    RowBatch rows;
    bool hasMore = true;
};
