#pragma once

#include "platform/core/containers.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/kinds.h"
#include "platform/streams/stepping.h"
#include "platform/threads/rowstream.h"

class ICompare;
class RowBatch;
struct IOutputMetaData;
struct RowDemand;

/// A stream that can show the key of its next row before the row is made. In its rows, the bytes of the key are
/// contiguous and begin at the offset of the first stepping field. The rows are sorted by these bytes.
class IKeySteps
{
public:
    /// Skips rows whose bytes are lower than `least`, or none if it is null. Returns the bytes of the next row, or null
    /// at the end. The row still has to be read, and may then turn out not to be wanted. The bytes are valid until the
    /// stream moves on. The caller has to count the time that the call takes.
    virtual const byte *seekKey(const byte *least, size32_t length) = 0;

protected:
    ~IKeySteps() = default;
};

/// The stream of rows that one activity passes to the next. A null ends a group, and a second null ends the stream;
/// every later call returns null, too. An ungrouped stream has only rows, followed by nulls. An empty group would look
/// like the end, so activities must not return one.
///
/// There are four functions to take rows. Every stream has nextRow. The others have a default that calls nextRow, and
/// some streams override it with a faster way:
///
///     function   returns                                overridden by                   called by
///     nextRow    one row                                every stream                    readers of single rows
///     nextBatch  several rows (see rowbatch.h)          streams that make many at once  RowBatch, for all readers
///     nextRowGE  the next row from given values on      streams sorted by fields        merges, merge joins
///     skipRows   no rows, only how many it has skipped  index reads, funnels, choices   firstn, for late pages
///
/// Skipping rows takes a tenth of the time of reading them. Index reads can also show merge joins the key of the next
/// row before they make the row (seekKey), which saves a seventh of the work of a merge join.
///
/// A reader that does not want all rows can say so, and the stream may then do less:
///
///     expectFewRows  once, before the start   it will drop most rows, because it wants the first ones in an order
///     limitRows      after each start         it takes only the first rows of each group, at most this number
///     RowDemand      with each batch          how many rows it takes now, how many more it expects to take, and which
///                                             rows it would drop
///
/// Sources that look up rows ahead of their reader sum up these wishes in a RowsAhead.
class IEngineRowStream : public IRowStream
{
public:
    /// Appends the rows up to the next null. Returns false if there were none, which means the end of the stream.
    bool nextGroup(quirnmem::RowArray &group);
    /// Returns the first row whose leading fields are not before those of `seek`. The caller sets wasCompleteMatch. The
    /// function clears it if the row is only a position, which `extra` has to allow. If `seek` is null or there are no
    /// fields, it returns the next row.
    virtual const void *nextRowGE(const void *seek, unsigned numFields, bool &wasCompleteMatch,
                                  const SmartStepExtra &extra);
    /// Allows reading to continue at a stream that has ended, after its source was moved.
    virtual void resetEOF() = 0;
    /// Skips `count` rows without having to make them. Returns how many rows it skipped: fewer than `count` if there
    /// was a null, which then counts as read.
    virtual uint64_t skipRows(uint64_t count);
    /// Tells the stream, before it is started, that its reader will want only the rows that come before others in an
    /// order.
    virtual void expectFewRows() {}
    /// Tells the stream, between start and the first row, that its reader takes only the first `most` rows of each
    /// group, at least one. The stream may leave out the others.
    virtual void limitRows(uint64_t) {}
    /// Can be called after start. Returns null if a seek has to make rows.
    virtual IKeySteps *queryKeySteps() { return nullptr; }
    /// Whether agents have sent the next row, or the end, so that nextRow asks for nothing.
    virtual bool isNextHere() const { return false; }

protected:
    friend class RowBatch; // only RowBatch calls nextBatch, and keeps a failure until the rows before it are taken
    /// Adds to the batch, which has no rows, what nextRow would return: at least one and at most `most` entries, and
    /// nothing after a null. If it throws, the rows before the failure are in the batch. The default takes one entry
    /// from nextRow. If a base class overrides both functions and you override one, override the other, too.
    virtual void nextBatch(RowBatch &batch, const RowDemand &wanted);
};

/// Marks the end of a section of ordered rows in the rows of a strand. Compare its address only; never link or release
/// it.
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
