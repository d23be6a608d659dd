#pragma once

#include "platform/core/buffer.h"
#include "platform/runtime/meta.h"
#include "platform/runtime/rowbuilder.h"
#include "platform/runtime/serialize.h"

class IMessagePacker;

// The rows of an agent's reply stand back to back. Those of a fixed size are their bytes; variable ones, and those that
// cannot be sent as their bytes, follow a u32 length. Ends of groups are not marked.

/// In its serialised form, behind its length. Answers the length.
size32_t serializeRow(IOutputRowSerializer &serializer, IMessagePacker &output, const void *row);
/// A finished row, which stays the caller's. The serializer is null unless the format needs one, as in the next.
size32_t writeRow(IOutputRowSerializer *serializer, IMessagePacker &output, const CachedOutputMetaData &meta,
                  const void *row);

/// Builds the rows of a reply, one after another. Those of a fixed size are built where they are sent from, variable
/// ones in a buffer that all of them share, and those that need the serializer in the allocator's memory.
class OptimizedRowBuilder final : public RtlDynamicRowBuilder
{
public:
    /// All is borrowed. The allocator is null without a serializer.
    OptimizedRowBuilder(IEngineRowAllocator *allocator, const CachedOutputMetaData &meta, IMessagePacker &output,
                        IOutputRowSerializer *serializer)
        : RtlDynamicRowBuilder(allocator), meta(meta), output(output), serializer(serializer)
    {
    }
    ~OptimizedRowBuilder() { forget(); }

    byte *createSelf() override;
    byte *ensureCapacity(size32_t required, const char *fieldName) override;
    void reportMissingRow() const override;

    /// Commits the row at the size that its transform gave, and is ready for the next one. Size 0 is no row, unless
    /// `outputIfEmpty`. Answers the bytes of the row that were written.
    size32_t writeToOutput(size32_t size, bool outputIfEmpty);

private:
    void forget();
    byte *growBuffer(size32_t required);

    const CachedOutputMetaData &meta;
    IMessagePacker &output;
    IOutputRowSerializer *const serializer;
    MemoryBuffer buffer; // its length is the room for a row
};
