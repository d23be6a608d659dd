#pragma once

#include <string>

/// Tells builds of one version apart: the linker's hash of the library or program that holds this code. Empty: none.
std::string getBuildHash();
