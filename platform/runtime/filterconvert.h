#pragma once

// Conditions on a field of one layout as conditions on a field of another. Used inside this library alone.

#include "platform/runtime/filter.h"

// Both types are numbers, or both texts, or both data.
const IFieldFilter *convertFilter(const IFieldFilter &, const RtlFieldType &from, const RtlRecord &to,
                                  unsigned toField);
const IFieldFilter *createEmptyFilter(const RtlRecord &, unsigned field); // accepts nothing
