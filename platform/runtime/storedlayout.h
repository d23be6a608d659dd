#pragma once

class IPropertyTree;
struct IOutputMetaData;

/// Stores the layout of a format in the properties of a file. Does nothing if the format has no layout.
void setRtlFormat(IPropertyTree &properties, IOutputMetaData *meta);
/// Returns a new format, or null if the properties have no layout.
IOutputMetaData *readRtlFormat(const IPropertyTree &properties, bool isGrouped);
