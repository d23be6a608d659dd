/*
 * Provides the memory into which rows are built: from an allocator, in a fixed buffer or at the
 * end of a MemoryBuffer. Callers ask for room and write through the returned pointer, which may
 * differ after each request. Where there is a `finish`, it gets the real size of the row and ends
 * it.
 */
#include "platform/runtime/rowbuilder.h"
#include "platform/core/buffer.h"
#include "platform/runtime/basics.h"
#include "platform/runtime/meta.h"

void rtlThrowFieldOverflow(size32_t required, size32_t capacity, const char *fieldName)
{
    throwErrorf(RtlErrFieldOverflow, "Field '%s' needs %u bytes but the row holds %u", fieldName ? fieldName : "",
                required, capacity);
}

// ---- Rows of an allocator --------------------------------------------------------------------------------------

byte *RtlDynamicRowBuilder::ensureCapacity(size32_t required, const char *)
{
    if (!self)
        self = create(required);
    // `create` has set `known`, so a new row grows only if it got less than required.
    if (required > known)
        self = static_cast<byte *>(allocator->growRow(self, known, required, known));
    return self;
}

const void *RtlDynamicRowBuilder::finish(size32_t size)
{
    byte *built = row();
    if (size > known)
        rtlThrowFieldOverflow(size, known, "row");
    try {
        const void *finished = allocator->finalizeRow(built, size, known);
        // The caller owns the row now, so `clear` must not discard it.
        self = nullptr;
        return finished;
    } catch (...) {
        // The row is complete, so `destruct` can release its children.
        allocator->queryOutputMeta()->destruct(built);
        clear();
        throw;
    }
}

// ---- Rows in buffers -------------------------------------------------------------------------------------------

byte *RtlFixedRowBuilder::ensureCapacity(size32_t required, const char *fieldName)
{
    if (required > known)
        rtlThrowFieldOverflow(required, known, fieldName);
    return row();
}

RtlBufferRowBuilder::RtlBufferRowBuilder(MemoryBuffer &out, IEngineRowAllocator *children)
    : out(out), start(out.length()), children(children)
{
}

byte *RtlBufferRowBuilder::createSelf() { return ensureCapacity(1, nullptr); }

byte *RtlBufferRowBuilder::ensureCapacity(size32_t required, const char *)
{
    // With `start` 100, length 110 and 25 bytes required, 15 are reserved.
    size32_t used = out.length() - start;
    if (required > used)
        out.reserve(required - used);
    known = out.length() - start;
    // The buffer may have been moved.
    return self = const_cast<byte *>(out.toByteArray()) + start;
}

void RtlBufferRowBuilder::finish(size32_t size)
{
    // `start` stays where it is, so the next row needs a new builder.
    out.setLength(start + size);
    self = nullptr;
    known = 0;
}
