#pragma once

#include "platform/rowmem/row.h"
#include "platform/streams/streams.h"
#include "platform/threads/carry.h"

#include <algorithm>

/// A stream that also returns several rows at once, and pays only once for its clocks and locks.
class IRowRuns
{
public:
    /// Appends what nextRow would return: up to `most` entries, none behind a null. When it throws, the rows before the
    /// failure are there.
    virtual void nextRows(quirnmem::RowArray &taken, unsigned most) = 0;

protected:
    ~IRowRuns() = default;
};

/// Reads a stream row by row, but in runs where it has them. What was not taken in the end is released.
class RunReader
{
public:
    RunReader(IEngineRowStream &stream, bool inRuns) // borrowed
        : stream(stream), runs(inRuns ? dynamic_cast<IRowRuns *>(&stream) : nullptr)
    {
    }

    /// `most`: no more than the caller will still take, for what he leaves is lost.
    const void *nextRow(unsigned most)
    {
        if (!runs)
            return stream.nextRow();
        if (!rows.length())
            readRun(most);
        return rows.takeFirst();
    }

private:
    static constexpr unsigned longestRun = 256; // callers may ask for any number

    void readRun(unsigned most)
    {
        failure.throwOn(); // behind the rows before it
        rows.clear();
        try {
            runs->nextRows(rows, std::min(most, longestRun));
        } catch (...) {
            if (!rows.length())
                throw;
            failure = Failure::current();
        }
    }

    IEngineRowStream &stream;
    IRowRuns *const runs;
    quirnmem::RowArray rows;
    Failure failure;
};
