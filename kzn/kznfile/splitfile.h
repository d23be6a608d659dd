#pragma once

#include <string>
#include <vector>

struct SplitOptions
{
    unsigned numParts = 1;
    std::string encryptionKey = {}; // key of an encrypted flat file; the new parts get the same key
    /// Fields of an index that refer to blobs. Layouts do not show which numbers do.
    std::vector<std::string> blobFields = {};
    bool overwrite = false; // allows replacing a file with another name
};

/// Writes a published flat file or index again as several parts, which the channels of a cluster can read in parallel.
/// An index gets a top-level key as its last part. `target` is the name in the catalogue: the file's own name, or
/// another one. A file that has this name already is removed when the new parts are published, and kept if that fails.
/// Returns how many files were written, with the top-level key.
unsigned splitPublishedFile(const char *name, const char *target, const SplitOptions &options);
