/*
 * Bundles a row format with its allocator and disk serializer, so that one counted object serves a
 * row writer.
 */
#include "platform/runtime/allocator.h"
#include "platform/runtime/codecontext.h"
#include "platform/runtime/meta.h"
#include "platform/runtime/serialize.h"

namespace {

class RowInterfaces : public CInterfaceOf<IRowInterfaces>
{
public:
    // `m` is borrowed, so Linked adds a reference, while Owned takes over the references that come
    // with the allocator and the serializer.
    RowInterfaces(IOutputMetaData *m, unsigned activityId, unsigned heapFlags, ICodeContext *context)
        : meta(m), allocator(context->getRowAllocatorEx(m, activityId, heapFlags)),
          serializer(m->createDiskSerializer(context, activityId))
    {
    }
    IEngineRowAllocator *queryAllocator() override { return allocator.get(); }
    IOutputRowSerializer *querySerializer() override { return serializer.get(); }
    IOutputMetaData *queryMeta() override { return meta.get(); }

private:
    Linked<IOutputMetaData> meta;
    Owned<IEngineRowAllocator> allocator;
    Owned<IOutputRowSerializer> serializer;
};

} // namespace

IRowInterfaces *createRowInterfaces(IOutputMetaData *meta, unsigned activityId, unsigned heapFlags,
                                    ICodeContext *context)
{
    // The constructor calls a method of the format at once, so a null pointer must not reach it.
    return new RowInterfaces(&rtlNeedMeta(meta), activityId, heapFlags, context);
}
