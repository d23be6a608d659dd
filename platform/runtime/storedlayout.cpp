/*
 * Keeps a row format in a property tree as its layout text, under one element name that writing
 * and reading share.
 */
#include "platform/runtime/storedlayout.h"
#include "platform/runtime/meta.h"
#include "platform/tree/tree.h"

static constexpr char layoutElement[] = "_rowLayout";

void setRtlFormat(IPropertyTree &properties, IOutputMetaData *meta)
{
    if (const char *layout = rtlLayoutText(meta))
        properties.writeText(layoutElement, layout);
}

// Whether the rows are grouped comes from the caller, not from the properties.
IOutputMetaData *readRtlFormat(const IPropertyTree &properties, bool isGrouped)
{
    const char *layout = properties.queryText(layoutElement);
    return layout ? createRecordMeta(layout, isGrouped) : nullptr;
}
