#pragma once

#include <string>
#include <vector>

class IQueryFactory;

/// Calls the code of helpers before their query is published. Each helper gets what the engine would give it, but with
/// rows and parameters that are made up, three times with other values. Finds fields that do not exist, operations that
/// are missing, rows that are read or written in another format than they have, and code that would end the node.
///
/// What fails each time, whatever the request says, is known to be wrong. All else may be due to the values, and is a
/// guess.
///
/// This happens in a process of its own, which can do nothing but calculate. The system ends it if the code wants
/// anything else, such as to open a file, and then nothing is known about this step.
///
/// Throws what is known to be wrong, and returns notes about what may be.
std::vector<std::string> checkCode(const IQueryFactory &query);
