#include "kzn/kznactivities/keyedjoin.h"

#include "platform/runtime/kinds.h"
#include "platform/runtime/rowtargets.h"

bool isEveryMatchOutput(VundActivityKind kind, IHVundKeyedJoinArg &helper)
{
    constexpr unsigned dropping = JFexclude | JFtransformMaySkip | JFfetchMayFilter;
    return kind == VAKkeyedjoin && !(helper.getJoinFlags() & dropping) && !helper.getAtMostLimit() &&
           !helper.getKeepLimit() && !helper.getMatchAbortLimit();
}

JoinFieldsWriter::JoinFieldsWriter(IMessagePacker &output, AgentCodeContext &context, IOutputMetaData *fields,
                                   unsigned activityId)
    : output(output), meta(&rtlNeedMeta(fields)),
      isBuiltInPlace(meta.isFixedSize() && !(meta.getMetaFlags() & MDFneedserializedisk))
{
    if (!(meta.getMetaFlags() & MDFneedserializedisk))
        return;
    allocator.take(context.getRowAllocator(fields, activityId));
    serializer.take(fields->createDiskSerializer(&context, activityId));
}

byte *JoinFieldsWriter::begin(const KeyedJoinHeader &header, size32_t room)
{
    auto *place = static_cast<byte *>(output.getBuffer(unsigned(sizeof(header)) + room, true));
    memcpy(place, &header, sizeof(header));
    return place;
}

void JoinFieldsWriter::writeHeader(const KeyedJoinHeader &header) { commit(begin(header, 0), 0); }

void JoinFieldsWriter::writeFields(const KeyedJoinHeader &header, const void *fields, size32_t size)
{
    byte *room = begin(header, size);
    memcpy(room + sizeof(header), fields, size);
    commit(room, size);
}

void JoinFieldsWriter::serializeFields(const KeyedJoinHeader &header, const void *fields)
{
    CSizingSerializer sizer;
    serializer->serialize(sizer, static_cast<const byte *>(fields));
    byte *room = begin(header, sizer.size());
    CRawSerializer target(sizer.size(), room + sizeof(header));
    serializer->serialize(target, static_cast<const byte *>(fields));
    commit(room, target.size());
}
