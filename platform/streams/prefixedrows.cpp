/*
 * Adapts the wrapped format's own serializers, deserializers and prefetcher by putting an object
 * that handles the prefix around each. When a row is read, the prefix goes to the start of the
 * outer row, and the wrapped deserializer then fills the same row through a shifted builder.
 */
#include "platform/streams/prefixedrows.h"

CPrefixedOutputMeta::CPrefixedOutputMeta(size32_t offset, IOutputMetaData *wrapped) : offset(offset), wrapped(wrapped)
{
    IOutputMetaData *wrappedDiskForm = wrapped->querySerializedDiskMeta();
    // The new object repeats this check for the wrapped disk form, so the nesting ends at a format
    // that is its own disk form.
    if (wrappedDiskForm != wrapped)
        diskForm.take(new CPrefixedOutputMeta(offset, wrappedDiskForm));
}

// Hands the reference in `taken` to the new object. Null stays null, so the caller still sees that
// the wrapped format returned nothing.
template <class Prefixed, class Wrapped> static Prefixed *prefix(size32_t offset, Wrapped *taken)
{
    return taken ? new Prefixed(offset, taken) : nullptr;
}

IOutputRowSerializer *CPrefixedOutputMeta::createDiskSerializer(ICodeContext *context, unsigned activityId)
{
    return prefix<CPrefixedRowSerializer>(offset, wrapped->createDiskSerializer(context, activityId));
}

IOutputRowDeserializer *CPrefixedOutputMeta::createDiskDeserializer(ICodeContext *context, unsigned activityId)
{
    return prefix<CPrefixedRowDeserializer>(offset, wrapped->createDiskDeserializer(context, activityId));
}

IOutputRowSerializer *CPrefixedOutputMeta::createInternalSerializer(ICodeContext *context, unsigned activityId)
{
    return prefix<CPrefixedRowSerializer>(offset, wrapped->createInternalSerializer(context, activityId));
}

IOutputRowDeserializer *CPrefixedOutputMeta::createInternalDeserializer(ICodeContext *context, unsigned activityId)
{
    return prefix<CPrefixedRowDeserializer>(offset, wrapped->createInternalDeserializer(context, activityId));
}

ISourceRowPrefetcher *CPrefixedOutputMeta::createDiskPrefetcher()
{
    return prefix<CPrefixedRowPrefetcher>(offset, wrapped->createDiskPrefetcher());
}

size32_t CPrefixedRowDeserializer::deserialize(ARowBuilder &out, IRowDeserializerSource &in)
{
    in.read(offset, out.ensureCapacity(offset, "prefix"));
    CPrefixedRowBuilder rest(offset, out);
    // The wrapped size leaves out the prefix: with an offset of 8 and 20 wrapped bytes, the result
    // is 28.
    return offset + wrapped->deserialize(rest, in);
}
