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
