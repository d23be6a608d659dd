#include "platform/runtime/rawrows.h"
#include "platform/runtime/recordmeta.h"

IOutputMetaData *rtlFormatOfWholeRows(IXmlToRowTransformer *transformer, size32_t length, const void *data)
{
    auto *known = dynamic_cast<RecordXmlTransformer *>(transformer);
    if (!known)
        return nullptr;
    IOutputMetaData *format = rtlDiskForm(const_cast<CRecordMeta *>(&known->queryFormat()));
    const RtlRecord &record = *format->queryTypeInfo();
    const size32_t groupEnd = format->isGrouped() ? 1 : 0;
    for (auto row = static_cast<const byte *>(data); length;) {
        size32_t size = record.measure(row, length);
        if (size == NotFound || size + groupEnd > length || size + groupEnd == 0)
            return nullptr;
        row += size + groupEnd;
        length -= size + groupEnd;
    }
    return format;
}

static bool sameType(const RtlFieldType &left, const RtlFieldType &right)
{
    if (left.kind != right.kind)
        return false;
    return left.hasRows() ? rtlSameRows(left.child.get(), right.child.get()) : left.text == right.text;
}

bool rtlSameRows(IOutputMetaData *left, IOutputMetaData *right)
{
    if (left == right)
        return true;
    const RtlRecord *leftRecord = left ? left->queryTypeInfo() : nullptr;
    const RtlRecord *rightRecord = right ? right->queryTypeInfo() : nullptr;
    if (!leftRecord || !rightRecord || leftRecord->countFields() != rightRecord->countFields())
        return false;
    for (unsigned i = 0; i < leftRecord->countFields(); i++)
        if (!sameType(leftRecord->typeOf(i), rightRecord->typeOf(i)))
            return false;
    return true;
}
