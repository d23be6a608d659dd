#pragma once

#include "platform/core/buffer.h"
#include "platform/runtime/meta.h"
#include "platform/runtime/rowbuilder.h"
#include "platform/runtime/serialize.h"

class IMessagePacker;

// The rows of an agent's reply follow each other without gaps. Rows of a fixed size are sent as they are in memory.
// Rows of variable size, and rows that need a serializer, follow their length, a u32. Ends of groups are not marked.

/// Writes the length of the row and the row in its serialized form. Returns the length.
size32_t serializeRow(IOutputRowSerializer &serializer, IMessagePacker &output, const void *row);
/// Writes a finished row, which the caller keeps. Here and in the next class, the serializer is null unless the format
/// needs one.
size32_t writeRow(IOutputRowSerializer *serializer, IMessagePacker &output, const CachedOutputMetaData &meta,
                  const void *row);

/// Builds the rows of a reply, one after another. Rows of a fixed size are built directly in the reply, and rows of
/// variable size in a buffer that all of them share. Rows that need the serializer are built in memory from the
/// allocator.
class OptimizedRowBuilder final : public RtlDynamicRowBuilder
{
public:
    /// Borrows all arguments. The allocator is null if there is no serializer.
    OptimizedRowBuilder(IEngineRowAllocator *allocator, const CachedOutputMetaData &meta, IMessagePacker &output,
                        IOutputRowSerializer *serializer)
        : RtlDynamicRowBuilder(allocator), meta(meta), output(output), serializer(serializer)
    {
    }
    ~OptimizedRowBuilder() { forget(); }

    byte *createSelf() override;
    byte *ensureCapacity(size32_t required, const char *fieldName) override;
    void reportMissingRow() const override;

    /// Adds the row to the reply, with the size that its transform has returned, and gets ready for the next row. If
    /// the size is 0, there is no row, unless `outputIfEmpty` is set. Returns the number of bytes written for the row.
    size32_t writeToOutput(size32_t size, bool outputIfEmpty);

private:
    void forget();
    byte *growBuffer(size32_t required);

    const CachedOutputMetaData &meta;
    IMessagePacker &output;
    IOutputRowSerializer *const serializer;
    MemoryBuffer buffer; // its length is the room for a row
};
