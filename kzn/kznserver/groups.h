#pragma once

#include "platform/rowmem/row.h"
#include "platform/streams/rowbatch.h"

/// Reads rows whose groups end with a null, and the stream with a second one. A group of which nothing is kept has to
/// leave no end behind either: that would look like the end of the stream.
class KeptGroups
{
public:
    /// anyRows false: the stream is not read at all.
    void start(bool anyRows = true)
    {
        kept = false;
        ended = !anyRows;
    }
    /// The next row. None: the activity returns null now, which ends a group or the stream. `atGroupEnd` is called at
    /// each end of a group of the input.
    template <class F> quirnmem::OwnedRow next(IEngineRowStream &input, F atGroupEnd)
    {
        return quirnmem::OwnedRow(read([&] { return input.nextRow(); }, atGroupEnd));
    }
    quirnmem::OwnedRow next(IEngineRowStream &input)
    {
        return next(input, [] {});
    }
    /// The same for what `nextEntry` returns.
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
    /// The same for several rows at once. `choose` finds the input's next ones in `rows` and leaves in `out`, which may
    /// be the same batch, what it keeps or makes of them. When `out` is full, it may leave others in `rows` for the
    /// next call.
    template <class Choose>
    void nextBatch(RowBatch &out, RowBatch &rows, IEngineRowStream &input, const RowDemand &wanted, Choose choose)
    {
        for (bool atStart = false; !ended;) { // of a group, whose end before was not passed on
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
    /// The row is returned, or one that was made from it.
    void keep() { kept = true; }
    /// The last null was the end of the stream.
    bool hasEnded() const { return ended; }

private:
    bool kept = false; // a row of the present group
    bool ended = false;
};

/// The next rows of any group; a null only at the end of the stream.
inline void fillUngrouped(RowBatch &batch, IEngineRowStream &stream, const RowDemand &wanted)
{
    batch.fill(stream, wanted);
    if (!batch.countRows())
        batch.fill(stream, wanted);
    if (batch.countRows())
        batch.dropEnd();
}

/// The next row of any group; null at the end of the stream.
inline const void *nextUngrouped(IEngineRowStream &stream)
{
    const void *row = stream.nextRow();
    return row ? row : stream.nextRow();
}
