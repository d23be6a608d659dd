#pragma once

#include "platform/core/text.h"

/// Returns whether the text can be the name of an element without a prefix.
bool isXmlName(const char *name);
/// Appends the name, with "_" instead of characters that a name cannot contain.
StringBuffer &appendAsXmlName(StringBuffer &out, const char *name);
