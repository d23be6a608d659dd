#pragma once

#include <string>
#include <vector>

class IQueryFactory;

/// Calls the code of helpers before their query is published. Each helper gets what the engine would give it, but with
/// rows and parameters that are made up, three times with other values. Finds fields that do not exist, operations that
/// are missing, rows that are read or written in another format than they have, and code that would end the node.
///
/// A wrong name, format or function that shows each time, whatever the request says, is known. All else may be due to
/// the values, and is a guess. So is code that would end the node, because it may need what the environment or an
/// earlier step has set.
///
/// This happens in a process of its own, which can do nothing but calculate. The system ends it if the code wants
/// anything else, such as to open a file. Then it is not tried again, and nothing more is known about this step.
///
/// Throws what is known to be wrong, and returns notes about what may be.
std::vector<std::string> checkCode(const IQueryFactory &query);
