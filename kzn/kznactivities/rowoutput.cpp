#include "kzn/kznactivities/rowoutput.h"

#include "platform/rowmem/row.h"
#include "platform/runtime/rowtargets.h"
#include "platform/udp/messagepacker.h"

size32_t serializeRow(IOutputRowSerializer &serializer, IMessagePacker &output, const void *row)
{
    const auto *from = static_cast<const byte *>(row);
    CSizingSerializer sizer;
    serializer.serialize(sizer, from);
    const size32_t serializedLength = sizer.size();
    void *room = output.getBuffer(serializedLength, true);
    CRawSerializer memSerializer(serializedLength, room);
    serializer.serialize(memSerializer, from);
    REQUIRE(memSerializer.size() == serializedLength);
    output.putBuffer(room, serializedLength, true);
    return serializedLength;
}

static size32_t copyRow(IMessagePacker &output, const void *row, size32_t size, bool variable)
{
    void *room = output.getBuffer(size, variable);
    memcpy(room, row, size);
    output.putBuffer(room, size, variable);
    return size;
}

size32_t writeRow(IOutputRowSerializer *serializer, IMessagePacker &output, const CachedOutputMetaData &meta,
                  const void *row)
{
    if (serializer)
        return serializeRow(*serializer, output, row);
    return copyRow(output, row, meta.getRecordSize(row), !meta.isFixedSize());
}

byte *OptimizedRowBuilder::createSelf()
{
    if (serializer)
        return RtlDynamicRowBuilder::createSelf();
    if (!meta.isFixedSize())
        return growBuffer(meta.getInitialSize());
    known = meta.getFixedSize();
    return static_cast<byte *>(output.getBuffer(known, false));
}

byte *OptimizedRowBuilder::ensureCapacity(size32_t required, const char *fieldName)
{
    if (serializer)
        return RtlDynamicRowBuilder::ensureCapacity(required, fieldName);
    if (!meta.isFixedSize())
        return self = growBuffer(required);
    if (required > meta.getFixedSize())
        rtlThrowFieldOverflow(required, meta.getFixedSize(), fieldName);
    return row();
}

byte *OptimizedRowBuilder::growBuffer(size32_t required)
{
    constexpr size32_t usual = 256;
    const size32_t before = buffer.length();
    if (required >= before)
        buffer.reserve(std::max({required, before * 2, usual}) - before);
    known = buffer.length();
    return const_cast<byte *>(buffer.toByteArray());
}

void OptimizedRowBuilder::reportMissingRow() const
{
    constexpr int missingRow = 1000;
    throwError(MSGAUD_user, missingRow, "OptimizedRowBuilder::row() is NULL");
}

/// Drops a row that was not committed. If it was built in place, the next row uses the same room.
void OptimizedRowBuilder::forget()
{
    if (serializer)
        clear();
    else
        self = nullptr;
}

size32_t OptimizedRowBuilder::writeToOutput(size32_t size, bool outputIfEmpty)
{
    if (!size && !outputIfEmpty) {
        forget();
        return 0;
    }
    if (serializer) {
        quirnmem::OwnedRow built(finish(size));
        return serializeRow(*serializer, output, built.get());
    }
    const byte *built = row();
    if (meta.isFixedSize()) {
        output.putBuffer(built, size, false);
    } else {
        if (size > known)
            rtlThrowFieldOverflow(size, known, "row");
        copyRow(output, built, size, true);
    }
    forget();
    return size;
}
