#pragma once

#include "platform/runtime/filter.h"

class MemoryBuffer;

// A condition as bytes, for other nodes that run the same query.

void serializeFilter(const RtlRecord &, const IFieldFilter &, MemoryBuffer &out); // appends
/// New. An error if the bytes are no condition on the record.
[[nodiscard]] IFieldFilter *deserializeFilter(const RtlRecord &, MemoryBuffer &in);
