#pragma once

class IPropertyTree;
struct IOutputMetaData;

/// Keeps a record's layout with a file's properties. A format without a layout leaves nothing.
void setRtlFormat(IPropertyTree &properties, IOutputMetaData *meta);
/// A new format; null when no layout is kept there.
IOutputMetaData *readRtlFormat(const IPropertyTree &properties, bool isGrouped);
