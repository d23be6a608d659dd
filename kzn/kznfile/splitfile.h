#pragma once

#include <string>
#include <vector>

struct SplitOptions
{
    unsigned numParts = 1;
    std::string encryptionKey = {};           // of an encrypted flat file; the new parts get the same
    std::vector<std::string> blobFields = {}; // of an index: layouts do not tell which numbers refer to blobs
    bool overwrite = false;                   // a file under another name may be replaced, too
};

/// Writes a published flat file or index anew in several parts, which the channels of a cluster read side by side; an
/// index gets a top-level key behind them. `target` is its name in the catalogue: that of the file itself, or another.
/// What had that name goes when the new parts are published, and stays when that fails.
void splitPublishedFile(const char *name, const char *target, const SplitOptions &options);
