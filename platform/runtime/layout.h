#pragma once

// Reads layout texts. Used inside this library alone.

#include "platform/runtime/record.h"

void parseLayout(RtlRecord &out, const char *layout); // 3103 on a bad text
RtlFieldType parseFieldType(const char *type);        // a scalar, as in a set
std::string diskLayoutOf(const RtlRecord &);          // the same with every dataset inline
