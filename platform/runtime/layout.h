#pragma once

// Reads layout texts. Only this library uses this header.

#include "platform/runtime/record.h"

void parseLayout(RtlRecord &out, const char *layout); // throws 3103 if the text is not valid
RtlFieldType parseFieldType(const char *type);        // for a scalar type, as in a set
std::string diskLayoutOf(const RtlRecord &);          // the same layout, with all datasets inline
