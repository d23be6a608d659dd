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

/// A field in rows of which the reader has asked for none.
struct UnknownField
{
    std::string name = {};  // empty: there is no such field
    std::string meant = {}; // what was probably meant; empty: the rows may just leave out what the reader needs
};

/// Returns the children with a certain name, one after another.
class ITreeRows : public IInterface
{
public:
    virtual IColumnProvider *queryNext() = 0; // returns the next row, valid until the next call, or null at the end
    /// Returns a field if the reader has found none of its own in any row so far, or in any row of a list within them.
    virtual UnknownField findUnknown() const = 0;
};
ITreeRows *createTreeRows(const IPropertyTree &dataset, const char *rowName = "Row");
