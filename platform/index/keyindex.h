// Index files and their readers: immutable B+trees of rows ordered by their keyed bytes, each row ending in a file
// position.
#pragma once

#include "platform/core/refcount.h"
#include "platform/core/types.h"
#include "platform/runtime/filter.h"

class IContextLogger;
class IFile;
class IFileIO;
class IMappedFile;
class IPropertyTree;
class MemoryBuffer;
class RtlRecord;
class StringBuffer;
struct IDynamicTransform;

enum NodeType : byte
{
    NodeBranch = 0,
    NodeLeaf = 1,
    NodeBlob = 2,
    NodeMeta = 3,
    NodeBloom = 4,
    NodeNone = 127
};

enum IndexError : int
{
    errorNoIndex = 4101,          // "Index %s is not a valid index file (%s)"
    errorDamagedIndex = 4102,     // "Index %s is damaged at offset %llu"
    errorIndexCursor = 4103,      // "Index cursor does not fit %s"
    errorSteppingOrder = 4104,    // "Too many leading key values to read %s in stepping order"
    errorIndexNodeSize = 4105,    // "Invalid index node size %u"
    errorIndexCompression = 4106, // "Unknown index compression %s"
    errorIndexRowSize = 4107,     // "Index row of %u bytes is out of range"
    errorIndexRowOrder = 4108,    // "Index rows are not in key order (row %llu)"
    errorKeyedField = 4109        // "Field %s cannot be a keyed field"
};

class IDelayedFile : public IInterface // a file that opens on first use
{
public:
    [[nodiscard]] virtual IMappedFile *getMappedFile() = 0; // new reference; null for a remote part
    [[nodiscard]] virtual IFileIO *getFileIO() = 0;         // new reference
    virtual uint64_t getVersion() const { return 0; }       // differs for files that have had the same name
};

class IKeyIndex : public IInterface // one open index file; safe from any thread
{
public:
    virtual const char *queryFileName() const = 0;
    virtual unsigned queryFileIdx() const = 0;  // as given; all ones = none
    virtual bool isTopLevelKey() const = 0;     // as given: answers without opening the file
    virtual bool isFullySorted() const = 0;     // top-level key: parts hold key ranges, else a function chose them
    virtual unsigned numPartitions() const = 0; // 0 when fully sorted
    virtual uint64_t numRows() const = 0;
    virtual size32_t keyedSize() const = 0; // leading bytes of a row that order it
    virtual unsigned nodeSize() const = 0;
    [[nodiscard]] virtual IPropertyTree *getMetadata() const = 0; // new reference to a private copy
    // Into its cache. False, and never an exception, when no such node starts there, its cache is off, or it cannot be
    // read.
    virtual bool preloadNode(offset_t pos, NodeType type) = 0;
};

class IKeyIndexSet : public IInterface // one key per sub-file of a part
{
public:
    virtual void append(IKeyIndex *key) = 0; // linked; null keeps the place of a sub-file that lacks the part
    virtual unsigned count() const = 0;      // nulls included
    virtual IKeyIndex *queryKey(unsigned subFile) const = 0; // borrowed, may be null; past the end: assertion error
};

class IKeyArray : public IInterface // one set per part number
{
public:
    virtual void append(IKeyIndexSet *set) = 0; // linked; null = the channel lacks the part
    virtual unsigned length() const = 0;
    virtual IKeyIndexSet *querySet(unsigned part) const = 0; // borrowed, may be null; past the end: null
};

IKeyIndexSet *createKeyIndexSet();
IKeyArray *createEmptyKeyArray();

// Link the file. One object serves all that give the same name, crc (of that version, not verified) and isTopLevelKey.
// A delayed file is opened and checked by the first use, a plain one at once. With a blockedReadSize, reads go in
// aligned blocks of that size: for files that are far away.
IKeyIndex *createKeyIndex(const char *name, unsigned crc, IDelayedFile *file, unsigned fileIdx, bool isTopLevelKey,
                          size32_t blockedReadSize);
IKeyIndex *createKeyIndex(const char *name, unsigned crc, IFileIO *file, unsigned fileIdx, bool isTopLevelKey,
                          size32_t blockedReadSize);
// By its contents. False for a missing, short or unreadable file.
bool isIndexFile(IFile *file);
bool isIndexFile(const char *path);

struct KeyRows // side by side
{
    const byte *operator[](unsigned i) const { return first + startOf(i); }
    size32_t sizeOf(unsigned i) const { return size32_t(startOf(i + 1) - startOf(i)); }
    uint64_t positionOf(unsigned i) const // which ends each, but where a translator put it into a field
    {
        uint64_t position;
        memcpy(&position, operator[](i + 1) - sizeof(position), sizeof(position));
        return __builtin_bswap64(position);
    }

