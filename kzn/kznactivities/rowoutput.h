#pragma once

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

/// Builds the rows of a reply, one after another. Those of a fixed size are built where they are sent from, the others
/// in the allocator's memory.
class OptimizedRowBuilder final : public RtlDynamicRowBuilder
{
public:
    /// All is borrowed.
    OptimizedRowBuilder(IEngineRowAllocator *allocator, const CachedOutputMetaData &meta, IMessagePacker &output,
                        IOutputRowSerializer *serializer)
        : RtlDynamicRowBuilder(allocator), meta(meta), output(output), serializer(serializer),
          isInPlace(!serializer && meta.isFixedSize())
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

    const CachedOutputMetaData &meta;
    IMessagePacker &output;
    IOutputRowSerializer *const serializer;
    const bool isInPlace;
};
