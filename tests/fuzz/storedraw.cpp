// Stored rows as a client or another node sends them.

#include "platform/core/buffer.h"
#include "platform/io/stream.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/rawrows.h"
#include "platform/runtime/record.h"
#include "platform/runtime/rowbuilder.h"
#include "platform/runtime/serialize.h"
#include "platform/runtime/transform.h"
#include "tests/fuzz/rows.h"

using quirnmem::OwnedRow;

int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    // Built on the first call and kept for later ones, so an input must leave no row behind in
    // them; mustBeFree checks that at the end.
    static Rows rows;
    static Owned<IOutputMetaData> meta(createRecordMeta(fuzzedLayout));
    static Owned<IEngineRowAllocator> allocator(rows.getAllocator(meta.get()));
    static Owned<IOutputRowDeserializer> deserializer(allocator->createDiskDeserializer(nullptr));
    static Owned<IOutputRowSerializer> serializer(allocator->createDiskSerializer(nullptr));

    MemoryBuffer bytes(size, data), written;
    Owned<ISerialInputStream> stream(createBufferSerialStream(bytes));
    CStreamRowSource source(stream.get());
    CVundDemoRowSerializer target(written);
    bool whole = reads([&] {
        while (!source.eos()) {
            RtlDynamicRowBuilder builder(allocator.get());
            size32_t length = deserializer->deserialize(builder, source);
            OwnedRow row(builder.finish(length));
            useRow(*meta, row.get());
            serializer->serialize(target, static_cast<const byte *>(row.get()));
        }
    });
    // Compared only after a full pass, as a refusal leaves written incomplete. Equality with the
    // input means that the deserializer may not take two encodings for the same row.
    if (whole)
        MUST_HOLD(asText(written.toByteArray(), written.length()) == asText(data, size));
    rows.mustBeFree();

    // The same bytes in place, as generated code reads them.
    IOutputMetaData *stored = rtlDiskForm(meta.get());
    // getRecordSize is given no limit, so the loop below runs only on bytes that this check has
    // found to be whole rows.
    bool areRows = rtlFormatOfWholeRows(queryXmlTransformer(meta.get()), size32_t(size), data);
    // This holds one way only: the check may pass bytes that the deserializer refused, but not the
    // reverse.
    MUST_HOLD(areRows || !whole);
    while (areRows && size) {
        useRow(*stored, data);
        size32_t length = stored->getRecordSize(data);
        data += length;
        // size is unsigned, so the lengths have to add up to it exactly for the loop to end.
        size -= length;
    }
    return 0;
}
