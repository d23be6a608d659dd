// An index file as the engine holds it. The first use opens it, and the key store keeps it for later users.
#pragma once

#include "platform/index/keyfile.h"
#include "platform/index/toplevel.h"
#include <functional>

namespace keyfile {

class OpenKey : public CInterfaceOf<IKeyIndex, SharedRefCount>
{
public:
    OpenKey(const char *name, unsigned crc, IDelayedFile *delayed, IFileIO *file, unsigned fileIdx, bool isTopLevelKey,
            size32_t blockedReadSize);
    ~OpenKey() override;
    void beforeDispose() override;

    const char *queryFileName() const override { return name.c_str(); }
    unsigned queryFileIdx() const override { return fileIdx; }
    bool isTopLevelKey() const override { return isTop; }
    bool isLeftAlone() const override { return delayed && delayed->isLeftAlone(); }
    bool isFullySorted() const override { return !numPartitions(); }
    unsigned numPartitions() const override { return file().tail.partitions; }
    uint64_t numRows() const override { return file().tail.rows; }
    size32_t keyedSize() const override { return file().tail.keyedSize; }
    unsigned nodeSize() const override { return file().nodeSize(); }
    IPropertyTree *getMetadata() const override { return file().getMetadata(); }
    bool preloadNode(offset_t pos, NodeType type) override;

    KeyFile &file() const; // opens the file if nobody has
    KeyFile *queryOpenFile() const { return opened.query(); }
    const TopLevelRanges &topLevelRanges() const;

private:
    KeyFile *open() const;

    const std::string name;
    const unsigned crc, fileIdx;
    const bool isTop;
    const size32_t blockedReadSize;
    const Linked<IDelayedFile> delayed;
    const Linked<IFileIO> plain;
    mutable Singleton<KeyFile> opened;
    mutable Singleton<TopLevelRanges> ranges;
};

// Every IKeyIndex is an OpenKey.
inline OpenKey *openKeyOf(IKeyIndex *key) { return static_cast<OpenKey *>(key); }
// Visits every one that exists. It cannot go away while it is visited.
void forEachOpenKey(const std::function<void(OpenKey &)> &visit);

} // namespace keyfile
