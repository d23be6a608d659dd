// Parts that this node reads from other machines, or has copied from them, and whose times are not published. Whether
// they were replaced can only be found out by looking at their originals.
#pragma once

#include "platform/core/refcount.h"
#include "platform/io/file.h"

#include <string>
#include <vector>

class CQuirnLazyFileIO;

struct SourcePlace
{
    std::string name; // "//host/path"
    bool isPeer;      // whether it is a node of this cluster, which may only have a copy

    bool operator==(const SourcePlace &) const = default;
};
using SourcePlaces = std::vector<SourcePlace>;

/// Returns the stamp of the file at each place, or an empty stamp if there is no original. The machines are asked in
/// parallel. If a machine has not answered after `kestroveLookupTimeout`, its places count as empty, and it is not
/// asked again until it has answered.
std::vector<FileStamp> findOriginals(const SourcePlaces &places);
bool isSilent(const char *place); ///< whether the place is on a machine that does not answer

/// Looks at the originals of these parts, and reports to each part what is there now.
void lookAtOriginalsOf(const std::vector<Owned<CQuirnLazyFileIO>> &files);
