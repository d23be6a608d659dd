#pragma once

#include <string>

// Where the source of a query library makes its steps. These return " (line 12)", or nothing if the source does not
// list them.

std::string findLineOfStep(const char *library, unsigned id);
std::string findLineOfOption(const char *library, const char *name);
