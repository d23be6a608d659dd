#pragma once

#include "platform/runtime/transform.h"
#include <string>

class IPropertyTree;

/// Provides the fields of one row element.
class ITreeColumnProvider : public IColumnProvider
{
public:
    virtual void setRow(const IPropertyTree *row) = 0; // links the row until the next call
};
ITreeColumnProvider *createTreeColumnProvider();

/// Returns the children with a certain name, one after another.
class ITreeRows : public IInterface
{
public:
    virtual IColumnProvider *queryNext() = 0; // returns the next row, valid until the next call, or null at the end
    /// Returns the name of a field of the last row if its reader asked for others, and the row has none of these.
    /// Otherwise returns an empty text.
    virtual std::string findUnknown() const = 0;
};
ITreeRows *createTreeRows(const IPropertyTree &dataset, const char *rowName = "Row");
