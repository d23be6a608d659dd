#pragma once

#include "platform/runtime/transform.h"

class IPropertyTree;

/// The fields of one row element.
class ITreeColumnProvider : public IColumnProvider
{
public:
    virtual void setRow(const IPropertyTree *row) = 0; // linked until the next
};
ITreeColumnProvider *createTreeColumnProvider();

/// The children of one name, one after another.
class ITreeRows : public IInterface
{
public:
    virtual IColumnProvider *queryNext() = 0; // valid until the next; null at the end
};
ITreeRows *createTreeRows(const IPropertyTree &dataset, const char *rowName = "Row");