    const byte *first = nullptr;
    unsigned count = 0;
    size32_t apart = 0;   // the size of each
    bool areLast = false; // no others are known to follow: nobody needs to ask
    const size32_t *starts = nullptr; // of rows of any size, and the end of the last one

private:
    size_t startOf(unsigned i) const { return starts ? starts[i] : size_t(i) * apart; }
};

// Finds and counts the rows that a filter allows. One thread at a time.
//
// Calls come in this order: useKey, useTranslator, append..., sealFilter, rewind, reads. useKey and rewind(false) may
// repeat with the same filter; clearFilter and append set a new one.
class IKeyManager : public IInterface, public IIndexReadContext
{
public:
    // Linked; null detaches. The filter stays: keys of one layout share it.
    virtual void useKey(IKeyIndex *key) = 0;
    // Linked; null = none. Rows come out translated; the keyed fields must be the same in both layouts.
    virtual void useTranslator(const IDynamicTransform *translator) = 0;

    virtual void sealFilter() = 0;
    virtual void clearFilter() = 0;
    virtual StringBuffer &describeFilter(StringBuffer &out) const = 0;

    // False: before the first match. True: keeps a cursor just restored.
    virtual void rewind(bool resumed) = 0;
    // After rewind(false) and before nextMatch: on the way to the first match. What is done before and behind it
    // overlaps with the reads of memory.
    virtual void aim() = 0;
    // False at the end, and from then on. Of a top-level key: each entry whose range can hold a match.
    virtual bool nextMatch() = 0;
    // The current match and those behind it, as queryRow has them: as many as are at hand, but `most` at most. The
    // manager is at the last of them then. Valid until its next move.
    virtual KeyRows readRows(unsigned most) = 0;
    // The same from the next match on; none at the end.
    KeyRows nextRows(unsigned most) { return nextMatch() ? readRows(most) : KeyRows(); }
    // As that many calls of nextMatch. Returns how many of them were true.
    virtual uint64_t skipMatches(uint64_t count) = 0;
    // To the first match whose bytes at `offset` are at or above the value, compared as unsigned bytes. Never moves
    // back, and stays where it is when that row was not returned yet. A merger takes only its stepping offset.
    virtual bool skipTo(size32_t offset, size32_t length, const void *value) = 0;
    // Whether the rows that the filter allows have the order of their keyed bytes from there on.
    virtual bool isOrderedFrom(size32_t offset) = 0;
    // Valid until the next move. The last 8 bytes are the file position, big-endian; the size counts them.
    virtual const byte *queryRow() const = 0;
    virtual size32_t queryRowSize() const = 0;
    // The keyed bytes of that row, without making the rest. Valid until the next move.
    virtual const byte *queryKey() = 0;
    virtual uint64_t queryFilePosition() const = 0; // of a top-level key: the part number
    // Of a top-level key that is not fully sorted: the part that the filter selects, from 1; 0 = any.
    virtual unsigned selectedPartition() = 0;

    // Whatever the position, which is undefined afterwards: rewind(false) before reading. Exact up to the limit, else
    // some larger number. Reads no rows unless payload fields are filtered.
    virtual uint64_t countMatches(uint64_t limit = (uint64_t)-1) = 0;
    // Matches with the current row's first fields, also those before it. Keeps the position.
    virtual uint64_t countGroup(unsigned numFields) = 0;
    // To the first match with other values in these fields. False: none.
    virtual bool nextGroup(unsigned numFields) = 0;

    // Tells the logger now what was counted. Else it may come to know at the end.
    virtual void noteCounts() = 0;

    virtual unsigned numCursors() const = 0;
    // The place behind the last row returned, for any process that opens an identical file. After restoreCursor,
    // rewind(true) and nextMatch comes the row behind it.
    virtual void saveCursor(MemoryBuffer &out) const = 0;
    virtual void restoreCursor(MemoryBuffer &in) = 0;

    // Valid until dropBlobs, useKey or release; id 0 is empty. The logger may be null.
    virtual const byte *fetchBlob(uint64_t id, size32_t &size, const IContextLogger *logger) = 0;
    virtual void dropBlobs() = 0;
};

// `record` is the layout that the query expects and numbers the filtered fields; it and the logger outlive the manager.
// The key may be null, and set by useKey. Only when `notBlind` may key values appear in warnings.
IKeyManager *createLocalKeyManager(const RtlRecord &record, IKeyIndex *key, const IContextLogger *logger,
                                   bool newFilters, bool notBlind);
// Rows of all keys in order of their keyed bytes from `stepOffset` on, equal ones by sub-file, then by their place in
// the file. Skips null entries; needs at least one key.
IKeyManager *createKeyMerger(const RtlRecord &record, IKeyIndexSet *keys, unsigned stepOffset,
                             const IContextLogger *logger, bool newFilters, bool notBlind);
IKeyManager *createSingleKeyMerger(const RtlRecord &record, IKeyIndex *key, unsigned stepOffset,
                                   const IContextLogger *logger, bool newFilters, bool notBlind);
