#pragma once

#include "kzn/kznactivities/codecontext.h"
#include "kzn/kznplan/keyedjoin.h"
#include "platform/core/buffer.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/fetch.h"
#include "platform/runtime/kinds.h"
#include "platform/runtime/meta.h"
#include "platform/runtime/rowbuilder.h"
#include "platform/udp/messagepacker.h"

// What the two halves of a keyed join on agents have in common: one finds keys, the other one fetches records.

/// Returns whether every match becomes a row of the output. If so, the limit for these rows can be checked where the
/// matches are found.
bool isEveryMatchOutput(VundActivityKind kind, IHVundKeyedJoinArg &helper);

/// Reads the rows that servers send with the entries.
class SentRows
{
public:
    explicit SentRows(IOutputMetaData *meta) : fixedSize(rtlNeedMeta(meta).getFixedSize()) {}
    /// Returns the next row, without copying it.
    const void *take(MemoryBuffer &entries) const
    {
        size32_t size = fixedSize;
        if (!size)
            entries.read(size);
        return entries.take(size);
    }

private:
    const size32_t fixedSize; // 0 if the rows follow their length, a u32
};

/// Writes a reply. It consists of headers. The header of a match is followed by the fields of the right side that the
/// join needs.
class JoinFieldsWriter
{
public:
    JoinFieldsWriter(IMessagePacker &output, AgentCodeContext &context, IOutputMetaData *fields, unsigned activityId);

    void writeHeader(const KeyedJoinHeader &header);
    /// `extract` builds the fields and returns their size.
    template <class Extract> void writeMatch(const KeyedJoinHeader &header, Extract extract)
    {
        if (isBuiltInPlace) {
            byte *room = begin(header, meta.getFixedSize());
            RtlFixedRowBuilder fields(room + sizeof(header), meta.getFixedSize());
            commit(room, extract(fields));
        } else if (!serializer) {
            scratch.clear();
            RtlBufferRowBuilder fields(scratch);
            fields.ensureCapacity(meta.getInitialSize(), nullptr);
            const size32_t size = extract(fields);
            writeFields(header, scratch.toByteArray(), size);
        } else {
            RtlDynamicRowBuilder fields(allocator.get());
            const size32_t size = extract(fields);
            serializeFields(header, quirnmem::OwnedRow(fields.finish(size)).get());
        }
    }

private:
    byte *begin(const KeyedJoinHeader &header, size32_t room);
    void commit(byte *room, size32_t size) { output.putBuffer(room, unsigned(sizeof(KeyedJoinHeader)) + size, true); }
    void writeFields(const KeyedJoinHeader &header, const void *fields, size32_t size);
    void serializeFields(const KeyedJoinHeader &header, const void *fields);

    IMessagePacker &output;
    const CachedOutputMetaData meta;
    const bool isBuiltInPlace;
    MemoryBuffer scratch; // for fields with a variable size
    /// For fields that own other rows; null if they are sent as they are in memory.
    Owned<IOutputRowSerializer> serializer;
    Owned<IEngineRowAllocator> allocator; // set if there is a serializer
};
