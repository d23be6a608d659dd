#pragma once

// Index files of random rows, and the same rows for a plain loop.

#include "platform/core/error.h"
#include "platform/core/text.h"
#include "platform/index/keybuilder.h"
#include "platform/index/keycache.h"
#include "platform/index/keyindex.h"
#include "platform/io/file.h"
#include "platform/io/stream.h"
#include "platform/runtime/record.h"
#include "platform/tree/tree.h"
#include "tests/kit/directory.h"
#include "tests/kit/errors.h"
#include <algorithm>
#include <filesystem>
#include <functional>
#include <gtest/gtest.h>
#include <random>
#include <string>

// A file that opens on first use, as the engine's are.
class DelayedFile : public CInterfaceOf<IDelayedFile>
{
public:
    explicit DelayedFile(const std::string &path) : file(createFileObject(path.c_str())) {}
    IMappedFile *getMappedFile() override { return file->openMapped(); }
    IFileIO *getFileIO() override { return file->open(IFOread); }

private:
    Owned<IFile> file;
};

struct BuildOptions
{
    unsigned nodeSize = 4096;
    const char *compression = nullptr;
    IHVundIndexWriteArg *helper = nullptr;
    bool checkOrder = true;
};

inline IKeyBuilder *createBuilder(const std::string &path, size32_t keyedSize, unsigned flags,
                                  const BuildOptions &options = {}, size32_t maxRowSize = 32767)
{
    Owned<IFile> file(createFileObject(path.c_str()));
    Owned<IFileIO> io(file->open(IFOcreate));
    Owned<IFileIOStream> buffered(createBufferedIOStream(io.get()));
    Owned<IFileIOStream> stream(createNoSeekIOStream(buffered.get()));
    return createKeyBuilder(stream.get(), flags, maxRowSize, options.nodeSize, keyedSize, 0, options.helper,
                            options.compression, options.checkOrder, false);
}

// Whole rows of a layout that ends in the file position, sorted by their keyed bytes.
class TestRows
{
public:
    explicit TestRows(const char *layout) : meta(createRecordMeta(layout)), record(*meta->queryTypeInfo())
    {
        keyedSize = record.queryField(record.countKeyedFields()).delta;
    }
    void sort()
    {
        std::stable_sort(rows.begin(), rows.end(), [this](const std::string &left, const std::string &right) {
            return left.compare(0, keyedSize, right, 0, keyedSize) < 0;
        });
    }
    static uint64_t positionOf(const std::string &row)
    {
        uint64_t position;
        memcpy(&position, row.data() + row.size() - 8, 8);
        return __builtin_bswap64(position);
    }
    void build(const std::string &path, const BuildOptions &options = {}) const
    {
        Owned<IKeyBuilder> builder(
            createBuilder(path, keyedSize, record.getFixedSize() ? 0u : unsigned(KBFvariablesize), options));
        for (const std::string &row : rows)
            builder->addRow(row.data(), positionOf(row), size32_t(row.size() - 8));
        Owned<IPropertyTree> metadata(createPTree("metadata"));
        metadata->writeText("_record_OXT", record.queryLayout());
        builder->finish(metadata.get(), nullptr, 0, 0);
    }

    Owned<IOutputMetaData> meta;
    const RtlRecord &record;
    size32_t keyedSize;
    std::vector<std::string> rows;
};

inline std::string asRow(const IKeyManager &manager)
{
    return {reinterpret_cast<const char *>(manager.queryRow()), manager.queryRowSize()};
}

inline IKeyIndex *openKey(const std::string &path, unsigned fileIdx = NotFound, bool isTopLevel = false)
{
    static std::atomic<unsigned> version{0}; // each a new one
    Owned<IDelayedFile> file(new DelayedFile(path));
    return createKeyIndex(path.c_str(), ++version, file.get(), fileIdx, isTopLevel, 0);
}
