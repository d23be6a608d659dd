#pragma once
#include "platform/core/text.h"

/// Appends ":" and the plug-in directory of the package folder, if it exists.
void getAdditionalPluginsPath(StringBuffer &path, const char *packageFolder);
