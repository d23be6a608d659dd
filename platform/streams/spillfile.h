#pragma once

#include "platform/core/text.h"
#include "platform/io/stream.h"
#include "platform/runtime/allocator.h"
#include "platform/runtime/meta.h"
#include "platform/runtime/serialize.h"

struct ICodeContext;

/// Keeps rows that had to leave the memory in a temporary file, one after another. Null is a valid entry.
class SpillFile
{
public:
    /// `context` provides the allocator for rows that are read back. The file is only created for the first rows.
    SpillFile(IOutputMetaData *format, ICodeContext *context, const char *directory, unsigned activityId);

    /// Appends these entries. If it throws, the file is as before.
    void write(const void *const *first, const void *const *last);
    void clear(); // nobody may read it any more
    offset_t size() const { return end; }
    size32_t memoryOf(const void *row) const { return allocator->queryOutputMeta()->getRecordSize(row); }

    /// Reads the entries between two places, each of which was the size of the file at some time. Other threads may
    /// append entries meanwhile.
    class Reader
    {
    public:
        Reader(const SpillFile &file, offset_t from, offset_t to)
            : file(file), stream(createFileSerialStream(file.file.get(), from, to - from)), source(stream.get())
        {
        }
        bool isAtEnd() { return source.eos(); }
        [[nodiscard]] const void *next();
        offset_t tell() const { return stream->tell(); }
        void reset(offset_t from, offset_t to) { stream->reset(from, to); }

    private:
        const SpillFile &file;
        const Owned<ISerialInputStream> stream;
        CStreamRowSource source;
    };

private:
    const StringAttr directory;
    const Owned<IEngineRowAllocator> allocator;
    const Owned<IOutputRowSerializer> serializer;
    const Owned<IOutputRowDeserializer> deserializer;
    Owned<IFileIO> file;
    offset_t end = 0;
};
