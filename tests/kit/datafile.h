#pragma once

#include "kzn/kznfile/resolvedfile.h"

#include <string>
#include <vector>

/// Writes a file's parts into the directory.
Owned<IResolvedFile> writeDataFile(const std::string &directory, const std::vector<std::string> &parts);
