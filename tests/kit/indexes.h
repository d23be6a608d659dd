#pragma once

// Index files with generated rows, and the same rows for a plain loop.

#include "kzn/kznfile/resolvedfile.h"
#include "platform/runtime/meta.h"

#include <string>
#include <vector>

class TestIndex
{
public:
    /// `rows` has whole key rows of that layout, including the file position, in the order of their keys.
    TestIndex(const char *layout, std::vector<std::string> rows);

    /// Writes the index. If there are several parts, a top-level key follows them. If the times of the parts are
    /// published, nodes know which version they have, and read the index themselves.
    Owned<IResolvedFile> write(const std::string &directory, unsigned numParts = 1, bool areTimesKnown = false) const;

    const Owned<IOutputMetaData> meta;
    const std::vector<std::string> rows;
};
