#pragma once

#include <string>

/// Returns the linker's hash of the library or program that contains this address, or else this function. The hash
/// differs between builds of one version. Returns an empty text if there is none.
std::string getBuildHash(const void *code = nullptr);
