#pragma once

// Index files of made-up rows, and the same rows for a plain loop.

#include "kzn/kznfile/resolvedfile.h"
#include "platform/runtime/meta.h"

#include <string>
#include <vector>

class TestIndex
{
public:
    /// `rows`: whole key rows of that layout, file position included, in the order of their keys.
    TestIndex(const char *layout, std::vector<std::string> rows);

    /// In several parts with a top-level key behind them, unless it is one.
    Owned<IResolvedFile> write(const std::string &directory, unsigned numParts = 1) const;

    const Owned<IOutputMetaData> meta;
    const std::vector<std::string> rows;
};
