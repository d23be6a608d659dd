#pragma once

#include <string>

/// Returns the linker's hash of the library or program that contains this code, which differs between builds of one
/// version. Returns an empty text if there is none.
std::string getBuildHash();
