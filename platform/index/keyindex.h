// Index files and their readers. An index is an immutable B+tree of rows, which are in the order of their keyed bytes.
// Each row ends with a file position.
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
    virtual uint64_t getVersion() const { return 0; }       // tells files apart that have had the same name
    virtual void noteDamage(const char * /*message*/) {}    // is called when a reader finds that it is damaged
    virtual bool isLeftAlone() const { return false; }      // see IKeyIndex
};

class IKeyIndex : public IInterface // an open index file, for any thread
{
public:
    virtual const char *queryFileName() const = 0;
    virtual unsigned queryFileIdx() const = 0; // as given to createKeyIndex; all ones: none
    virtual bool isTopLevelKey() const = 0;    // as given to createKeyIndex, so the file is not opened
    virtual bool isLeftAlone() const = 0;      // could not be read, while other machines have copies: ask them
    // Tells of a top-level key whether its parts hold ranges of keys. If not, keyPartition has chosen the part of each
    // row.
    virtual bool isFullySorted() const = 0;
    virtual unsigned numPartitions() const = 0; // 0 if it is fully sorted
    virtual uint64_t numRows() const = 0;
    virtual size32_t keyedSize() const = 0; // how many leading bytes of a row are its key
    virtual unsigned nodeSize() const = 0;
    [[nodiscard]] virtual IPropertyTree *getMetadata() const = 0; // new reference to a private copy
    // Reads a node into its cache. Returns false, and never throws, if no such node begins there, the cache is off, or
    // the node cannot be read.
    virtual bool preloadNode(offset_t pos, NodeType type) = 0;
};

class IKeyIndexSet : public IInterface // the keys of one part, one for each sub-file
{
public:
    virtual void append(IKeyIndex *key) = 0;                 // linked; null for a sub-file without this part
    virtual unsigned count() const = 0;                      // includes nulls
    virtual IKeyIndex *queryKey(unsigned subFile) const = 0; // borrowed, may be null; past the end: assertion error
};

class IKeyArray : public IInterface // the keys of a file, one set for each part
{
public:
    virtual void append(IKeyIndexSet *set) = 0; // linked; null for a part that the channel does not have
    virtual unsigned length() const = 0;
    virtual IKeyIndexSet *querySet(unsigned part) const = 0; // borrowed, may be null; past the end: null
};

IKeyIndexSet *createKeyIndexSet();
IKeyArray *createEmptyKeyArray();

// These return the same object to all who give the same name, `crc` and `isTopLevelKey`. The crc tells versions of a
// file apart and is not verified. A delayed file is opened and checked when it is first used, a plain one at once. If
// `blockedReadSize` is not 0, the file is read in aligned blocks of that size, which is quicker for files that are far
// away.
IKeyIndex *createKeyIndex(const char *name, unsigned crc, IDelayedFile *file, unsigned fileIdx, bool isTopLevelKey,
                          size32_t blockedReadSize);
IKeyIndex *createKeyIndex(const char *name, unsigned crc, IFileIO *file, unsigned fileIdx, bool isTopLevelKey,
                          size32_t blockedReadSize);
// Looks at the contents. Returns false if the file is missing or cannot be read.
bool isIndexFile(IFile *file);
bool isIndexFile(const char *path);

struct KeyRows // adjacent rows
{
    const byte *operator[](unsigned i) const { return first + startOf(i); }
    size32_t sizeOf(unsigned i) const { return size32_t(startOf(i + 1) - startOf(i)); }
    uint64_t positionOf(unsigned i) const // only if rows end with it: a translator may have put it into a field
    {
        uint64_t position;
        memcpy(&position, operator[](i + 1) - sizeof(position), sizeof(position));
        return __builtin_bswap64(position);
    }

    const byte *first = nullptr;
    unsigned count = 0;
    size32_t apart = 0;               // the size of each row, if `starts` is null
    bool areLast = false;             // it is known that no other rows follow
    const size32_t *starts = nullptr; // where each row begins, and where the last one ends

private:
    size_t startOf(unsigned i) const { return starts ? starts[i] : size_t(i) * apart; }
};

// Finds and counts the rows that match a filter. It is for one thread at a time.
//
// Call useKey, useTranslator, append for each condition, sealFilter and rewind in this order, and then read. useKey and
// rewind(false) can be called again with the same filter. To set another filter, begin with clearFilter and append.
class IKeyManager : public IInterface, public IIndexReadContext
{
public:
    // The key is linked; null detaches. The filter stays, so all keys have to have the same layout.
    virtual void useKey(IKeyIndex *key) = 0;
    // To read the keys of a set one after another, call this before the next `useKey`. It returns the number of the
    // first key, from `from` on, that may have matches, or the number of all keys. They must not be top-level keys.
    // Until useKey(nullptr) or clearFilter, all calls have to name the same set.
    virtual unsigned findNextKey(IKeyIndexSet &keys, unsigned from) = 0;
    // The translator is linked; null: rows are not translated. The keyed fields have to be the same in both layouts.
    virtual void useTranslator(const IDynamicTransform *translator) = 0;

