#pragma once

#include "platform/runtime/filter.h"

class MemoryBuffer;

// Conditions are sent as bytes to other nodes that run the same query.

void serializeFilter(const RtlRecord &, const IFieldFilter &, MemoryBuffer &out); // appends
/// Returns a new filter. Throws if the bytes are not a condition on this record.
[[nodiscard]] IFieldFilter *deserializeFilter(const RtlRecord &, MemoryBuffer &in);
