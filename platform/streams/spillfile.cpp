/*
 * Stores each entry as a flag byte, 1 for a row or 0 for null, followed by the serialized row if
 * there is one. Readers decode with the file's own allocator and deserializer, so it must outlive
 * them.
 */
#include "platform/streams/spillfile.h"
#include "platform/core/buffer.h"
#include "platform/runtime/codecontext.h"
#include "platform/runtime/rowbuilder.h"

SpillFile::SpillFile(IOutputMetaData *format, ICodeContext *context, const char *directory, unsigned activityId)
    : directory(directory), allocator(context->getRowAllocator(format, activityId)),
      serializer(allocator->createDiskSerializer(context)), deserializer(allocator->createDiskDeserializer(context))
{
}

void SpillFile::write(const void *const *first, const void *const *last)
{
    constexpr size32_t blockSize = 0x100000;
    if (!file)
        file.take(createUnlinkedFile(directory.get()));
    // Only this copy advances while blocks are written. If the second block fails, `end` is
    // unchanged and the next call overwrites the first.
    offset_t written = end;
    MemoryBuffer block;
    CVundDemoRowSerializer target(block);
    auto writeBlock = [&] {
        file->write(written, block.length(), block.toByteArray());
        written += block.length();
        block.clear();
    };
    for (; first != last; ++first) {
        block.append(byte(*first != nullptr));
        if (*first)
            serializer->serialize(target, static_cast<const byte *>(*first));
        // Checked only after a whole entry, so a block can exceed the limit by part of a row.
        if (block.length() >= blockSize)
            writeBlock();
    }
    writeBlock();
    end = written;
}

void SpillFile::clear()
{
    file.clear();
    end = 0;
}

const void *SpillFile::Reader::next()
{
    byte isRow;
    source.read(sizeof(isRow), &isRow);
    // A stored null looks like this too, so only isAtEnd() tells the end.
    if (!isRow)
        return nullptr;
    RtlDynamicRowBuilder builder(file.allocator.get());
    return builder.finish(file.deserializer->deserialize(builder, source));
}
