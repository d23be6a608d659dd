#pragma once

#include "kzn/kznfile/directreader.h"
#include "kzn/kznfile/fileioarray.h"

#include <atomic>
#include <memory>
#include <vector>

/// The parts of a flat file that a channel holds, one after another, and their image when it is in memory. Positions
/// count through these parts.
class ChannelFile final : public CInterface
{
public:
    struct Part
    {
        offset_t start;
        offset_t length;
        offset_t base;   // where it begins in the logical file, or in its sub file
        unsigned number; // in the array of all parts
        unsigned subFile;
        offset_t end() const { return start + length; }
    };

    explicit ChannelFile(IFileIOArray *files); // null: no parts

    const std::vector<Part> &queryParts() const { return parts; }
    offset_t size() const { return parts.empty() ? 0 : parts.back().end(); }
    const Part &findPart(offset_t pos) const; // the last one that begins there or before
    uint64_t toFilePosition(offset_t pos) const;
    uint64_t toLocalPosition(offset_t pos) const;
    [[nodiscard]] IFileIO *getFile(const Part &part) const; // new reference
    const char *queryLogicalName(const Part &part) const { return files->queryLogicalFilename(part.number); }

    void loadImage();                                                                // once; 1412 when it cannot be
    const byte *queryImage() const { return image.load(std::memory_order_acquire); } // null: not in memory

private:
    struct Free
    {
        void operator()(void *block) const { free(block); }
    };

    const Linked<IFileIOArray> files;
    std::vector<Part> parts;
    Mutex loading;
    std::unique_ptr<byte, Free> bytes GUARDED_BY(loading);
    std::atomic<const byte *> image{nullptr}; // `bytes`, once all is there
};

/// Reads some of the parts, from `pos` on.
class ChannelStream : public CInterfaceOf<IDirectStreamReader>
{
public:
    ChannelStream(const ChannelFile &file, size_t end) : file(&file), end(end) {}

    size_t read(size_t length, void *data) override;
    void get(size32_t length, void *data) override;
    void reset(offset_t pos, offset_t fileLength) override;
    unsigned queryFilePart() const override;
    uint64_t makeFilePosition(offset_t pos) const override { return file->toFilePosition(pos); }
    uint64_t makeFilePositionLocal(offset_t pos) const override { return file->toLocalPosition(pos); }
    const char *queryLogicalFilename(offset_t pos) const override
    {
        return file->queryLogicalName(file->findPart(pos));
    }

    unsigned querySubFile() const { return file->queryParts()[current].subFile; } // not at the end

protected:
    const Linked<const ChannelFile> file;
    size_t current = 0; // part; `end` when there is nothing left
    const size_t end;
};

/// New. Parts from `first` up to but without `end`; `pos` lies in them or is the end of the last one.
[[nodiscard]] ChannelStream *createChannelStream(const ChannelFile &file, size_t first, size_t end, offset_t pos);
