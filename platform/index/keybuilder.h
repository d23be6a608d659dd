// Writes index files from front to back, so the target does not have to be able to seek.
#pragma once

#include "platform/core/refcount.h"
#include "platform/core/types.h"

class IFileIOStream;
class IKeyIndexSet;
class IPropertyTree;
enum StatisticKind : uint16_t;
struct IHVundIndexWriteArg;

enum KeyBuildFlags : unsigned // stored in the file; 0x04 and 0x20 are always set and have no meaning
{
    KBFnoseek = 0x01,
    KBFrowcompress = 0x08,
    KBFvariablesize = 0x10,
    KBFleafcompress = 0x40,
    KBFtrailer = 0x80
};

class IKeyBuilder : public IInterface // leaves no usable file if it is released before `finish`
{
public:
    // Add the rows in the order of their keys. Rows with equal keys stay in the order in which they are added. The size
    // does not include the file position.
    virtual void addRow(const void *row, uint64_t filePosition, size32_t size) = 0;
    virtual uint64_t createBlob(size32_t size, const void *data) = 0; // returns its id, or 0 if it is empty
    // Call this once. It flushes the stream, but does not close it. The metadata may be null. `fileCrc` gets the CRC-32
    // of the file.
    virtual void finish(IPropertyTree *metadata, unsigned *fileCrc, size32_t largestRow, unsigned reserved) = 0;
    // Knows StNumDuplicateKeys, StSizeOffsetBranches, StSizeBranchMemory, StSizeLeafMemory, and as numbers of nodes
    // that were written StNumLeafCacheAdds, StNumNodeCacheAdds and StNumBlobCacheAdds. Returns 0 for all others.
    virtual uint64_t queryStatistic(StatisticKind kind) const = 0;
};

// `keyedSize` is NotFound if the key is the whole record, which has to have a fixed size then. `nodeSize` is a power of
// two from 4096 to 65536. `compression` is null, "", "lz4", "lz4hc" or "none". The helper tells the layout and the
// Bloom filters; it may be null.
IKeyBuilder *createKeyBuilder(IFileIOStream *out, unsigned flags, unsigned maxRecordSize, unsigned nodeSize,
                              unsigned keyedSize, unsigned reserved, IHVundIndexWriteArg *helper,
                              const char *compression, bool checkOrder, bool isTopLevelKey);

// Writes the last file of a distributed index. It tells which of the parts, numbered from 1, can hold a key. If
// `partitionFields` is 0, the parts hold ascending ranges of keys. Otherwise keyPartition has chosen the part of each
// row by that many leading fields.
void buildTopLevelKey(IFileIOStream *out, IKeyIndexSet *parts, unsigned partitionFields);
// Returns the part of a row, from 1 to `numParts`, which depends on its leading `length` bytes.
unsigned keyPartition(const void *row, size32_t length, unsigned numParts);
