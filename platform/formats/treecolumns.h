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
    /// Returns the name of a field if the reader has found none of its own in any row so far, or in any row of a list
    /// within them. Otherwise returns an empty text.
    virtual std::string findUnknown() const = 0;
};
ITreeRows *createTreeRows(const IPropertyTree &dataset, const char *rowName = "Row");
