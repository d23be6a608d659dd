#pragma once

#include "platform/core/containers.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/kinds.h"
#include "platform/streams/stepping.h"
#include "platform/threads/rowstream.h"

class ICompare;
class RowBatch;
class RtlLinkedDatasetBuilder;
struct IOutputMetaData;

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

/// A stream that can write its rows for a reader who looks at each of them once, without row memory. Not for groups,
/// nor for rows that own others.
class IPassingRows
{
public:
    /// Adds that many rows. False: there were fewer, and no more will come. When it throws, the rows before the failure
    /// are there.
    virtual bool passRows(RowBatch &out, unsigned count) = 0;

protected:
    ~IPassingRows() = default;
};

/// For producers that make one row at a time: what `nextRow` returns.
template <class NextRow> void appendRun(quirnmem::RowArray &taken, unsigned most, NextRow nextRow)
{
    taken.ensure(taken.length() + most);
    const void *row;
    do {
        row = nextRow();
        taken.append(row);
    } while (row && --most);
}

/// A stream that can look at its rows before it makes them.
class IRowsBefore
{
public:
    /// The next row that comes before `last` in the order. Those between are passed over, and count as returned.
    virtual const void *nextRowBefore(const void *last, const ICompare &order) = 0;

protected:
    ~IRowsBefore() = default;
};

/// A stream whose next row's place can be looked at before the row is made. Its rows have the bytes by which it is
/// sought side by side at the offset of the first stepping field, and these order it.
class IKeySteps
{
public:
    /// Passes over rows with lower bytes than these; null: over none. Returns the bytes of the next one, which is still
    /// to be read and may then turn out not to be wanted. Null: the end. Valid until the stream moves on. The time that
    /// it takes is the caller's.
    virtual const byte *seekKey(const byte *least, size32_t length) = 0;

protected:
    ~IKeySteps() = default;
};

/// Rows as activities pass them on. Null ends a group, a second null the stream, and after that null comes for ever; an
/// ungrouped stream is rows, then nulls. An empty group would look like the end, so no producer passes one on.
class IEngineRowStream : public IRowStream
{
public:
    /// Appends the rows up to the next null. False when there was none: the end. Rows appended by a call that throws
    /// are released by it.
    virtual bool nextGroup(ConstPointerArray &group);
    /// Appends every row. A group's end becomes a null entry only when a row follows it.
    virtual void readAll(RtlLinkedDatasetBuilder &to);
    /// The first row at or after `seek` in its first fields. The caller sets wasCompleteMatch; it is cleared when the
    /// row is only a position, which the extra has to allow. A null seek or no fields: the next row.
    virtual const void *nextRowGE(const void *seek, unsigned numFields, bool &wasCompleteMatch,
                                  const SmartStepExtra &extra);
    /// A stream that has ended may be read on after its source was moved.
    virtual void resetEOF() = 0;
    /// Passes over that many rows, which it need not make. Returns how many there were: fewer when a null came next,
    /// which is then read.
    virtual uint64_t skipRows(uint64_t count);
    virtual IRowRuns *queryRowRuns() { return nullptr; }         // null: it has its rows only one by one
    virtual IPassingRows *queryPassingRows() { return nullptr; } // null: its rows have to be taken over
    /// Asked for before the start, by who wants few of the rows. Null: it makes every row.
    virtual IRowsBefore *queryRowsBefore() { return nullptr; }
    /// From its start on. Null: it can only be sought by making rows.
    virtual IKeySteps *queryKeySteps() { return nullptr; }
};

/// Stands in a strand's rows between two sections of ordered rows. Compared by address, never linked or released.
const void *queryEndOfSectionMarker();

class IInputBase : public IInterface
{
public:
    virtual IOutputMetaData *queryOutputMeta() const = 0;
    virtual IInputSteppingMeta *querySteppingMeta() { return nullptr; }
};

class IActivityBase : public IInterface
{
public:
    virtual unsigned queryId() const = 0;
    virtual bool isSink() const = 0;
    virtual VundActivityKind getKind() const = 0;
};
