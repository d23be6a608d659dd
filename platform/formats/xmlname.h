#pragma once

#include "platform/core/text.h"

/// May stand as an element's name, without a prefix.
bool isXmlName(const char *name);
/// With "_" in the place of what a name cannot hold.
StringBuffer &appendAsXmlName(StringBuffer &out, const char *name);
