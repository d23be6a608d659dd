// Writes index files, front to back: the target need not be able to seek.
#pragma once

#include "platform/core/refcount.h"
#include "platform/core/types.h"

class IFileIOStream;
class IKeyIndexSet;
class IPropertyTree;
enum StatisticKind : uint16_t;
struct IHVundIndexWriteArg;

enum KeyBuildFlags : unsigned // recorded in the file; 0x04 and 0x20 are always given and mean nothing
{
    KBFnoseek = 0x01,
    KBFrowcompress = 0x08,
    KBFvariablesize = 0x10,
    KBFleafcompress = 0x40,
    KBFtrailer = 0x80
};

class IKeyBuilder : public IInterface // released without `finish`, it leaves no usable file
{
public:
    // In key order; equal keys keep their order. The size does not count the file position.
    virtual void addRow(const void *row, uint64_t filePosition, size32_t size) = 0;
    virtual uint64_t createBlob(size32_t size, const void *data) = 0; // its id; 0 for size 0
    // Once. Flushes the stream and does not close it. The metadata may be null; fileCrc is the CRC-32 of the file.
    virtual void finish(IPropertyTree *metadata, unsigned *fileCrc, size32_t largestRow, unsigned reserved) = 0;
    // StNumDuplicateKeys; nodes written: StNumLeafCacheAdds, StNumNodeCacheAdds, StNumBlobCacheAdds;
    // StSizeOffsetBranches, StSizeBranchMemory, StSizeLeafMemory. Else 0.
    virtual uint64_t queryStatistic(StatisticKind kind) const = 0;
};

// keyedSize NotFound: the whole record, which then has a fixed size. nodeSize: 4096 to 65536, a power of two.
// compression: null, "", "lz4", "lz4hc" or "none". The helper, which may be null, gives the layout and the bloom
// filters.
IKeyBuilder *createKeyBuilder(IFileIOStream *out, unsigned flags, unsigned maxRecordSize, unsigned nodeSize,
                              unsigned keyedSize, unsigned reserved, IHVundIndexWriteArg *helper,
                              const char *compression, bool checkOrder, bool isTopLevelKey);

// The last file of a distributed index: tells which of the parts, numbered from 1, can hold a key. partitionFields 0:
// the parts hold ascending ranges. Else keyPartition chose the part of each row by that many leading fields.
void buildTopLevelKey(IFileIOStream *out, IKeyIndexSet *parts, unsigned partitionFields);
// From 1 to numParts, by the leading keyed bytes.
unsigned keyPartition(const void *row, size32_t length, unsigned numParts);
