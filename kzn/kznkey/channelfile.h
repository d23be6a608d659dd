#pragma once

#include "kzn/kznfile/directreader.h"
#include "kzn/kznfile/fileioarray.h"

#include <atomic>
#include <memory>
#include <vector>

/// The parts of a flat file that a channel has, one after another, and their image if it is in memory. Positions count
/// through all these parts.
class ChannelFile final : public CInterface
{
public:
    struct Part
    {
        offset_t start;
        offset_t length;
        offset_t base;   // where it begins in the logical file, or in its subfile
        unsigned number; // position in the array of all parts
        unsigned subFile;
        offset_t end() const { return start + length; }
    };

    explicit ChannelFile(IFileIOArray *files); // null if there are no parts

    const std::vector<Part> &queryParts() const { return parts; }
    offset_t size() const { return parts.empty() ? 0 : parts.back().end(); }
    const Part &findPart(offset_t pos) const; // returns the last part that begins at or before this position
    uint64_t toFilePosition(offset_t pos) const;
    uint64_t toLocalPosition(offset_t pos) const;
    [[nodiscard]] IFileIO *getFile(const Part &part) const; // new reference
    const char *queryLogicalName(const Part &part) const { return files->queryLogicalFilename(part.number); }

    /// Reads the parts into memory, unless that was done before. Throws error 1412 if it is not possible.
    void loadImage();
    /// Returns null if the parts are not in memory.
    const byte *queryImage() const { return image.load(std::memory_order_acquire); }

private:
    struct Free
    {
        void operator()(void *block) const { free(block); }
    };

    const Linked<IFileIOArray> files;
    std::vector<Part> parts;
    Mutex loading;
    std::unique_ptr<byte, Free> bytes GUARDED_BY(loading);
    std::atomic<const byte *> image{nullptr}; // points to `bytes` when everything was read
};

/// Reads some of the parts, beginning at `pos`.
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

    unsigned querySubFile() const { return file->queryParts()[current].subFile; } // not allowed at the end

protected:
    const Linked<const ChannelFile> file;
    size_t current = 0; // index of the current part; `end` if nothing is left
    const size_t end;
};

/// Returns a new reference. It reads the parts from `first` up to, but not including, `end`. `pos` has to be in one of
/// them, or at the end of the last one.
[[nodiscard]] ChannelStream *createChannelStream(const ChannelFile &file, size_t first, size_t end, offset_t pos);
