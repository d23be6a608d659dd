#pragma once

// The queries in corpus/, and the data that they read.

#include <string>
#include <vector>

/// Writes that version of the data into a new folder, each index in so many parts. Returns the elements of a package
/// map that name the files, whose folder the nodes find as `path`. The optional file is the last one.
std::string writeCorpusData(const std::string &folder, const std::string &path, unsigned version, unsigned numParts);
std::vector<std::string> listCorpusLibraries();

/// Shows where two answers begin to differ.
std::string difference(const std::string &wanted, const std::string &found);
