#pragma once

#include "platform/core/keptfailure.h"
#include "platform/rowmem/row.h"
#include "platform/streams/streams.h"

#include <algorithm>

constexpr unsigned allRows = ~0u; // of a stream or group: the caller wants them to the end

/// Reads a stream row by row, but in runs where it has them. What was not taken in the end is released.
class RunReader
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
            readRun(most);
        return rows.takeFirst();
    }

private:
    static constexpr unsigned longestRun = 256; // callers may ask for any number

    void readRun(unsigned most)
    {
        failure.throwIfAny(); // behind the rows before it
        rows.clear();
        try {
            runs->nextRows(rows, std::min(most, longestRun));
        } catch (...) {
            if (!rows.length())
                throw;
            failure.keepCurrent();
        }
    }

    IEngineRowStream &stream;
    IRowRuns *const runs;
    quirnmem::RowArray rows;
    KeptFailure failure;
};
