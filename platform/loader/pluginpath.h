#pragma once
#include "platform/core/text.h"

/// Appends ":" and the package folder's plug-in directory when there is one.
void getAdditionalPluginsPath(StringBuffer &path, const char *packageFolder);
