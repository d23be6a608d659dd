#pragma once

#include "kzn/kznplan/input.h"
#include "platform/rowmem/row.h"
#include "platform/streams/rowbatch.h"

/// Reads a stream in which a null ends each group, and a second null ends the stream. If no row of a group is kept, the
/// end of the group is dropped as well: it would look like the end of the stream.
class KeptGroups
{
public:
    /// If anyRows is false, the stream is not read at all.
    void start(bool anyRows = true)
    {
        kept = false;
        ended = !anyRows;
    }
    /// Returns the next row. If it is null, the activity has to return null: a group or the stream has ended.
    /// `atGroupEnd` is called at each end of a group of the input.
    template <class F> quirnmem::OwnedRow next(IEngineRowStream &input, F atGroupEnd)
    {
        return quirnmem::OwnedRow(read([&] { return input.nextRow(); }, atGroupEnd));
    }
    quirnmem::OwnedRow next(IEngineRowStream &input)
    {
        return next(input, [] {});
    }
    /// Does the same as `next`, with `nextEntry` called to get each row or null.
    template <class Next, class F> const void *read(Next nextEntry, F atGroupEnd)
    {
        const void *row = ended ? nullptr : nextEntry();
        if (row || ended)
            return row;
        atGroupEnd();
        if (std::exchange(kept, false))
            return nullptr;
        row = nextEntry();
        ended = !row;
        return row;
    }
    /// Does the same as `next` for several rows at once. `choose` finds the next rows of the input in `rows`, and puts
    /// the rows that it keeps or makes into `out`, which may be the same batch. When `out` is full, `choose` may leave
    /// rows in `rows` for the next call.
    template <class Choose>
    void nextBatch(RowBatch &out, RowBatch &rows, IEngineRowStream &input, const RowDemand &wanted, Choose choose)
    {
        for (bool atStart = false; !ended;) { // of a group, after a group whose end was not passed on
            if (&rows == &out || rows.isEmpty())
                rows.fill(input, wanted);
            const bool anyRows = rows.countRows(), hasEnd = rows.hasEnd();
            rows.dropEnd();
            if (anyRows)
                choose();
            const bool anyKept = out.countRows();
            kept |= anyKept;
            const bool areLeft = &rows != &out && !rows.isEmpty();
            if (areLeft && hasEnd)
                rows.addEnd();
            if (areLeft || !hasEnd) {
                if (anyKept)
                    return;
                atStart = false;
                continue;
            }
            if (std::exchange(kept, false))
                break;
            ended = std::exchange(atStart, true) && !anyRows;
        }
        out.addEnd();
    }
    /// Call it when the row is returned, or a row that was made from it.
    void keep() { kept = true; }
    /// Whether the last null was the end of the stream.
    bool hasEnded() const { return ended; }

private:
    bool kept = false; // a row of the current group was kept
    bool ended = false;
};

/// Fills the batch with the next rows of any group. Only the end of the stream leaves a null in it.
inline void fillUngrouped(RowBatch &batch, IEngineRowStream &stream, const RowDemand &wanted)
{
    batch.fill(stream, wanted);
    if (!batch.countRows())
        batch.fill(stream, wanted);
    if (batch.countRows())
        batch.dropEnd();
}

/// Returns the next row of any group, or null at the end of the stream.
inline const void *nextUngrouped(IEngineRowStream &stream)
{
    const void *row = stream.nextRow();
    return row ? row : stream.nextRow();
}
