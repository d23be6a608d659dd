#pragma once

// Converts conditions on a field of one layout to conditions on a field of another. Only this library uses this header.

#include "platform/runtime/filter.h"

// The types must both be numbers, both texts, or both data.
const IFieldFilter *convertFilter(const IFieldFilter &, const RtlFieldType &from, const RtlRecord &to,
                                  unsigned toField);
const IFieldFilter *createEmptyFilter(const RtlRecord &, unsigned field); // accepts nothing
