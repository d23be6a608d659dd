#pragma once

#include "platform/runtime/xmlwriter.h"

class MemoryBuffer;
struct IOutputMetaData;

/// A condition on one row. The row is written into it, like into any writer of rows.
class IRowMatcher : public IXmlWriter
{
public:
    virtual bool canMatchAny(IOutputMetaData *meta) const = 0; // false: rows of this format lack the field
    virtual void reset() = 0;                                  // before each row
    virtual bool matched() const = 0;
    virtual void serialize(MemoryBuffer &out) const = 0;
    virtual void describe(IXmlWriter &out) const = 0; // as attributes of a command
};

/// The fields of numbers hold numbers; all others are compared as text.
enum RowMatchKind : uint8_t
{
    rowMatchEquals,
    rowMatchDiffers,
    rowMatchContains,
    rowMatchLess,
    rowMatchGreater
};

/// "equals", "differs", "contains", "less", "greater"; an error for anything else.
RowMatchKind parseRowMatchKind(const char *text);

/// A null field stands for any field.
IRowMatcher *createRowMatcher(const char *field, RowMatchKind kind, const char *value, bool ignoreCase);
IRowMatcher *createRowMatcher(MemoryBuffer &in);
