#pragma once

#include "platform/runtime/xmlwriter.h"

class MemoryBuffer;
struct IOutputMetaData;

/// A condition on one row. The row is written into the matcher, as into any other writer of rows.
class IRowMatcher : public IXmlWriter
{
public:
    virtual bool canMatchAny(IOutputMetaData *meta) const = 0; // false: rows of this format do not have the field
    virtual void reset() = 0;                                  // has to be called before each row
    virtual bool matched() const = 0;
    virtual void serialize(MemoryBuffer &out) const = 0;
    virtual void describe(IXmlWriter &out) const = 0; // as attributes of a command
};

/// Numeric fields are compared as numbers, all others as text.
enum RowMatchKind : uint8_t
{
    rowMatchEquals,
    rowMatchDiffers,
    rowMatchContains,
    rowMatchLess,
    rowMatchGreater
};

/// Parses "equals", "differs", "contains", "less" or "greater". Throws for anything else.
RowMatchKind parseRowMatchKind(const char *text);

/// A null field means any field.
IRowMatcher *createRowMatcher(const char *field, RowMatchKind kind, const char *value, bool ignoreCase);
IRowMatcher *createRowMatcher(MemoryBuffer &in);
