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
struct RowDemand;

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
///
/// There are two ways to take rows, and four that are made from these where a stream has nothing better:
///
///     way        who offers it                 who asks for it             what it is for
///     nextRow    every stream                  whoever needs a row now     one row
///     nextBatch  who can make several at once  BatchReader, RowBatch       many rows, or a part of them (rowbatch.h)
///     nextGroup  the base                      nobody at present           the rows up to the next null
///     readAll    the base                      results of graphs           all rows, into a dataset
///     nextRowGE  who is sorted by fields       merges, merge joins         the next row from certain values on
///     skipRows   index reads, and funnels and  firstn                      pages far behind: a tenth of the work
///                choices of them; the base
///
/// And one that takes none: seekKey of index reads tells merge joins where the next row stands before it is made, which
/// saves them a seventh.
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
    /// Before the start: its reader will only want the rows that come before others in an order.
    virtual void expectFewRows() {}
    /// Between the start and the first row: its reader takes no more than the first `most` rows of each group, at least
    /// one. Others may be left out.
    virtual void limitRows(uint64_t) {}
    /// From its start on. Null: it can only be sought by making rows.
    virtual IKeySteps *queryKeySteps() { return nullptr; }

protected:
    friend class RowBatch; // which alone calls it, and keeps a failure behind the rows before it
    /// Puts into the batch, which has no rows, what nextRow would return: up to `most` entries, at least one, and none
    /// behind a null. When it throws, the rows before the failure are there. The base's takes one from nextRow: who
    /// overrides one of the two in a class that has both overrides the other.
    virtual void nextBatch(RowBatch &batch, const RowDemand &wanted);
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