    virtual void sealFilter() = 0;
    virtual void clearFilter() = 0;
    virtual StringBuffer &describeFilter(StringBuffer &out) const = 0;

    // Goes back to before the first match. With `resumed`, stays at the cursor that was just restored.
    virtual void rewind(bool resumed) = 0;
    // May be called between rewind(false) and nextMatch. It prefetches the first match, while the caller does something
    // else, such as the same for other managers.
    virtual void aim() = 0;
    // Returns false at the end, and from then on. The matches of a top-level key are the entries whose part can hold
    // one.
    virtual bool nextMatch() = 0;
    // Returns the current match and those after it, as queryRow has them: as many as can be had quickly, up to `most`.
    // Moves to the last of them. The rows are valid until the manager moves again.
    virtual KeyRows readRows(unsigned most) = 0;
    // Does the same from the next match on. Returns no rows at the end.
    KeyRows nextRows(unsigned most) { return nextMatch() ? readRows(most) : KeyRows(); }
    // Does the same as `count` calls of nextMatch. Returns how many matches there were.
    virtual uint64_t skipMatches(uint64_t count) = 0;
    // Moves to the next match whose bytes at `offset` are not below the value, compared as unsigned bytes. A merger
    // only takes its stepping offset.
    virtual bool skipTo(size32_t offset, size32_t length, const void *value) = 0;
    // Returns true if the matches are in the order of their keyed bytes from `offset` on.
    virtual bool isOrderedFrom(size32_t offset) = 0;
    // The current row is valid until the next move. Its last 8 bytes are the file position, big-endian, which the size
    // includes.
    virtual const byte *queryRow() const = 0;
    virtual size32_t queryRowSize() const = 0;
    // Returns the keyed bytes of the current row, which is cheaper than the whole row. Valid until the next move.
    virtual const byte *queryKey() = 0;
    virtual uint64_t queryFilePosition() const = 0; // of a top-level key this is the number of the part
    // For a top-level key that is not fully sorted, returns the part that the filter selects, from 1 on; 0: any part.
    virtual unsigned selectedPartition() = 0;

    // Counts all matches. The result is exact up to the limit; if there are more, it is some number above the limit.
    // Reads no rows unless there are conditions on the payload. Afterwards, call rewind(false) before you read.
    virtual uint64_t countMatches(uint64_t limit = (uint64_t)-1) = 0;
    // Counts the matches that have the same first fields as the current row, including those before it. Does not move.
    virtual uint64_t countGroup(unsigned numFields) = 0;
    // Moves to the first match that has other values in these fields. Returns false if there is none.
    virtual bool nextGroup(unsigned numFields) = 0;

    // Reports the counts to the logger now. Without this call, that may be left to the end.
    virtual void noteCounts() = 0;

    virtual unsigned numCursors() const = 0;
    // Saves the place after the last row that was returned. Any process that has a copy of the file can continue there:
    // call restoreCursor, rewind(true) and nextMatch.
    virtual void saveCursor(MemoryBuffer &out) const = 0;
    virtual void restoreCursor(MemoryBuffer &in) = 0;

    // The blob is valid until dropBlobs, useKey or the release of the manager. Id 0 is an empty blob. The logger may be
    // null.
    virtual const byte *fetchBlob(uint64_t id, size32_t &size, const IContextLogger *logger) = 0;
    virtual void dropBlobs() = 0;
};

// `record` is the layout that the query expects; conditions use its field numbers. It and the logger have to outlive
// the manager. The key may be null, and be set by useKey later. Key values appear in warnings only if `notBlind` is
// set.
IKeyManager *createLocalKeyManager(const RtlRecord &record, IKeyIndex *key, const IContextLogger *logger,
                                   bool newFilters, bool notBlind);
// Merges the rows of all keys in the order of their keyed bytes from `stepOffset` on. Rows that are equal there are in
// the order of their sub-files, and then of their places in the file. Needs at least one key, and skips null entries.
IKeyManager *createKeyMerger(const RtlRecord &record, IKeyIndexSet *keys, unsigned stepOffset,
                             const IContextLogger *logger, bool newFilters, bool notBlind);
IKeyManager *createSingleKeyMerger(const RtlRecord &record, IKeyIndex *key, unsigned stepOffset,
                                   const IContextLogger *logger, bool newFilters, bool notBlind);
